/*
 * Checks the conversion between chat messages and protocol events in both directions. Messages
 * become events through `messageToEnvelope`, are split into metadata and content, and come back
 * through `envelopeToMessage` together with a transport envelope that supplies the id, chat and
 * time. Other tests feed handwritten events to the reading side, to cover call data, encryption
 * levels, unreadable content and fields of the wrong type. The one global that a test replaces,
 * `console.warn`, is restored after each test.
 */
import { afterEach, describe, expect, test, vi } from 'vitest'
import { encodePayload, splitEnvelope } from './envelope'
import { ProtocolV3Adapter } from './protocol-adapter'
import type { OutgoingMessage } from './message-to-event'
import type { ProtocolEvent, TransportEnvelope } from '../types'

const ANNA = 'did:kiv:avatar-annaannaanna'
const { messageToEnvelope, envelopeToMessage, createTransport } = ProtocolV3Adapter

afterEach(() => vi.restoreAllMocks())

/**
 * `more` is spread last, so a test can add `p`, `k` or `e`, or replace `ts`. The default time is
 * 5,000,000 µs, which a message shows as `new Date(5_000)`, because a `Date` counts milliseconds.
 */
const sealed = (more: Partial<TransportEnvelope> = {}): TransportEnvelope => ({
  ...createTransport('id1', 'kiv:x:1', 'sealed!', { ts: 5_000_000 }),
  ...more,
})

/** Returns a message as another member would see it, after conversion to an event and back. */
function received(message: OutgoingMessage) {
  // The two parts are passed on separately because the content can be unreadable while the
  // metadata is known. Other tests pass null as the content for that case.
  const { metadata, content } = splitEnvelope(messageToEnvelope(message, ANNA))
  return envelopeToMessage(metadata, content, sealed())
}

describe('message to event round trip', () => {
  test.each<OutgoingMessage>([
    { type: 'text', content: 'Привет 👋', format: 'md', replyToId: 'm0', quote: 'раньше' },
    { type: 'text', content: '', fileRefs: ['f1', 'f2'], clockOffset: 12 },
    { type: 'sticker', content: '', stickerMeta: { pk: 'pack', sk: 's1', format: 'webp' } },
    {
      type: 'forward',
      content: 'news',
      forwardedFrom: {
        originalMessageId: 'm9',
        originalSenderName: 'Boris',
        originalTimestamp: new Date(1_000),
      },
    },
    { type: 'message_edit', content: 'better', format: 'html', targetMessageId: 'm0' },
    { type: 'message_delete', content: '', targetMessageId: 'm0' },
  ])('preserves a $type message with content $content', (message) => {
    // The message is spread last, so each field that was sent must come back unchanged, even an
    // empty `content`. `toEqual` also fails on an additional field with a value, but it ignores
    // fields that are undefined.
    expect(received(message)).toEqual({
      id: 'id1',
      chatId: 'kiv:x:1',
      senderAvatarId: ANNA,
      createdAt: new Date(5_000),
      ts: 5_000_000,
      status: 'sent',
      encryptionLevel: 'basic',
      ...message,
    })
  })

  // The columns are the message type, the line shown in the chat, the technical data, and the
  // field that must name the sender. That field differs by type: in an invite, `avatarDid` is the
  // invited person, so the sender is found in `inviterDid`.
  test.each<[string, string, Record<string, unknown>, string]>([
    [
      'avatar_introduction',
      'Anna joined the chat',
      {
        hotPublicKey: 'hot',
        avatarName: 'Anna',
        avatarImageFile: 'f',
        avatarLanguage: 'ru',
        mutedUntil: 7,
        didProof: { coldPublicKey: 'cold', signature: 'proof' },
        keyProofs: [{ pk: 'a', cps: 'b' }],
      },
      'avatarDid',
    ],
    ['invite', 'invited did:b', { avatarDid: 'did:b', hotPublicKey: 'k' }, 'inviterDid'],
    ['leave', 'left the chat', {}, 'participantDid'],
    ['participant_removed', '', { participantDid: 'did:b' }, 'removedBy'],
    ['key_rotation', '', { previousHotPublicKey: 'a', newHotPublicKey: 'b' }, 'avatarDid'],
  ])('preserves a %s message and shows it as "%s"', (type, line, facts, whoseDid) => {
    // No `content` is sent here, so the line that is compared below is made while reading the
    // event.
    const message = received({ type, technicalData: facts })!
    expect(message).toMatchObject({ type, content: line })
    expect(message.technicalData).toMatchObject({
      ...facts,
      type,
      chatId: 'kiv:x:1',
      timestamp: message.createdAt,
      bound: false,
      [whoseDid]: ANNA,
    })
  })
})

test("sends a forwarded message's original timestamp in microseconds", () => {
  const origin = { originalTimestamp: new Date(1_000) }
  const event = messageToEnvelope({ type: 'forward', forwardedFrom: origin }, ANNA)
  // 1,000 ms times 1,000 gives 1,000,000 µs. `ts` is the only member with a value, since the
  // origin names neither a message nor a sender.
  expect(event.fw).toEqual({ ts: 1_000_000 })
})

test('truncates clock offsets toward zero', () => {
  const offsets = [12.9, -12.9, -0.5].map(
    (clockOffset) => messageToEnvelope({ type: 'text', clockOffset }, ANNA).o,
  )
  // `toEqual` tells -0 from 0. Truncating -0.5 gives -0, so the last case fails unless the
  // conversion turns it into a plain 0.
  expect(offsets).toEqual([12, -12, 0])
})

// "constructor" is a name that every plain object inherits. Looking up message types in such an
// object without an own-property check would find a function instead of reporting an unknown type.
test.each([
  [{ type: 'message_edit' }, 'Edit message requires targetMessageId'],
  [{ type: 'message_delete' }, 'Delete message requires targetMessageId'],
  [{ type: 'invite' }, 'Invite message requires technicalData.avatarDid'],
  [{ type: 'access_change' }, 'Смена допуска требует technicalData.inviteMode: open или closed'],
  [
    { type: 'constructor' },
    '[ProtocolV3Adapter] Unknown message type: constructor. Cannot convert to envelope.',
  ],
])('throws for the incomplete or unknown message %j', (message, errorMessage) => {
  expect(() => messageToEnvelope(message, ANNA)).toThrow(errorMessage)
})

test("derives a message's encryption level from its envelope", () => {
  const k = [{ d: 'blind', k: 'wrapped' }]
  const levelOf = (metadata: object, envelope: Partial<TransportEnvelope>) =>
    envelopeToMessage({ T: 'M', S: ANNA, ...metadata }, null, sealed(envelope))?.encryptionLevel

  // Wrapped keys in `k` raise the level to "enhanced", whether they are in the metadata or in the
  // envelope. A readable payload in `e` takes precedence over them, so the last case is "none"
  // although `k` is present.
  expect(levelOf({}, {})).toBe('basic')
  expect(levelOf({ k }, {})).toBe('enhanced')
  expect(levelOf({}, { k })).toBe('enhanced')
  expect(levelOf({}, { e: encodePayload({ T: 'M' }) })).toBe('none')
  expect(levelOf({ k }, { e: encodePayload({ T: 'M' }) })).toBe('none')
})

test('creates a message marked undecrypted when the content cannot be decrypted', () => {
  const message = envelopeToMessage({ T: 'M', S: ANNA, t: 'm0' }, null, sealed({ p: 'sealed' }))
  expect(message).toMatchObject({ type: 'text', content: '', undecrypted: true, replyToId: 'm0' })
  // Without content there is no avatar name, so the line falls back to an ellipsis and the last
  // eight characters of the sender's DID.
  expect(envelopeToMessage({ T: 'J', S: ANNA }, null, sealed())?.content).toBe(
    '…annaanna joined the chat',
  )
})

test('converts call offer, exit, end and reject events to call data', () => {
  const callOf = (event: object, content: Record<string, unknown>) =>
    envelopeToMessage({ T: '', S: ANNA, cid: 'c', ...event }, content, sealed())?.call
  // The values that a call gets when its event says nothing else. `startedAt` is the envelope's
  // 5,000,000 µs in milliseconds, and `initiator` stays empty except for an offer, because the
  // sender of another event need not be the caller.
  const empty = { cid: 'c', chatId: 'kiv:x:1', initiator: '', startedAt: 5_000, media: 'audio' }

  expect(callOf({ T: 'CO' }, { md: 'video' })).toEqual({
    ...empty,
    initiator: ANNA,
    media: 'video',
    participants: [],
  })
  // A spot is one device of a participant: the DID, "#" and the device from `D`. The person who
  // leaves is still listed as a participant.
  expect(callOf({ T: 'CX' }, { D: 'phone' })).toEqual({
    ...empty,
    participants: [ANNA],
    spots: [`${ANNA}#phone`],
    leftSpots: [`${ANNA}#phone`],
    leftDeliberately: [ANNA],
  })
  expect(callOf({ T: 'CE' }, { st: 2_000, dur: 3, ps: [ANNA] })).toEqual({
    ...empty,
    startedAt: 2_000,
    durationSec: 3,
    participants: [ANNA],
    endedTs: 5_000,
  })
  expect(callOf({ T: 'CR' }, {})).toEqual({ ...empty, participants: [], rejectedBy: [ANNA] })
  expect(callOf({ T: 'CO' }, { pd: [ANNA] })).toMatchObject({ initiator: ANNA, isRedial: true })
})

// `dur` is the call's length, and `loggedAt` and `place` count seconds from its start. An end
// logged 4 s after a 45 s call gets no order key. One logged at 88 s for a 20 s call is placed at
// 21, a second after the call ended. With a length of 0, an end at 60 s gets no key, but one at
// 3,600 s is placed at 90. An offset of an hour moves the key back by 3,600 s.
test.each<[string, dur: number, loggedAt: number, offset: number, place: number | undefined]>([
  ['at once', 20, 20.4, 0, undefined],
  ['at once, by a slow device', 45, 49, 0, undefined],
  ['late', 20, 88, 0, 21],
  ['late, by a clock that is an hour ahead', 20, 88, 3600, 21 - 3600],
  ['after two people could not reach each other', 0, 60, 0, undefined],
  ['late, after nobody answered', 0, 3600, 0, 90],
])('places the end of a call where the call ended: logged %s', (_, dur, at, offset, place) => {
  const start = 10_000
  // The units differ: `o` and `ts` are in microseconds, `st` is in milliseconds and `dur` in
  // seconds.
  const event = { T: 'CE', S: ANNA, cid: 'c', o: offset * 1e6 }
  const transport = sealed({ ts: (start + at) * 1e6 })
  const { orderKey } = envelopeToMessage(event, { st: start * 1000, dur }, transport)!
  // `&&` lets an undefined key through, so that it can be compared with an undefined place.
  expect(orderKey && orderKey / 1e6 - start).toBe(place)
})

test('warns about unknown event types but not about ephemeral ones', () => {
  // The empty implementation keeps the expected warning out of the test output while the spy still
  // records it.
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  for (const T of ['TY', 'CSA', 'BRQ'])
    expect(envelopeToMessage({ T, S: ANNA }, null, sealed())).toBeNull()
  expect(warn).not.toHaveBeenCalled()
  expect(envelopeToMessage({ T: 'constructor', S: ANNA }, null, sealed())).toBeNull()
  expect(warn).toHaveBeenCalledWith(
    '[ProtocolV3Adapter] Unknown envelope type, skipping:',
    'constructor',
  )
})

test('treats fields of the wrong type as missing', () => {
  const codes = 'M E D J L K CK I R G CM AC CO CN CX CE CR'.split(' ')
  const members =
    'm mf n q t fr fw sm ps st dur md D cid pk opk npk cpk cps p ppk cn ct em im td img imf lg mu o nv ke rs ca tb'
  // Each value goes into all members at once, in the metadata and in the content. `{ toString:
  // null }` throws when it is converted to a string, so it exposes code that formats a field
  // before checking its type.
  for (const hostile of [null, 7, Infinity, [null], { toString: null }, { pk: {} }, true]) {
    const wrong = Object.fromEntries(members.split(' ').map((name) => [name, hostile]))
    for (const T of codes) {
      // `T` and `S` come after the spread, so the event keeps a known code and a sender and
      // reaches the converter for that code.
      const event: ProtocolEvent = { ...wrong, T, S: ANNA }
      const message = envelopeToMessage(event, wrong, sealed({ ts: 1e300 }))!
      expect(typeof message.content).toBe('string')
      // 1e300 is far beyond what a `Date` can hold. Without a limit the date would be invalid and
      // its time NaN.
      expect(message.createdAt.getTime()).not.toBeNaN()
      expect(message.replyToId).toBeUndefined()
    }
  }
})

test('maps message types to event codes and back', () => {
  const codeOf = ProtocolV3Adapter.messageTypeToEnvelopeType
  const typeOf = ProtocolV3Adapter.envelopeTypeToMessageType
  // Types without a code of their own fall back to "M". "join" shares "J" with
  // "avatar_introduction", so "J" can lead back to only one of them.
  expect(['call', 'voice', 'join', 'toString'].map(codeOf)).toEqual(['M', 'M', 'J', 'M'])
  expect(['J', 'FA', 'AC', 'constructor'].map(typeOf)).toEqual([
    'avatar_introduction',
    'text',
    'access_change',
    'text',
  ])
})

test('converts only ephemeral events to notices', () => {
  const event = { T: 'TY', S: ANNA, act: 'typing' }
  expect(ProtocolV3Adapter.envelopeToEphemeral(event, sealed())).toEqual({
    type: 'TY',
    chatId: 'kiv:x:1',
    senderId: ANNA,
    timestamp: 5_000_000,
    transportId: 'id1',
    envelope: event,
  })
  expect(ProtocolV3Adapter.envelopeToEphemeral({ T: 'M', S: ANNA }, sealed())).toBeNull()
})
