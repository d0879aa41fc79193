/*
 * Checks how waiting envelopes are retried, with a real quarantine on a database of its own and
 * fakes for the log sweep and the reroute. Each test holds some envelopes under one chat, wakes
 * that chat and reads from the reroute's calls what was tried and in which order. What the fake
 * reroute returns or throws decides whether an envelope stays held.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { opaqueId } from '@/protocol/encoding'
import { ChatDatabase } from '@/storage/database'
import { type HeldEnvelope, Quarantine } from './quarantine'
import { SeatWait } from './seat-wait'

beforeEach(() => {
  for (const level of ['log', 'warn', 'error'] as const) vi.spyOn(console, level).mockReturnValue()
})

async function waitsOf(...ids: string[]) {
  const store = new Quarantine(new ChatDatabase(`waits-${opaqueId()}`))
  for (const [at, id] of ids.entries())
    await store.hold({
      transport: { v: 3, id, c: 'chat', ts: at, e: 'sealed' },
      metadata: { T: 'M', S: 'did' },
      content: null,
      reason: 'not-member',
    })
  const sweepLog = vi.fn<(chatId: string) => Promise<unknown>>().mockResolvedValue(0)
  const reroute = vi.fn<(held: HeldEnvelope) => Promise<string | void>>()
  const waits = new SeatWait({
    store,
    sweepLog,
    reroute,
    beforeRecheck() {},
    // Wired to the store, so an ended wait shows up as an envelope that the quarantine no longer
    // has.
    endWait: (id, reason) => store.reject(id, reason),
  })
  const tried = () => reroute.mock.calls.map(([{ transport }]) => transport.id)
  return { store, waits, sweepLog, reroute, tried }
}

// An outcome that is not known as a waiting one counts as final, so 'something new' ends the wait
// just as 'join-rejected' does. After undefined the envelope is left alone. An error in the first
// envelope must not stop the other four from being tried.
it('removes envelopes with a final outcome and keeps those that still wait or threw', async () => {
  const outcomes: Record<string, string | void> = {
    still: 'held-not-member',
    done: 'join-rejected',
    unheard: 'something new',
    opened: undefined,
  }
  const { store, waits, reroute, tried } = await waitsOf('broken', ...Object.keys(outcomes))
  reroute.mockImplementation(async ({ transport: { id } }) => {
    if (id === 'broken') throw new Error('no')
    return outcomes[id]
  })
  await waits.wake('chat')
  expect(tried()).toEqual(['broken', 'still', 'done', 'unheard', 'opened'])
  expect(tried().filter(store.has)).toEqual(['broken', 'still', 'opened'])
})

// The wakes during 'a' and 'b' only set a flag, so four requests add up to one more pass. From the
// third try on nothing wakes the chat, and the loop ends after a, b, a, b.
it('runs exactly one more pass when woken during a pass', async () => {
  const { waits, reroute, tried } = await waitsOf('a', 'b')
  reroute.mockImplementation(async () => {
    if (tried().length > 2) return 'intake'
    // These resolve immediately. Otherwise an event that wakes its own chat would deadlock.
    await Promise.all([waits.wake('chat'), waits.wake('chat')])
    return 'intake'
  })
  await waits.wake('chat')
  expect(tried()).toEqual(['a', 'b', 'a', 'b'])
})

it('sweeps the log only when events are waiting, and sweeps again after a failure', async () => {
  const { waits, sweepLog } = await waitsOf()
  await waits.wake('chat')
  expect(sweepLog).not.toHaveBeenCalled()
  sweepLog.mockRejectedValueOnce(new Error('no'))
  waits.noteLogWaiting('chat')
  // The first wake sweeps and fails, which marks the chat as waiting again. The second sweeps
  // successfully, and the third finds no chat marked, hence two sweeps.
  for (let wakes = 0; wakes < 3; wakes++) await waits.wakeLogWaiting()
  expect(sweepLog).toHaveBeenCalledTimes(2)
})

// The fake reroute returns undefined, so 'a' stays held and a second startup that did anything
// would try it again.
it('retries quarantined envelopes only on the first startup call', async () => {
  const { waits, tried } = await waitsOf('a')
  await waits.startup()
  await waits.startup()
  expect(tried()).toEqual(['a'])
})
