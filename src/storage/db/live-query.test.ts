import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { liveQuery, type LiveQuery } from './live-query'
import { ChatTables } from './tables'
import { until } from '@test/support/until'

let db: ChatTables
const stops: (() => void)[] = []

beforeEach(async () => {
  db = new ChatTables(`live-${Math.random()}`)
  await db.open()
})
afterEach(() => {
  for (const stop of stops.splice(0)) stop()
  vi.restoreAllMocks()
})

/** Follows a query; `next` waits for the next result or failure. */
function follow<T>(query: LiveQuery<T>) {
  const heard: unknown[] = []
  const record = (kind: string) => (value: unknown) => void heard.push([kind, value])
  const { unsubscribe } = query.subscribe({
    next: (value) => void heard.push(value),
    error: record('error'),
    silent: record('silent'),
  })
  stops.push(unsubscribe)
  return {
    heard,
    unsubscribe,
    until: (value: unknown) => until(() => expect(heard.at(-1)).toEqual(value)),
  }
}

const put = (key: string, value: unknown) => db.searchMeta.put({ key, value })
const value = async (key: string) => (await db.searchMeta.get(key))?.value ?? null
const pause = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms))

test('reads again when a row changes that it read, also one read last', async () => {
  const live = follow(
    liveQuery(async () => {
      await Promise.resolve()
      const a = await value('a')
      await Promise.resolve()
      return [a, await value('b')]
    }),
  )
  await live.until([null, null])
  await put('b', 1)
  await live.until([null, 1])
  await put('a', 2)
  await live.until([2, 1])
  const runs = live.heard.length
  await put('c', 3)
  await pause(30)
  expect(live.heard.length).toBe(runs)
  live.unsubscribe()
  await put('a', 4)
  await pause(30)
  expect(live.heard.length).toBe(runs)
})

test('a change during a read is not lost, and a waiting run reads what it would have read alone', async () => {
  let hold = Promise.resolve<unknown>(null)
  const live = follow(
    liveQuery(async () => {
      const a = await value('a')
      const held = hold
      await db.transaction('r', db.searchMeta, () => db.searchMeta.count())
      if (a === 'slow') await held
      return [a, await value('b')]
    }),
  )
  await live.until([null, null])
  hold = pause(60)
  await put('a', 'slow')
  await pause(20)
  await put('a', 'fast')
  await put('b', 1)
  await live.until(['fast', 1])
  await put('b', 2)
  await live.until(['fast', 2])
})

test('a run that hangs lets the next one go after a while, and its late result is dropped', async () => {
  const warned = vi.spyOn(console, 'warn').mockReturnValue()
  let release!: () => void
  const hanging = new Promise<void>((resolve) => (release = resolve))
  const live = follow(
    liveQuery(async () => {
      const a = await value('a')
      if (a === 'hangs') await hanging
      return a
    }, 50),
  )
  await live.until(null)
  await put('a', 'hangs')
  await pause(20)
  await put('a', 'new')
  await live.until('new')
  expect(warned).toHaveBeenCalledWith(
    '[liveQuery] прогон не кончился за 50 мс, следующий его не ждёт',
  )
  release()
  await pause(30)
  expect(live.heard).not.toContain('hangs')
})

test('a failing query goes on watching what it read well', async () => {
  let failing = false
  const live = follow(
    liveQuery(async () => {
      if (failing) throw new Error('broken')
      return value('a')
    }),
  )
  await live.until(null)
  failing = true
  await put('a', 1)
  await live.until(['error', new Error('broken')])
  failing = false
  await put('a', 2)
  await live.until(2)
})

test('a closed database is no error', async () => {
  const live = follow(liveQuery(() => value('a')))
  await live.until(null)
  db.close()
  await db.open()
  const closed = follow(
    liveQuery(async () => {
      db.close()
      return value('a')
    }),
  )
  await until(() =>
    expect(closed.heard).toMatchObject([['silent', { name: 'DatabaseClosedError' }]]),
  )
})
