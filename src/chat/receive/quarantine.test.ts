/*
 * Exercises the quarantine against a real database table, covering both limits, the size cap,
 * repeated holds and a reload. Each test builds its own store, fills it through `hold`, and then
 * compares two views of it: the rows in the table and the store's in-memory index, which `has`,
 * `hasChat` and `chats` read. Evictions and rejections are observed through the console warnings
 * that the store writes.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { opaqueId } from '@/protocol/encoding'
import { ChatDatabase } from '@/storage/database'
import { type HoldReason, Quarantine } from './quarantine'

/**
 * `mockReset` also clears the call counts, so each test counts its own warnings from zero. It
 * drops the silent return value too, which is why that is set again.
 */
const warn = vi.spyOn(console, 'warn')
beforeEach(() => {
  for (const level of ['log', 'error'] as const) vi.spyOn(console, level).mockReturnValue()
  warn.mockReset().mockReturnValue()
})

/**
 * The fresh id in the database name keeps rows of one test out of the table counts of another.
 */
function newQuarantine() {
  const db = new ChatDatabase(`quarantine-${opaqueId()}`)
  const store = new Quarantine(db)
  let moment = 0
  /** Quarantines an envelope. Each call uses an earlier send time and a later arrival time. */
  const hold = (id: string, chat = 'chat', sender = 'did', reason: HoldReason = 'unknown-sender') =>
    store.hold(
      {
        transport: { v: 3, id, c: chat, ts: 10_000 - ++moment, e: 'sealed' },
        metadata: { T: 'M', S: sender },
        content: { m: id },
        reason,
      },
      new Date(moment),
    )
  return { db, store, hold }
}

it('evicts only the flooding sender’s envelopes at the per-sender limit', async () => {
  const { db, store, hold } = newQuarantine()
  await hold('first')
  await hold('other chat', 'another')
  await hold('other sender', 'chat', 'somebody')
  // With 'first', this sender reaches 61 envelopes in 'chat'. The limit of 50 pushes out the 11
  // that arrived earliest: 'first' and 'flood 0' to 'flood 9'.
  for (let at = 0; at < 60; at++) await hold(`flood ${at}`)

  expect(await store.size()).toBe(52)
  const ids = await db.suspiciousEvents.toCollection().primaryKeys()
  expect(ids).toEqual(
    expect.arrayContaining(['other chat', 'other sender', 'flood 10', 'flood 59']),
  )
  // `has` answers from memory, so this shows that eviction also cleans the index, not just the
  // table.
  expect([store.has('first'), store.has('flood 9'), store.has('flood 10')]).toEqual([
    false,
    false,
    true,
  ])
  expect(warn).toHaveBeenCalledTimes(11)
  expect(warn).toHaveBeenCalledWith('[Quarantine] Отказ M first от did в chat: overflow')
})

it('keeps no huge envelope, and reports that its chat lacks something', async () => {
  const crowdedOut = vi.fn()
  const store = new Quarantine(new ChatDatabase(`quarantine-${opaqueId()}`), crowdedOut)
  // Far above `QUARANTINE_MAX_CHARS`, so `hold` returns before it touches the table or the index.
  const transport = { v: 3, id: 'huge', c: 'chat', ts: 1, e: 'x'.repeat(4_000_000) } as const
  const metadata = { T: '', S: '' }
  await store.hold({ transport, metadata, content: null, reason: 'epoch-key' })
  expect([store.has('huge'), await store.size()]).toEqual([false, 0])
  expect(crowdedOut).toHaveBeenCalledWith(new Set(['chat']))
})

it('evicts the oldest envelope at the total limit of 1000', async () => {
  const { db, store, hold } = newQuarantine()
  await hold('oldest', 'a chat', 'somebody')
  const row = (await db.suspiciousEvents.get('oldest'))!
  const rows = Array.from({ length: 999 }, (_, at) => ({
    ...row,
    id: `${at}`,
    senderDid: `${at}`,
    receivedAt: new Date(at + 2),
  }))
  // Written past the store, with a different sender per row, so only the total limit can apply.
  // Arrival times start at 2 ms, which leaves 'oldest', at 1 ms, first in line.
  await db.suspiciousEvents.bulkAdd(rows)
  await hold('newest')
  expect(await store.size()).toBe(1000)
  expect(await db.suspiciousEvents.get('oldest')).toBeUndefined()
})

it('fills in type and sender once a held envelope decrypts, and keeps its arrival time', async () => {
  const { db, store, hold } = newQuarantine()
  await hold('late', 'chat', 'did', 'epoch-key')
  expect(await db.suspiciousEvents.get('late')).toMatchObject({ eventType: '', envelope: '{}' })
  // Raises the attempt counter to 1, which the next hold must carry over.
  await store.claimForChat('chat')
  await hold('late', 'chat', 'did', 'not-member')
  // Holding again for the same reason writes nothing.
  await hold('late', 'chat', 'did', 'not-member')
  expect(await db.suspiciousEvents.get('late')).toMatchObject({
    reason: 'not-member',
    eventType: 'M',
    senderDid: 'did',
    content: '{"m":"late"}',
    receivedAt: new Date(1),
    revalidationAttempts: 1,
  })
})

it('restores held envelopes after a restart in send order, and forgets released or rejected ones', async () => {
  const { db, store: earlier, hold } = newQuarantine()
  // Later calls get earlier send times, so 'third' is sent at 9999 and 'first' at 9997. Sorting by
  // send time must reverse the order of arrival.
  for (const id of ['third', 'second', 'first', 'unreadable']) await hold(id)
  await hold('elsewhere', 'another')
  await db.suspiciousEvents.update('unreadable', { transport: '{' })

  const store = new Quarantine(db)
  // Until `prime` has run, the index of a new store is empty and the claim returns early without
  // reading the table.
  expect(await store.claimForChat('chat')).toEqual([])
  await store.prime()
  expect(store.chats().sort()).toEqual(['another', 'chat'])
  const held = await store.claimForChat('chat')
  expect(held.map(({ transport }) => transport.id)).toEqual(['first', 'second', 'third'])
  expect(held[0]).toMatchObject({ metadata: { T: 'M', S: 'did' }, content: { m: 'first' } })

  await store.release('first')
  await store.reject('second', 'signature: no')
  // The row is already gone, so the second rejection finds nothing to report.
  await store.reject('second', 'signature: no')
  expect(warn).toHaveBeenCalledExactlyOnceWith(
    '[Quarantine] Отказ M second от did в chat: signature: no',
  )
  await store.handOverToLog('third')
  await store.clearChat('chat')
  expect(store.hasChat('chat')).toBe(false)
  // Only 'elsewhere' is left. The older store can be asked because `size` counts the shared table.
  expect(await earlier.size()).toBe(1)
})
