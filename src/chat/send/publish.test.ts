/*
 * Follows the user's own events from their envelope to the relay and checks where they leave
 * traces: in the log, in the local tables and in what is sent. A `Writer` supplies the service,
 * the database and a relay that records its transports in `relay.sent`, and `opened` reads one of
 * these back. Events that are published leave a row in `rawEvents`, whereas ephemeral events and
 * transfer frames leave none and are lost while offline. Where `measureClock` shifts the clock by
 * an hour, a date by the device's clock can be told from one by the relay's.
 */
import { expect, test, vi } from 'vitest'
import { measureClock } from '@test/support/measure-clock'
import { Writer } from '@test/support/chat/writer'
import {
  buildCallOfferEnvelope,
  buildCallSignalEnvelope,
  buildFileAddedEnvelope,
  buildReactionEnvelope,
  buildReactionRemoveEnvelope,
  buildReadReceiptEnvelope,
  buildTypingIndicatorEnvelope,
} from '@/protocol/events/builders'
import { readWrappedKeys } from '@/protocol/events/envelope'
import { microsToDate } from '@/protocol/time'
import type { FileDescriptor, ProtocolEvent } from '@/protocol/types'
import { ACCEPTED, defer, refuse } from '../membership/membership-context'
import { toReaction } from '../receive/apply/verified-event'

// Each row holds the verdict of the local check, the expected log row and the number of transports
// sent. A final refusal is marked as applied, so it is settled without being sent. A deferral
// stays unapplied but is sent all the same, because `applyOwnLogged` queues whatever is accepted
// or retryable.
test.each([
  ['accepts', ACCEPTED, { materialized: true }, 1],
  ['refuses for good', refuse('no_right'), { materialized: true }, 0],
  ['cannot judge yet', defer('seat_unknown'), { materialized: false, pending: 1 }, 1],
])(
  'logs our event, and sends it unless rejected, when the local check %s',
  async (_, verdict, row, sent) => {
    const anna = await Writer.named('anna')
    const chat = await anna.chat('basic')
    const event = buildReactionEnvelope(anna.avatar.did, 'message', '🫖')
    const result = await anna.service.publishOwnEnvelope(event, chat, 'one', async () => verdict)
    // Identity, not equality: the verdict of the check has to come back through the lock
    // unchanged, as callers decide by it.
    expect(result.verdict).toBe(verdict)
    expect(await anna.db.rawEvents.get('one')).toMatchObject({ ...row, targetMessageId: 'message' })
    expect(anna.relay.sent).toHaveLength(sent)
  },
)

// Both senders log their failure and throw it again, so the caller learns that nothing was
// published.
test('stores our reactions and read receipts locally, and rejects when they cannot be signed', async () => {
  const anna = await Writer.named('anna')
  const { service, db, avatar } = anna
  const chat = await anna.chat('enhanced')
  await service.sendReactionEnvelope(buildReactionEnvelope(avatar.did, 'one', '🫖'), chat)
  expect(await db.getReactionsForChat(chat)).toMatchObject([{ messageId: 'one', emoji: '🫖' }])
  // This may run in the same millisecond as the addition. It still wins, because
  // `sendReactionEnvelope` dates a change at least one millisecond after the last one for the same
  // message, emoji and sender.
  await service.sendReactionEnvelope(buildReactionRemoveEnvelope(avatar.did, 'one', '🫖'), chat)
  expect(await db.getReactionsForChat(chat)).toEqual([])

  // `rat` counts seconds. The code multiplies it by 1e6 to get microseconds, so 1.7e9 becomes the
  // date of 1.7e12 milliseconds expected below.
  const receipt = { ...buildReadReceiptEnvelope(avatar.did), rids: ['one', 'two'], rat: 1.7e9 }
  await service.sendReadReceiptEnvelope(receipt, chat)
  expect(await db.getReceiptsForChat(chat)).toMatchObject([
    { messageId: 'one', senderDid: avatar.did, readAt: new Date(1.7e12) },
    { messageId: 'two' },
  ])
  expect(await anna.opened(anna.relay.sent.at(-1)!)).toMatchObject({ rids: ['one', 'two'] })

  await db.hotKeys.clear()
  await expect(service.sendReadReceiptEnvelope(receipt, chat)).rejects.toThrow('No hot key')
  // The receipt serves as a reaction here, since its type does not matter: the event cannot be
  // built, so the step that stores a reaction is not reached.
  await expect(service.sendReactionEnvelope(receipt, chat)).rejects.toThrow('No hot key')
})

test('dates our read receipts and calls by the relay’s clock, as those of the others are', async () => {
  const anna = await Writer.named('anna')
  const chat = await anna.chat('basic')
  // The offset is in microseconds, as in the protocol, but `measureClock` takes milliseconds:
  // 3600e6 / 1000 = 3.6e6, which is one hour.
  const hour = 3600e6
  measureClock(hour / 1000, chat.split(':')[0])
  const receipt = { ...buildReadReceiptEnvelope(anna.avatar.did), rids: ['one'], rat: 1.7e9 }
  await anna.service.sendReadReceiptEnvelope(receipt, chat)
  const [{ readAt } = {}] = await anna.db.getReceiptsForChat(chat)
  // The time of reading, 1.7e12 ms by the device's clock, moves back by the hour that this clock
  // is ahead.
  expect(readAt).toEqual(new Date(1.7e12 - 3600e3))

  const offer = buildCallOfferEnvelope(anna.avatar.did, 'call', 'audio')
  await anna.service.sendCallStreamEvent(offer, chat)
  const call = await anna.db.messagesView.get(anna.relay.sent.at(-1)!.id)
  expect(call).toMatchObject({ type: 'call', clockOffset: hour })

  // A call event can be sealed first and sent later. The offset `o` is sealed into it, so the
  // recipients can correct its date themselves.
  const sealed = await anna.service.sealCallStreamEvent(offer, chat)
  expect(anna.service.sendSealedEvent(sealed)).toBe(true)
  expect(await anna.opened(anna.relay.sent.at(-1)!)).toMatchObject({ T: 'CO', o: hour })
  // An event that is already sealed goes out as the same transport. Sealing it again would give
  // the others a second event.
  await anna.service.sendCallStreamEvent(sealed, chat)
  expect(anna.relay.sent.at(-1)).toEqual(sealed.transport)
})

test('dates reactions by the relay’s clock, too', async () => {
  const anna = await Writer.named('anna')
  const { service, db, avatar, relay } = anna
  const chat = await anna.chat('basic')
  const hour = 3600e6
  measureClock(hour / 1000, chat.split(':')[0])
  await service.sendReactionEnvelope(buildReactionEnvelope(avatar.did, 'one', '🫖'), chat)
  const [own] = await db.getReactionsForChat(chat)
  const transport = relay.sent.at(-1)!
  // Reads the sent transport as another member would, to compare the date they derive with the one
  // that we stored.
  const received = toReaction({ transport, metadata: await anna.opened(transport), content: null })
  // `ts` is by the device's clock, in microseconds, so the offset is subtracted before the
  // conversion to a date.
  const givenAt = microsToDate(transport.ts - hour)
  expect([own, received]).toMatchObject([{ givenAt }, { givenAt }])
})

test('changes a reaction that was added on a device with a fast clock', async () => {
  const anna = await Writer.named('anna')
  const { service, db, avatar } = anna
  const chat = await anna.chat('basic')
  // Ten minutes ahead. If the removal below were dated by our own clock, it would be older than
  // the addition and lose to it. Instead it is dated (later + 1) * 1000 microseconds, just after
  // the stored reaction.
  const later = Date.now() + 600_000
  const added = {
    eventId: 'added',
    chatId: chat,
    type: 'RC',
    messageId: 'one',
    emoji: '🫖',
  } as const
  await db.persistReactions([
    { ...added, senderDid: avatar.did, timestamp: later * 1000, wallClockTime: new Date(later) },
  ])
  await service.sendReactionEnvelope(buildReactionRemoveEnvelope(avatar.did, 'one', '🫖'), chat)
  expect(await db.getReactionsForChat(chat)).toEqual([])
  await service.sendReactionEnvelope(buildReactionEnvelope(avatar.did, 'one', '🫖'), chat)
  expect(await db.getReactionsForChat(chat)).toHaveLength(1)
})

test('signs an event with the local identity named as its sender', async () => {
  const anna = await Writer.named('anna')
  const chat = await anna.chat('basic')
  const work = await anna.addIdentity('work')
  const event = buildReactionEnvelope(work.did, 'one', '🫖')
  // The sender named in the event, not the current identity, decides whose key signs. The given id
  // and time must appear in the transport as they are.
  const transport = await anna.service.sealOwnTransport(event, chat, 'one', 5)
  expect(transport).toMatchObject({ id: 'one', ts: 5 })
  expect(await anna.isSignedBy(work, transport)).toBe(true)
})

test('encrypts ephemeral events for their recipients only and drops them while offline', async () => {
  const [anna, boris, vera] = await Promise.all(
    ['anna', 'boris', 'vera'].map((n) => Writer.named(n)),
  )
  const { service, relay, avatar } = anna!
  const chat = await anna!.chat('enhanced')
  for (const member of [boris!, vera!]) await anna!.seat(chat, member)
  const to = boris!.avatar.did
  const signal = buildCallSignalEnvelope(avatar.did, 'call', to, { sdp: 'offer' })
  await service.sendEphemeralEnvelope(signal, chat, { recipients: [to] })
  const [sent] = relay.sent
  // Both members can open the event itself, but its content `sd` is encrypted for the named
  // recipient only, so Vera sees the signal without its description.
  expect(await anna!.opened(sent!, boris!)).toMatchObject({ T: 'CS', sd: { sdp: 'offer' } })
  expect(await anna!.opened(sent!, vera!)).not.toHaveProperty('sd')

  const typing = buildTypingIndicatorEnvelope(avatar.did, 'typing', true)
  await service.sendEphemeralEnvelope(typing, chat)
  // A typing indicator has no content to encrypt, so it carries no wrapped keys, even though the
  // chat is an enhanced one.
  expect(readWrappedKeys(await anna!.opened(relay.sent[1]!, vera!))).toEqual([])
  relay.online = false
  await service.sendEphemeralEnvelope(typing, chat)
  // The count stays at two because the third event was dropped, not queued, and the empty log
  // shows that no ephemeral event was stored.
  expect(relay.sent).toHaveLength(2)
  expect(await anna!.db.rawEvents.count()).toBe(0)
})

test('sends chunk bytes outside the event, fails while offline, and logs file announcements', async () => {
  const anna = await Writer.named('anna')
  const { service, relay, avatar } = anna
  const chat = await anna.chat('basic')
  const bchunks = [
    { h: 'hash', d: 'Ynl0ZXM=' },
    { h: 'other', d: 'bW9yZQ==' },
  ]
  const answer: ProtocolEvent = { T: 'BRS', S: avatar.did, bchunks }
  await service.sendFileEnvelope(answer, chat)
  const [frame] = relay.sent
  // `withoutBytes` takes the first entry: its bytes `d` become `b` of the transport, and its hash
  // `h` stays inside the encrypted event as `bh`.
  expect(frame).toMatchObject({ cl: 'b', b: 'Ynl0ZXM=' })
  const opened = await anna.opened(frame!)
  expect(opened).toMatchObject({ bh: 'hash' })
  expect(opened).not.toHaveProperty('bchunks')

  relay.online = false
  // Losing bytes has to be reported, so that the transfer can react, while the chunk request below
  // is dropped without an error.
  await expect(service.sendFileEnvelope(answer, chat)).rejects.toThrow('Not connected')
  await service.sendFileEnvelope({ T: 'BRQ', S: avatar.did }, chat)
  expect(relay.sent).toHaveLength(1)

  const apply = vi.fn()
  const file = { id: 'file', chunks: ['hash'] } as unknown as FileDescriptor
  // The relay is still offline, yet the announcement is logged and applied, because it takes the
  // path of published events.
  await service.sendFileEnvelope(buildFileAddedEnvelope(avatar.did, file), chat, apply)
  const [row] = await anna.db.rawEvents.toArray()
  expect(row).toMatchObject({ envelopeType: 'FA', streamType: 'media', materialized: true })
  expect(apply).toHaveBeenCalledWith(expect.objectContaining({ rawEvent: expect.anything() }))
})

test('adds a call offer to the timeline and the log', async () => {
  const anna = await Writer.named('anna')
  const { service, db, relay, avatar } = anna
  const chat = await anna.chat('enhanced')
  await service.sendCallStreamEvent(buildCallOfferEnvelope(avatar.did, 'call', 'video'), chat)
  // The transport's id is also the key of the timeline entry and of the log row, which ties the
  // three together.
  const { id } = relay.sent[0]!
  const call = { cid: 'call', initiator: avatar.did, media: 'video' }
  expect(await db.messagesView.get(id)).toMatchObject({ type: 'call', call })
  expect(await db.rawEvents.get(id)).toMatchObject({ streamType: 'calls', materialized: true })
})
