/*
 * Tests who gets read receipts and activity signals, and how unread counts follow late messages
 * and the user's own receipts. Most tests build a small group on a test relay, wait until the
 * members have the messages, act through one member's service and then look into the database or
 * state of another. What crosses the relay is awaited with `until`. An absence can't be awaited
 * that way, so it is checked after a later event has arrived or a pause has passed. The last group
 * of tests needs no relay: it writes rows straight into one user's database and runs the search on
 * them.
 */
import { describe, expect, test, vi } from 'vitest'
import { sleep } from '@/base/sleep'
import { parseTransport } from '@/protocol/events/envelope'
import type { CallFacts, MessageView } from '@/protocol/types'
import { seatIdOf } from '@/storage/user/identities'
import type { ChatClient } from '@test/support/chat/chat-client'
import { SharedAccount } from '@test/support/fakes/account'
import { groupOf, untilAllRead } from '@test/support/chat/group'
import { Writer } from '@test/support/chat/writer'
import { testRelay } from '@test/support/relay/relay-client'
import { until } from '@test/support/until'
import { READ_ON_SCREEN } from '@/storage/messages/read-cursors'
import { MAX_RECEIPT_MEMBERS } from './caches'
import {
  countLateMessages,
  followOwnReceipts,
  updateUnreadAfterHistory,
} from './unread-after-history'

/**
 * Covers a client's own receipts as well as those received, so it also shows whether a client has
 * sent any.
 */
const receiptsOf = ({ db }: ChatClient) => db.rawEvents.where({ streamType: 'receipts' }).toArray()

test('encrypts a read receipt for the authors of its messages only, and sends none in a large group', async () => {
  const { chat, all } = await groupOf(await testRelay(), ['anna', 'boris', 'vera'])
  const [anna, boris, vera] = all
  const first = await anna.say(chat, 'Tea?')
  await untilAllRead(chat, all, ['Tea?'])
  await vera.service.readReceiptService.sendSeen([first], chat)

  const readers = ({ db }: ChatClient) =>
    db.readReceiptsView.toArray((rows) => rows.map(({ senderDid }) => senderDid))
  await until(async () => expect(await readers(anna)).toEqual([vera.did]))
  // Waiting for the stored event first gives the next check its meaning: Boris has received the
  // receipt, yet no reader is shown to him.
  await until(async () =>
    expect(await receiptsOf(boris)).toMatchObject([{ chatId: chat, materialized: true }]),
  )
  expect(await readers(boris)).toEqual([])
  const [sent] = await receiptsOf(vera)
  const { metadata } = await vera.service.keys.envelopes.decryptEnvelope(
    parseTransport(sent!.envelope)!,
    chat,
  )
  expect(metadata.k).toHaveLength(2)

  const [seat] = await vera.db.seatsOf(chat, boris.did)
  // Copies of Boris's seat fill the chat. With the three real members there are 3 +
  // (MAX_RECEIPT_MEMBERS - 2) seats, which is one more than the limit.
  await vera.db.chatIntroductions.bulkPut(
    Array.from({ length: MAX_RECEIPT_MEMBERS - 2 }, (_, at) => {
      const did = `did:guest-${at}`
      return { ...seat!, id: seatIdOf(chat, did, 0), avatarId: did, avatarDid: did }
    }),
  )
  // The guests were written straight to the database, so the membership cache has to be loaded
  // again before the service can count them.
  await vera.service.state.membershipCache.loadFromDB(chat, vera.db)
  const second = await boris.say(chat, 'With lemon')
  await untilAllRead(chat, all, ['Tea?', 'With lemon'])
  await vera.service.readReceiptService.sendSeen([second], chat)
  // The one receipt is that for the first message. Seeing the second message has added none.
  expect(await receiptsOf(vera)).toHaveLength(1)
})

test("sends no receipt from a channel's reader, which the others would refuse", async () => {
  const creation = { chatType: 'channel' } as const
  const { chat, all } = await groupOf(await testRelay(), ['anna', 'boris'], creation)
  const [anna, boris] = all
  const news = await anna.say(chat, 'News')
  await untilAllRead(chat, all, ['News'])
  await boris.service.readReceiptService.sendSeen([news], chat)
  // An empty list would satisfy `until` at once, so the test gives an unwanted receipt time to be
  // stored before it looks.
  await sleep(500)
  expect(await receiptsOf(boris)).toEqual([])
})

test('sends no receipt or typing from a new device until it knows whether the user shares them', async () => {
  const { chat, all } = await groupOf(await testRelay(), ['anna', 'boris'])
  const [anna, boris] = all
  const { ports, readReceiptService, state } = boris.service
  let isNew = true
  // The function reads `isNew` at each call, so changing the variable later is enough to make the
  // settings known.
  ports.account = { ...new SharedAccount().device(), awaitsSettings: () => isNew }
  const question = await anna.say(chat, 'Tea?')
  await untilAllRead(chat, all, ['Tea?'])
  state.activityService.sendActivity(chat, 'typing')
  const early = readReceiptService.sendSeen([question], chat)
  // The early call must reject rather than drop the receipt silently, so that the caller knows to
  // try again, as the test does below.
  await expect(early).rejects.toMatchObject({ code: 'not-ready' })

  isNew = false
  await readReceiptService.sendSeen([question], chat)
  await until(async () => expect(await receiptsOf(anna)).toHaveLength(1))
  // Checked only after the receipt has arrived. The typing signal was sent before it and has had
  // time to show up.
  expect(anna.service.state.activityService.getActivities(chat)).toEqual([])
})

test('shows what a member does only while the others may see them online', async () => {
  const { chat, all } = await groupOf(await testRelay(), ['anna', 'boris'])
  const [anna, boris] = all
  const shown = vi.spyOn(anna.service.state.activityService, 'handleIncoming')
  const settings = vi.spyOn(boris.service.ports.identity, 'settings')
  const { activityService } = boris.service.state
  // Each mode has a kind of its own, so the kind that arrives tells which mode let it through. The
  // permitted one comes last, which gives the two earlier signals the chance to arrive before the
  // check.
  for (const [presenceMode, kind] of [
    ['hidden', 'typing'],
    ['economy', 'recording'],
    ['full', 'sticker'],
  ] as const) {
    settings.mockReturnValue({ presenceMode })
    activityService.sendActivity(chat, kind)
  }
  await until(() => expect(shown).toHaveBeenCalled())
  expect(shown.mock.calls.map(([, , , kind]) => kind)).toEqual(['sticker'])
})

test('shows a member no longer as typing once they are removed or have left', async () => {
  const { chat, all } = await groupOf(await testRelay(), ['anna', 'boris', 'vera'])
  const [{ service }, boris] = all
  const typing = () => service.state.activityService.getActivities(chat)
  boris.service.state.activityService.sendActivity(chat, 'typing')
  await until(async () => expect(typing()).toMatchObject([{ senderDid: boris.did }]))
  await service.removeParticipant(chat, boris.did)
  // There is no `until` here: the signal must be gone from Anna's state by the time her own call
  // to remove him resolves. When Vera leaves by herself, Anna has to hear of it first.
  expect(typing()).toEqual([])

  const vera = all[2]!
  vera.service.state.activityService.sendActivity(chat, 'typing')
  await until(async () => expect(typing()).toMatchObject([{ senderDid: vera.did }]))
  await vera.service.leaveChat(chat)
  // Her signal would expire by itself after five seconds.
  await until(async () => expect(typing()).toEqual([]), 3000)
})

test('restores from receipts in the history what was read after an old backup was made', async () => {
  const relay = await testRelay()
  const { chat, all } = await groupOf(relay, ['anna', 'boris'])
  const [anna, boris] = all
  const texts = ['Tea?', 'With milk?', 'Sugar?', 'Hello?']
  const ids: string[] = []
  for (const text of texts) ids.push(await anna.say(chat, text))
  await untilAllRead(chat, all, texts)
  // The receipt covers "With milk?" and "Sugar?", but neither the first message nor the last.
  await boris.service.readReceiptService.sendSeen(ids.slice(1, 3), chat)
  await until(async () => expect(await receiptsOf(anna)).toHaveLength(1))

  const phone = await boris.device('phone', relay)
  // Only these tables are copied. The phone has neither messages nor receipts and must get both
  // from the history.
  for (const table of ['pools', 'chats', 'chatKeys', 'chatIntroductions'] as const)
    await phone.db.table(table).bulkPut(await boris.db.table(table).toArray())
  const { pos } = (await boris.db.messagesView.get(ids[0]!))!
  // Puts the restored cursor at "Tea?", as if the backup had been made when only that message was
  // read.
  await phone.db.advanceReadCursor(chat, boris.did, pos!, ids[0]!)
  const restored = await phone.restart()
  await untilAllRead(chat, [restored], texts)
  // Of the four messages, the cursor covers the first and the receipt the next two, which leaves
  // "Hello?" as the only unread one.
  await until(async () => expect((await restored.db.chats.get(chat))?.unreadCount).toBe(1))

  // Later parts of the history must not read messages again that are stored already.
  const reads = vi.spyOn(restored.db.messagesView, 'bulkGet')
  // Work started by the restart may still be reading messages. Each attempt clears the spy and
  // calls again, until one whole call passes without a read.
  await until(async () => {
    reads.mockClear()
    await updateUnreadAfterHistory(restored.service, chat, [], [])
    expect(reads).not.toHaveBeenCalled()
  })
})

test('counts a message as unread that nobody was there to receive, although later ones have been read', async () => {
  const { chat, all } = await groupOf(await testRelay(), ['anna', 'boris'])
  const [anna, boris] = all
  await anna.say(chat, 'Tea?')
  await untilAllRead(chat, all, ['Tea?'])
  boris.fuse.blow()
  const late = await anna.say(chat, 'At five, not at six')
  // Anna must have sent the message before she is stopped, or it could be missing for another
  // reason than the one tested.
  await until(async () =>
    expect(await anna.db.messagesView.get(late)).toMatchObject({ status: 'sent' }),
  )
  anna.fuse.blow()

  const reader = await boris.restart()
  const own = await reader.db.messagesView.get(await reader.say(chat, 'See you at six'))
  const { readCursors } = reader.service.state
  // The cursor now stands at Boris's own message, which is later than Anna's. Her message will
  // arrive behind the cursor, where comparing positions alone would take it for read.
  await readCursors.advanceCursor(chat, own!.pos!, READ_ON_SCREEN + own!.pos)
  await anna.restart()
  await until(async () => expect((await reader.db.chats.get(chat))?.unreadCount).toBe(1))
  const { from, readAt } = readCursors.lateMessages(chat)!
  expect(from).toBeLessThan(own!.pos!)

  // Read before the jobs that follow the history have run.
  await readCursors.advanceCursor(chat, readAt, READ_ON_SCREEN + readAt)
  const received = (await reader.db.rawEvents.get(late))!
  // Handing in the same event again, after the late messages have been read, must not make it
  // count as late once more.
  await updateUnreadAfterHistory(reader.service, chat, [received], [])
  expect(readCursors.lateMessages(chat)).toBeUndefined()

  // Erased by a retention rule, and fetched again after its end.
  await reader.db.chats.update(chat, { retentionErasedUntilMs: Date.now() })
  // The erasure time is now, so the message is older than that. Its return is a refetch and not a
  // late arrival.
  await countLateMessages(reader.service, chat, [received])
  expect(readCursors.lateMessages(chat)).toBeUndefined()

  // The same, once sync has noted that everything is back.
  const { retentionErasedUntilMs: refetchedUntilMs } = (await reader.db.chats.get(chat))!
  await reader.db.chats.update(chat, { retentionErasedUntilMs: undefined, refetchedUntilMs })
  await countLateMessages(reader.service, chat, [received])
  expect(readCursors.lateMessages(chat)).toBeUndefined()
})

test('counts a message that came late as read once its receipt is sent', async () => {
  const { chat, all } = await groupOf(await testRelay(), ['anna', 'boris'])
  const [anna, boris] = all
  const texts = ['Tea?', 'At five', 'Or at six']
  const ids: string[] = []
  for (const text of texts) ids.push(await anna.say(chat, text))
  await untilAllRead(chat, all, texts)
  const [first, second, last] = await boris.db.messagesView.bulkGet(ids)
  const { state, readReceiptService } = boris.service
  const unread = async () => (await boris.db.chats.get(chat))?.unreadCount
  // The cursor passes all three messages before the first two are reported as late, so the count
  // of 2 can come only from the late ones.
  await state.readCursors.advanceCursor(chat, last!.pos!, READ_ON_SCREEN + last!.pos)
  await state.readCursors.handleLateMessages(chat, [first!, second!])
  await until(async () => expect(await unread()).toBe(2))
  await readReceiptService.sendSeen([first!.id], chat)
  await until(async () => expect(await unread()).toBe(1))
  // The receipt named only the first message, so the second remains in the list and accounts for
  // the remaining unread one.
  expect(state.readCursors.getCursor(chat)?.late).toMatchObject([{ id: second!.id }])
})

describe("the search for the first message without the user's receipt", () => {
  /** Creates a user who has not read these rows of Eve yet. */
  async function readerOf(rows: readonly Pick<MessageView, 'id' | 'type' | 'call'>[]) {
    const { service, db, avatar } = await Writer.named('anna')
    const chatId = 'dev:tea:basic'
    service.state.readCursors.init(db, service.identities)
    // The cursor starts at 1, below the rows that follow.
    await db.advanceReadCursor(chatId, avatar.did, 1, '')
    const common = {
      chatId,
      senderAvatarId: 'did:eve',
      content: '',
      createdAt: new Date(1),
      status: 'sent',
    } as const
    // Times start at 2, so the first row gets 2 and the second 3. All of them lie after the
    // cursor, in the order given.
    await db.messagesView.bulkPut(rows.map((row, at) => ({ ...common, ...row, ts: at + 2 })))
    return { service, db, chatId, did: avatar.did }
  }

  test('does not read a flood of call events again for each receipt', async () => {
    const { service, db, chatId } = await readerOf(
      Array.from({ length: 2000 }, (_, at) => ({ id: `entry ${at}`, type: 'call_participation' })),
    )
    const reads = vi.spyOn(db.readReceiptsView, 'bulkGet')
    await followOwnReceipts(service, chatId)
    // There are 2000 entries without a receipt, but receipts are looked up for 1000 ids only, so
    // the search stops before the end.
    expect(reads.mock.calls.flatMap(([ids]) => ids)).toHaveLength(1000)
  })

  test('passes attempts to restore a call, which are not shown', async () => {
    // The cast is safe: only this field matters here.
    const call = { isRedial: true } as CallFacts
    const { service, chatId, did } = await readerOf([
      { id: 'redial', type: 'call', call },
      { id: 'seen', type: 'text' },
    ])
    // The sender is the user, so this is their own receipt, as another of their devices might have
    // sent it.
    const receipt = { eventId: 'receipt', chatId, senderDid: did, senderName: 'Anna' }
    await service.readReceiptService.handleIncomingBatch([
      { ...receipt, messageIds: ['seen'], readAt: new Date(1) },
    ])
    await followOwnReceipts(service, chatId)
    // The redial is at 2 and the text at 3. Only the text has a receipt, so reaching 3 shows that
    // the redial did not hold the cursor at 1.
    expect(service.state.readCursors.position(chatId)).toBe(3)
  })
})
