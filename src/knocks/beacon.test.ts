/*
 * Drives `knockUntilAnswered` on fake timers and reads back a running record. `start` notes the
 * second of each attempt, how many answer subscriptions are open, and what the promise ended with,
 * be it an answer or an error. The tests move the clock by hand and compare that record, and
 * several also check that neither a timer nor a subscription outlives the beacon.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import {
  type KnockBeaconOptions,
  KnockNotPossible,
  KnockRefused,
  knockUntilAnswered,
} from './beacon'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => vi.useRealTimers())

/** Starts a beacon and returns what it has done so far. */
function start(options: Partial<KnockBeaconOptions<string>> = {}) {
  const startedAt = Date.now()
  const done: {
    attempts: number[]
    open: number
    end?: unknown
    answer?: (value: string) => void
  } = {
    attempts: [],
    open: 0,
  }
  const knock = vi.fn(async () => {})
  void knockUntilAnswered<string>({
    answers(deliver) {
      done.open++
      done.answer = deliver
      return () => done.open--
    },
    ...options,
    // Comes after the spread, so a test's own `knock` is still timed before it runs.
    knock(signal) {
      done.attempts.push((Date.now() - startedAt) / 1000)
      return (options.knock ?? knock)(signal)
    },
  }).then(
    (answer) => (done.end = answer),
    (error: unknown) => (done.end = error),
  )
  return done
}

it('repeats a knock at growing intervals, and gives up after ten minutes', async () => {
  const beacon = start()
  await vi.advanceTimersByTimeAsync(599_999)
  // Delays of 5, 10, 20, 40 and 60 seconds put the attempts at 5, 15, 35, 75 and 135. The 60 then
  // repeats, which gives 195 and 255.
  expect(beacon.attempts.slice(0, 8)).toEqual([0, 5, 15, 35, 75, 135, 195, 255])
  expect(beacon.end).toBeUndefined()
  await vi.advanceTimersByTimeAsync(1)
  expect(beacon).toMatchObject({ end: { name: 'KnockBeaconTimeout' }, open: 0 })
  expect(vi.getTimerCount()).toBe(0)
})

it('ends with the first answer, even during an attempt, and aborts that attempt', async () => {
  let signal: AbortSignal | undefined
  const beacon = start({ knock: (given) => new Promise(() => (signal = given)) })
  await vi.advanceTimersByTimeAsync(10)
  beacon.answer!('here')
  await vi.advanceTimersByTimeAsync(0)
  expect(beacon).toMatchObject({ end: 'here', open: 0, attempts: [0] })
  expect(signal!.aborted).toBe(true)
  expect(vi.getTimerCount()).toBe(0)
})

it('makes no attempt if the answer is there already', async () => {
  const beacon = start({
    answers(deliver) {
      // Delivers while the beacon is still subscribing, so it has ended before its first attempt
      // is set up.
      deliver('here')
      return () => {}
    },
  })
  await vi.advanceTimersByTimeAsync(0)
  expect(beacon).toMatchObject({ end: 'here', attempts: [] })
})

it.each([new KnockRefused('knock_disabled'), new KnockNotPossible('no keys')])(
  'ends at once with %s',
  async (error) => {
    const beacon = start({ knock: () => Promise.reject(error) })
    await vi.advanceTimersByTimeAsync(10_000)
    expect(beacon).toMatchObject({ end: error, attempts: [0], open: 0 })
  },
)

it('reports why no knock ever went out', async () => {
  const beacon = start({ knock: () => Promise.reject(new Error('no price')), capMs: 20_000 })
  // The next attempt would be due at 35 seconds, after this cap. As no knock went out, the cap
  // reports the last error instead of a timeout.
  await vi.advanceTimersByTimeAsync(20_000)
  expect(beacon).toMatchObject({ end: { message: 'no price' }, attempts: [0, 5, 15] })
})

it('waits for an answer even when nothing can be sent', async () => {
  const beacon = start({ whenReady: () => Promise.reject(new Error('no route')) })
  await vi.advanceTimersByTimeAsync(10_000)
  // A rejected `whenReady` stops the attempts but leaves the subscription open.
  expect(beacon).toMatchObject({ attempts: [], open: 1 })
  beacon.answer!('here')
  await vi.advanceTimersByTimeAsync(0)
  expect(beacon.end).toBe('here')
})
