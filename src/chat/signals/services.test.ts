/*
 * Exercises the reaction and read receipt services against a real ChatDatabase and real caches,
 * with the client around them faked. A setup helper per service returns a mutable state object,
 * and a test changes its fields between calls to play a lost connection, a switched identity or a
 * missing right. The fakes read those fields at call time, so a change affects the next call
 * without rebuilding the service. Calling a helper twice in one test acts as a reload: the caches
 * start empty while the database keeps its rows.
 */
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { MemoryStorage } from '@test/support/memory-storage'
import { until } from '@test/support/until'
import { sleep } from '@/base/sleep'
import { HotKeyPendingError } from '@/keys/identity/hot-key-pending'
import type { ProtocolEvent } from '@/protocol/types'
import { ChatDatabase } from '@/storage/database'
import type { SeatRow } from '@/storage/schema'
import type { PromiseVerdict } from '../membership/chat-promises'
import { ReactionCache, ReadReceiptCache } from './caches'
import { getReactionService, initReactionService, ReactionService } from './reactions'
import { ReadReceiptService } from './receipts'

const CHAT = 'dev:tea:1'
/**
 * The prefix "did:kiv:" is 8 characters long, so the fakes' `slice(8)` turns 'did:kiv:me' into the
 * name 'me'.
 */
const [ME, OTHER_ME, ANNA] = ['did:kiv:me', 'did:kiv:other-me', 'did:kiv:anna'] as const

let db: ChatDatabase
beforeEach(() => {
  // A random name keeps the rows of one test out of the next, even if a deletion is late.
  db = new ChatDatabase(`signals-${Math.random()}`)
  // Besides keeping the output quiet, the spy on `error` lets the failed receipt test count what
  // was logged.
  for (const level of ['warn', 'error'] as const) vi.spyOn(console, level).mockReturnValue()
})
afterEach(async () => {
  vi.restoreAllMocks()
  await db.delete()
})

/** Mutable fake client state that the services under test depend on. */
const deps = () => ({
  did: ME as string,
  verdict: 'allow' as PromiseVerdict,
  right: { allowed: true, seatKnown: true },
  isSendEnabled: true,
  sent: [] as ProtocolEvent[],
  failure: undefined as Error | undefined,
})

function reactions() {
  const now = deps()
  const cache = new ReactionCache()
  const service = new ReactionService(db, cache)
  // A placeholder until `init` hands over the service's listener through `onSeatChanged`.
  let seatsChanged: (chatId?: string) => void = () => {}
  service.init({
    sendEnvelope: async (event) => {
      // Throws before the push, so `sent` lists successful sends and a failed one leaves no trace
      // there.
      if (now.failure) throw now.failure
      now.sent.push(event)
    },
    getDidIn: () => now.did,
    getCurrentName: () => now.did.slice(8),
    promiseVerdict: async () => now.verdict,
    canSendReaction: async () => now.right,
    onSeatChanged: (listener) => {
      seatsChanged = listener
      return () => {}
    },
  })
  return {
    now,
    cache,
    service,
    // Wrapped in a function so that it looks up the variable at call time and reaches the listener
    // that `init` registered.
    seatsChanged: (chatId?: string) => seatsChanged(chatId),
    shown: () => cache.getReactions('m').map(({ emoji, senders }) => emoji + senders.length),
  }
}

test('shows a reaction immediately and sends it as one event from the current identity', async () => {
  const { now, service, shown } = reactions()
  await service.toggleReaction(CHAT, 'm', '👍')
  await service.toggleReaction(CHAT, 'm', '👍')
  expect(shown()).toEqual([])
  // An ordinary send error does not reject the call, and the reaction stays on screen. That is why
  // the count below is 2, from ME and OTHER_ME, although the event of this attempt is absent from
  // `sent`.
  now.failure = new Error('offline')
  await service.addReaction(CHAT, 'm', '👍')
  now.failure = undefined
  now.did = OTHER_ME
  await service.addReaction(CHAT, 'm', '👍')
  expect(shown()).toEqual(['👍2'])
  expect(now.sent).toEqual([
    { T: 'RC', S: ME, t: 'm', em: '👍' },
    { T: 'RX', S: ME, t: 'm', em: '👍' },
    { T: 'RC', S: OTHER_ME, t: 'm', em: '👍' },
  ])
  // Without a DID there is nobody to react as, so nothing is sent or shown.
  now.did = ''
  await service.addReaction(CHAT, 'm', '🍵')
  expect([now.sent.length, shown()]).toEqual([3, ['👍2']])
})

test('rejects a reaction that the chat or the seat does not allow, and shows nothing', async () => {
  const { now, service, shown } = reactions()
  now.verdict = 'deny'
  await expect(service.addReaction(CHAT, 'm', '👍')).rejects.toMatchObject({
    name: 'ChatPromiseRefusal',
    code: 'denied',
  })
  now.verdict = 'allow'
  now.right = { allowed: false, seatKnown: true }
  await expect(service.addReaction(CHAT, 'm', '👍')).rejects.toThrow('Отметка не поставлена: нет')
  await expect(service.removeReaction(CHAT, 'm', '👍')).rejects.toThrow('Отметка не снята: нет')
  expect([shown(), now.sent]).toEqual([[], []])
})

test('sends a reaction later if the key to sign it with has yet to arrive', async () => {
  const { now, cache, service, seatsChanged, shown } = reactions()
  now.failure = new HotKeyPendingError(CHAT)
  await service.addReaction(CHAT, 'm', '👍')
  await service.addReaction(CHAT, 'm', '🍵')
  // Removing a reaction that still waits for the key cancels it: neither an RC nor an RX for it
  // goes out once the key arrives.
  await service.removeReaction(CHAT, 'm', '🍵')
  // It stays on screen when the stored reactions are read, such as after a reload.
  cache.showForChat(CHAT, [])
  expect(shown()).toEqual(['👍1'])
  now.failure = undefined
  seatsChanged()
  await vi.waitFor(() => expect(now.sent).toEqual([{ T: 'RC', S: ME, t: 'm', em: '👍' }]))
  expect(shown()).toEqual(['👍1'])
})

test('sends a reaction that a closed page could not sign', async () => {
  vi.stubGlobal('localStorage', new MemoryStorage())
  onTestFinished(() => void vi.unstubAllGlobals())
  const before = reactions()
  before.now.failure = new HotKeyPendingError(CHAT)
  await before.service.addReaction(CHAT, 'm', '👍')
  // The page's own note is locked while it is open.
  const note = localStorage.getItem(localStorage.key(0)!)!
  localStorage.clear()
  // Puts the same note under a key of another page, which no open page holds, so the next service
  // can take it over.
  localStorage.setItem('kiv-waiting-reactions:closed', note)

  const { now, shown } = reactions()
  await until(() => expect(now.sent).toMatchObject([{ T: 'RC', S: ME, t: 'm' }]))
  expect(shown()).toEqual(['👍1'])
  expect(localStorage.length).toBe(0)
})

test('holds a reaction while our seat is unknown, then sends or reverts it', async () => {
  const { now, cache, service, seatsChanged, shown } = reactions()
  // Seeds a reaction that is already shown, so that its held removal has something to bring back
  // when it is reverted.
  cache.addReaction('m', '🍵', ME, 'me', CHAT)
  now.right = { allowed: false, seatKnown: false }
  await service.addReaction(CHAT, 'm', '👍')
  await service.addReaction(CHAT, 'm', '👍')
  await service.removeReaction(CHAT, 'm', '🍵')
  // Adding and then removing while held cancels out and leaves nothing to send or revert.
  await service.addReaction(CHAT, 'm', '🎉')
  await service.removeReaction(CHAT, 'm', '🎉')
  // The seat is still unknown, so this signal must leave the held changes as they are.
  seatsChanged()
  expect([shown(), now.sent]).toEqual([['👍1'], []])

  now.right = { allowed: false, seatKnown: true }
  // Neither a signal for another chat nor one under another identity may settle changes that ME
  // made in this chat.
  seatsChanged('dev:other:1')
  now.did = OTHER_ME
  seatsChanged(CHAT)
  // Gives wrongly started work time to run; without the pause the next check could pass too early.
  await sleep()
  expect(shown()).toEqual(['👍1'])
  now.did = ME
  seatsChanged(CHAT)
  // The refusal undoes both held changes: the added 👍 goes and the removed 🍵 returns.
  await expect.poll(shown).toEqual(['🍵1'])

  now.right = { allowed: false, seatKnown: false }
  await service.addReaction(CHAT, 'm', '👍')
  // The seat becomes known while the previous change is still being processed.
  seatsChanged()
  now.right = { allowed: true, seatKnown: true }
  seatsChanged()
  await expect.poll(() => now.sent).toEqual([{ T: 'RC', S: ME, t: 'm', em: '👍' }])
})

test("loads stored reactions with each member's name in the chat", async () => {
  const { service, cache } = reactions()
  const seat = { id: 's', chatId: CHAT, avatarId: 'a', avatarDid: ANNA, avatarName: 'Anna' }
  await db.chatIntroductions.put({
    ...seat,
    hotPublicKey: '',
    isActive: true,
    introducedAt: new Date(),
  } satisfies SeatRow)
  const react = (emoji: string, senderDid: string, second: number) => ({
    eventId: emoji + senderDid,
    chatId: CHAT,
    type: 'RC' as const,
    messageId: 'm',
    emoji,
    senderDid,
    timestamp: second,
    wallClockTime: new Date(second),
  })
  await db.persistReactions([react('👍', ANNA, 2), react('🍵', ME, 1)])
  await service.loadReactionsForChat(CHAT)
  const names = cache.getReactions('m').map(({ emoji, senders }) => emoji + senders[0]?.name)
  // ME has no seat row, so the last 8 characters of the DID, 'd:kiv:me', stand in for a name. The
  // 🍵 comes first with timestamp 1, although it was stored second.
  expect(names).toEqual([`🍵${ME.slice(-8)}`, '👍Anna'])
})

test('stores only the start of a huge reaction, and removes it by its full text', async () => {
  const huge = (type: 'RC' | 'RX', second: number) => ({
    eventId: type,
    chatId: CHAT,
    type,
    messageId: 'huge',
    emoji: 'W'.repeat(1_000_000),
    senderDid: ANNA,
    timestamp: second,
    wallClockTime: new Date(second),
  })
  const stored = () => db.reactionsView.where({ messageId: 'huge' }).toArray()
  await db.persistReactions([huge('RC', 1)])
  expect((await stored()).map((row) => JSON.stringify(row).length < 1000)).toEqual([true])
  // The removal carries the full million characters, so it must be shortened in the same way as
  // the stored text to find its row.
  await db.persistReactions([huge('RX', 2)])
  expect(await stored()).toEqual([])
})

test('getReactionService throws until initialised, then returns the shared service', () => {
  expect(getReactionService).toThrow('Call initReactionService() first.')
  // The left side runs first and creates the shared service, so the getter on the right no longer
  // throws.
  expect(initReactionService(db, new ReactionCache())).toBe(getReactionService())
})

function receipts() {
  const now = deps()
  const cache = new ReadReceiptCache()
  const service = new ReadReceiptService(db, cache)
  const verdict = vi.fn(async () => now.verdict)
  service.init({
    // Like the chat service, apply the logged receipt locally too.
    sendEnvelope: async (event, chatId) => {
      if (now.failure) throw now.failure
      now.sent.push(event)
      const { S, rids, rat } = event as ProtocolEvent & { rids: string[]; rat: number }
      const id = `event-${now.sent.length}`
      // `rat` is in whole seconds, while Date takes milliseconds.
      await service.handleIncoming(id, chatId, S, 'me', rids, new Date(rat * 1000))
    },
    getDidIn: () => now.did,
    getCurrentName: () => now.did.slice(8),
    promiseVerdict: verdict,
    isSendEnabled: async () => now.isSendEnabled,
  })
  return { now, cache, service, verdict }
}
const TEN = Array.from({ length: 10 }, (_, at) => `m${at}`)

test('sends one receipt for ten read messages, and does not repeat it after a reload', async () => {
  const first = receipts()
  // The first call claims all ten ids before its first await, so the second finds them in flight
  // and sends nothing.
  await Promise.all([first.service.sendSeen(TEN, CHAT), first.service.sendSeen(TEN, CHAT)])
  // `sendSeen` resolves before the send ends, so the result has to be polled for.
  await expect.poll(() => first.cache.getStatus('m9', ME).isReadByMe).toBe(true)
  await first.service.sendSeen(TEN, CHAT)
  expect(first.now.sent).toEqual([{ T: 'RR', S: ME, rids: TEN, rat: expect.any(Number) }])

  const { now, service, verdict, cache } = receipts()
  await service.sendSeen(TEN, CHAT)
  // The new cache is empty, so it is the stored receipts that stop the send, before the chat's
  // verdict is even asked for.
  expect([now.sent, verdict.mock.calls]).toEqual([[], []])
  await service.loadReceiptsForChat(CHAT)
  expect(cache.getStatus('m0', ME).isReadByMe).toBe(true)
  now.did = OTHER_ME
  // Receipts are identified by message and DID together, so what ME confirmed does not count for
  // OTHER_ME.
  await service.sendSeen(['m0'], CHAT)
  await expect.poll(() => now.sent.map(({ S }) => S)).toEqual([OTHER_ME])
})

test('marks nothing as read if the receipt fails, is disabled or is not allowed', async () => {
  const { now, cache, service } = receipts()
  now.failure = new Error('offline')
  await service.sendSeen(TEN, CHAT)
  await expect.poll(() => vi.mocked(console.error).mock.calls.length).toBe(1)
  now.failure = undefined
  now.isSendEnabled = false
  await service.sendSeen(TEN, CHAT)
  now.verdict = 'wait'
  // The verdict is checked before the sharing setting, so this rejects although sending is still
  // disabled. It also shows that the two earlier attempts released their ids: ids still in flight
  // would make the call return quietly.
  await expect(service.sendSeen(TEN, CHAT)).rejects.toThrow('Обещания чата')
  expect([cache.getStatus('m0', ME).isReadByMe, now.sent]).toEqual([false, []])

  now.verdict = 'allow'
  now.isSendEnabled = true
  await service.sendSeen(TEN, CHAT)
  await expect.poll(() => now.sent.length).toBe(1)
})

test('stores a duplicate receipt only once', async () => {
  const { cache, service } = receipts()
  const receipt = {
    eventId: 'e',
    chatId: CHAT,
    senderDid: ANNA,
    senderName: 'Anna',
    messageIds: ['m0'],
    readAt: new Date(1000),
  }
  // All three share one event id and arrive in one batch. The empty one adds no reader, and the
  // repeated one must not count Anna twice.
  await service.handleIncomingBatch([receipt, { ...receipt, messageIds: [] }, receipt])
  expect(await db.getReceiptsForChat(CHAT)).toHaveLength(1)
  expect(cache.getStatus('m0').readerCount).toBe(1)
})
