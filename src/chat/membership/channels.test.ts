/*
 * Checks the two filters for channel events against a device that holds a real chat log.
 * acceptByChatForm decides by seat and role, while acceptOpenChannelEnvelope also demands a
 * matching content hash and signature. The helpers read the shared chatId when they are called, so
 * a test must set it, directly or through channel(), before it uses them.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { Author, ChatDevice, decodeEvent } from '@test/support/chat/chat'
import { decodePayload, encodePayload, type EventContent } from '@/protocol/events/envelope'
import type { EncryptionMode, TransportEnvelope } from '@/protocol/types'
import type { ChatContext } from '../chat-context'
import { acceptByChatForm, acceptOpenChannelEnvelope, chatFormRule } from './channels'

let anna: Author
let boris: Author
let clara: Author
let device: ChatDevice
let chatId: string
let context: Pick<ChatContext, 'db' | 'membership' | 'permissions' | 'verifier'>

// The context is a new object for each test because chats known not to be channels are remembered
// per context.
beforeEach(async () => {
  for (const level of ['log', 'warn'] as const) vi.spyOn(console, level).mockReturnValue()
  ;[anna, boris, clara] = (await Promise.all(
    ['Anna', 'Boris', 'Clara'].map((name) => Author.named(name)),
  )) as [Author, Author, Author]
  device = new ChatDevice()
  const { db, processor: membership, sources } = device
  const { permissions, verifier } = sources
  context = { db, membership, permissions, verifier }
})

/** Creates Anna's channel, with Boris as an admin and Clara as a reader. */
async function channel(encryptionMode: EncryptionMode): Promise<TransportEnvelope[]> {
  const form = { chatType: 'channel', encryptionMode, inviteMode: 'open' } as const
  const founded = await anna.found(form)
  chatId = founded.chatId
  await device.open(chatId)
  const founding = [founded.genesis, await anna.join(chatId, 1)]
  const seats = [
    await anna.invite(chatId, 2, boris, { role: 'admin' }),
    await boris.join(chatId, 3),
    await clara.join(chatId, 4, { inviteToken: await anna.token(chatId) }),
  ]
  await device.takeAll([...founding, ...seats])
  return founding
}

/**
 * Each call builds a new rule, so seats taken since the previous call are seen.
 */
const passes = (envelope: TransportEnvelope) =>
  acceptByChatForm(context, chatId, decodeEvent(envelope))

it('accepts posts in an encrypted channel only from its authors', async () => {
  await channel('basic')
  expect(await passes(await anna.say(chatId, 5, 'News'))).toBe(true)
  expect(await passes(await boris.say(chatId, 5, 'More'))).toBe(true)
  // Clara has a seat but no author's role. Her key change and leave below pass only as reader
  // events.
  expect(await passes(await clara.say(chatId, 5, 'Hello?'))).toBe(false)
  expect(await passes(await clara.changeKey(chatId, 6))).toBe(true)
  expect(await passes(await clara.leave(chatId, 7))).toBe(true)
  // Eve has no seat, so even a leave is refused. Her join passes because it is not an event that
  // requires a seat; otherwise nobody could enter.
  const stranger = await Author.named('Eve')
  expect(await passes(await stranger.leave(chatId, 7))).toBe(false)
  expect(await passes(await stranger.join(chatId, 7))).toBe(true)
})

it('accepts everything in other chat forms, and nothing in a channel whose genesis is unknown', async () => {
  const { chatId: group, genesis } = await anna.found()
  chatId = group
  const post = await clara.say(chatId, 5, 'Hello')
  await device.open(chatId)
  // With no genesis and no hint of a channel the post passes, but that answer must not be
  // remembered, or the hint set next would have no effect.
  expect(await passes(post)).toBe(true)
  await device.db.chats.update(chatId, { classHint: { form: 'channel' } })
  const rule = chatFormRule(context, chatId)
  expect(await rule(decodeEvent(post))).toBe(false)
  // The confirmed genesis says this is a group, which outranks the channel hint in the row.
  await device.takeAll([genesis, await anna.join(chatId, 1)])
  expect(await passes(post)).toBe(true)
})

/**
 * Passing content replaces the text but keeps the signed event, as if the payload had been swapped
 * on the way.
 */
const passesOpen = (envelope: TransportEnvelope, content?: EventContent) =>
  acceptOpenChannelEnvelope(
    context,
    chatId,
    decodeEvent(envelope),
    content ?? (envelope.p ? (decodePayload(envelope.p) as EventContent) : null),
    content ? encodePayload(content) : envelope.p,
  )

it('accepts posts in an open channel only if signed by the creator and unmodified', async () => {
  await channel('none')
  const early = await anna.say(chatId, 5, 'News')
  // Without a signed timestamp the post is checked against any key of the sender, so it survives
  // the key change at 6.
  const earlier = await anna.say(chatId, 5, 'News', { bound: false })
  const before = anna.hot
  await device.takeAll([await anna.changeKey(chatId, 6)])
  for (const post of [early, earlier, await anna.say(chatId, 7, 'More')])
    expect(await passesOpen(post)).toBe(true)

  expect(await passesOpen(early, { m: 'Lies' })).toBe(false)
  // The old key was replaced at 6, so it cannot sign a post dated 8, although it still verifies
  // the one dated 5.
  expect(await passesOpen(await anna.say(chatId, 8, 'Lies', { key: before }))).toBe(false)
  // Boris is an admin, which suffices in an encrypted channel but not here, where only the creator
  // may post.
  expect(await passesOpen(await boris.say(chatId, 5, 'More'))).toBe(false)
  // Without a hash the signature says nothing about the content, so the event is refused before
  // any key is looked up.
  const unhashed = { ...decodeEvent(early), ph: undefined }
  expect(await acceptOpenChannelEnvelope(context, chatId, unhashed, { m: 'Lies' })).toBe(false)

  const leave = await clara.leave(chatId, 8)
  expect(await passesOpen(leave)).toBe(true)
  // Boris has a seat and may leave, so this passes the sender check and fails only at the
  // signature, which Clara made.
  const forged = { ...leave, e: encodePayload({ ...decodeEvent(leave), S: boris.did }) }
  expect(await passesOpen(forged)).toBe(false)
})

it('rejects posts in an open channel until its genesis is known', async () => {
  const founded = await anna.found({ chatType: 'channel', encryptionMode: 'none' })
  chatId = founded.chatId
  await device.open(chatId)
  const post = await anna.say(chatId, 5, 'News')
  expect(await passesOpen(post)).toBe(false)
  // The genesis itself has to pass while the facts are unknown, or they could never become known.
  expect(await passesOpen(founded.genesis)).toBe(true)
  // No seat is needed to verify the post: the genesis contains the creator's key.
  await device.log(founded.genesis, await anna.join(chatId, 1))
  expect(await passesOpen(post)).toBe(true)
})
