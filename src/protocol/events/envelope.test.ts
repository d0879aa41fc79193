/*
 * Checks the path of an event from raw input to signed payload: reading values of unknown shape,
 * splitting an event into metadata and content, binding it to a chat and an envelope, and packing
 * it with a signature. The metadata carries a hash of the content, so the last tests alter one
 * side at a time and expect a mismatch. The tests share one envelope and one sender, and spread
 * them into variants instead of changing them.
 */
import { describe, expect, it } from 'vitest'
import {
  bindEnvelope,
  canonicalContentFields,
  chatBindingHolds,
  contentHashMatches,
  createTransportEnvelope,
  decodePayload,
  dropsSyncFrame,
  encodePayload,
  isEncodedPayload,
  isFullyBound,
  mergeEnvelope,
  packSignedPayload,
  readEvent,
  readTransport,
  splitEnvelope,
  transportBindingHolds,
  readWrappedKeys,
} from './envelope'
import type { EventContent } from './envelope'
import type { ProtocolEvent, TransportEnvelope } from '../types'

/**
 * Named like the event field, so that events can be written with the shorthand `{ T: 'M', S }`.
 */
const S = 'did:kiv:avatar-anna'
/**
 * The binding tests repeat the id `e1` and the time 17 as literals, so these values must change
 * together.
 */
const envelope: TransportEnvelope = { v: 3, id: 'e1', c: 'dev:tea:x', ts: 17, e: 'e30=' }
const key = { d: '00ff00ff', k: 'wrapped' }

describe('parsing untrusted input', () => {
  it.each([
    null,
    'text',
    [],
    {},
    { ...envelope, v: '3' },
    { ...envelope, c: '' },
    { ...envelope, e: { length: 3 } },
  ])('readTransport returns null for %j', (value) => expect(readTransport(value)).toBeNull())

  it('readTransport keeps unknown fields and drops those of the wrong type', () => {
    const later = { ...envelope, soon: [1] }
    // `toBe` demands the same object, not a copy, when there is nothing to drop.
    expect(readTransport(later)).toBe(later)
    expect(readTransport({ ...later, k: 'no list', cl: 7, pow: null, p: {} })).toEqual(later)
    // A missing id or time is filled with a default, whereas a bad version, chat or payload above
    // makes the whole envelope null.
    expect(readTransport({ v: 3, c: 'c', e: 'e' })).toEqual({ v: 3, c: 'c', e: 'e', id: '', ts: 0 })
  })

  it('readEvent requires a type and a sender', () => {
    // JSON.parse creates an own field called `__proto__`, while an object literal would set the
    // prototype. The type `constructor` is also the name of a member that plain objects inherit,
    // so a lookup by type could find it by accident.
    const event = JSON.parse('{"T":"constructor","S":"","__proto__":{"T":"M"}}') as unknown
    expect(readEvent(event)).toBe(event)
    for (const value of [null, 5, [], { T: 'M' }, { S }, { T: '', S }, { T: ['M'], S }])
      expect(readEvent(value)).toBeNull()
  })

  it('looks for wrapped keys in the metadata first, then on the envelope', () => {
    const old = { d: '1', k: 'old' }
    // Malformed entries are left out one by one. One valid key remains, so the envelope's list is
    // not consulted; an empty list, as in the next case, does fall back to it.
    expect(readWrappedKeys({ k: [key, null, { d: 1 }] }, { k: [old] })).toEqual([key])
    expect(readWrappedKeys({ k: [] }, { k: [old] })).toEqual([old])
    expect(readWrappedKeys({ k: { 0: key } }, { k: 'no list' })).toEqual([])
    expect(readWrappedKeys(null)).toEqual([])
  })
})

describe('splitting and merging metadata and content', () => {
  // Each row holds the type, the event's other fields, the expected metadata and the expected
  // content. The side depends on the type as well as the field: `D` moves into the content of a
  // `CJ` event but stays in the metadata of an `M` event, and a `J` event with content has `n` on
  // both sides.
  const cases: [string, Record<string, unknown>, Record<string, unknown>, EventContent | null][] = [
    ['M', { t: 'a', q: 'said', m: '' }, { t: 'a' }, { m: '', q: 'said' }],
    ['M', { q: 'said', sl: 'x', mf: 'md' }, {}, null],
    ['J', { pk: 'k', n: 'Anna', lg: 'ru' }, { pk: 'k', n: 'Anna' }, { lg: 'ru', n: 'Anna' }],
    ['J', { pk: 'k' }, { pk: 'k' }, null],
    ['RR', { rids: [] }, {}, null],
    ['CJ', { cid: 'c', D: 'phone', st: 5 }, { cid: 'c' }, { st: 5, D: 'phone' }],
    ['M', { D: 'phone', m: 'hi' }, { D: 'phone' }, { m: 'hi' }],
    ['PR', { pa: 'q', cl: 'web' }, {}, { pa: 'q', cl: 'web' }],
  ]
  it.each(cases)('splits a %s event with %j', (T, members, metadata, content) => {
    const parts = splitEnvelope({ T, S, ...members })
    expect(parts).toEqual({ metadata: { T, S, ...metadata }, content })
    // Only rows with content can be restored. The second row, for example, loses `q`, `sl` and
    // `mf` in the split, so merging could not bring them back.
    if (content) expect(mergeEnvelope(parts.metadata, content)).toEqual({ T, S, ...members })
  })

  it('does not split event types that carry no content', () => {
    const event = { T: 'D', S, t: 'a', m: 'kept' }
    expect(splitEnvelope(event)).toEqual({ metadata: event, content: null })
  })

  it('merging ignores epoch keys and fields that content must not override', () => {
    // Only `m` may come through. If content could replace `T` or `S`, it would change the type or
    // sender that the metadata states.
    const content = { ke: 'secret', n: 'Eve', T: 'G', S: 'did:eve', env: {}, m: 'text' }
    expect(mergeEnvelope({ T: 'CK', S }, content)).toEqual({ T: 'CK', S, m: 'text' })
  })

  it('keeps a received __proto__ field, so that the signature check covers it', () => {
    const event = readEvent(JSON.parse(`{"T":"M","S":"${S}","__proto__":{"m":"planted"}}`))!
    // `hasOwn` is needed because every plain object inherits a `__proto__` accessor. Copying the
    // field by simple assignment would set the prototype and lose the field.
    expect(Object.hasOwn(mergeEnvelope(event, { m: 'x' }), '__proto__')).toBe(true)
    expect(Object.hasOwn(splitEnvelope(event).metadata, '__proto__')).toBe(true)
  })

  it('canonicalContentFields serializes the five signed fields in a fixed order', () => {
    // The nested keys are deliberately unsorted: `z` stays before `a` inside `f`, while the outer
    // fields come out in a fixed order. The empty list `a` and the unsigned `q` are left out.
    const f = { z: 1, a: 2 }
    expect(canonicalContentFields({ sl: 's', m: 'text', f, a: [], q: 'said' })).toBe(
      '{"f":{"z":1,"a":2},"m":"text","sl":"s"}',
    )
    expect(canonicalContentFields({ m: '', em: '👍', a: [1] })).toBe('{"a":[1],"em":"👍","m":""}')
  })
})

describe('binding events to envelopes', () => {
  const binding = { chatId: envelope.c, id: envelope.id, ts: envelope.ts }

  it('binds every event except a genesis', () => {
    expect(bindEnvelope({ T: 'G', S }, binding)).toEqual({ T: 'G', S })
    // The event already names another chat, which binding must overwrite.
    const bound = bindEnvelope({ T: 'L', S, cb: 'elsewhere' }, binding)
    expect(bound).toEqual({ T: 'L', S, cb: envelope.c, tb: 17, ib: 'e1' })
    // A chat binding alone is not enough to be fully bound.
    expect([isFullyBound(bound), isFullyBound({ T: 'L', S, cb: 'x' })]).toEqual([true, false])
  })

  // The two checks are independent: a wrong `cb` fails only the first, a wrong `tb` or `ib` only
  // the second. Absent fields pass, except that a `CM` event with `em` needs an explicit `cb`. The
  // time must match in type too, so the string `'17'` fails against 17.
  it.each<[Partial<ProtocolEvent>, boolean, boolean]>([
    [{}, true, true],
    [{ T: 'CM', cn: 'Tea' }, true, true],
    [{ T: 'CM', em: 'none' }, false, true],
    [{ T: 'CM', em: 'none', cb: envelope.c }, true, true],
    [{ cb: 'elsewhere' }, false, true],
    [{ tb: '17' }, true, false],
    [{ tb: 18 }, true, false],
    [{ ib: 'e2' }, true, false],
  ])(
    'for %j, the chat binding holds: %s, the envelope binding holds: %s',
    (members, chat, transport) => {
      const event: ProtocolEvent = { T: 'M', S, ...members }
      expect(chatBindingHolds(event, envelope.c)).toBe(chat)
      expect(transportBindingHolds(event, envelope)).toBe(transport)
    },
  )
})

it('drops sync responses meant for another session', () => {
  // Without `as const` the type of `sy` would widen to string, which the envelope type may not
  // accept.
  const answer = { ...envelope, sy: 'r' as const }
  expect(dropsSyncFrame({ ...envelope, cl: 'a' }, 'me', false, true)).toBe(false)
  expect(dropsSyncFrame({ ...answer, rt: 'me' }, 'me', false, true)).toBe(false)
  // With `rt` present, the session id it names decides. The three cases after this one have no
  // `rt`, and there the two flags change the result.
  expect(dropsSyncFrame({ ...answer, rt: 'you' }, 'me', true)).toBe(true)
  expect(dropsSyncFrame(answer, 'me', true)).toBe(false)
  expect(dropsSyncFrame(answer, 'me', true, true)).toBe(true)
  expect(dropsSyncFrame(answer, 'me', false)).toBe(true)
})

it('sets both frame class fields on sync frames, and only cl on file chunks', () => {
  expect(createTransportEnvelope('i', 'c', 'e', { cl: 'r', rt: 'you' })).toMatchObject({
    cl: 'r',
    sy: 'r',
    rt: 'you',
  })
  // `toMatchObject` ignores extra fields, so the absence of `sy` needs its own check.
  expect(createTransportEnvelope('i', 'c', 'e', { cl: 'b' })).not.toHaveProperty('sy')
})

describe('unencrypted payloads', () => {
  it('distinguishes unencrypted payloads from encrypted ones', () => {
    // The last value has characters outside Latin-1, on which a bare `btoa` throws.
    for (const value of [{}, [], { m: 'Привет 👋' }]) {
      expect(isEncodedPayload(encodePayload(value))).toBe(true)
      expect(decodePayload(encodePayload(value))).toEqual(value)
    }
    // An encoded 5 or null is valid JSON but neither an object nor an array, and the last entry is
    // valid base64 around broken JSON. All must count as encrypted.
    const sealed = ['', encodePayload(5), encodePayload(null), 'eyJ', 'not base64', btoa('{broken')]
    expect(sealed.filter(isEncodedPayload)).toEqual([])
  })

  it('the signature covers the content hash and the envelope binding', async () => {
    const event = { T: 'M', S, m: 'Привет 👋', mf: 'md' }
    const binding = { chatId: 'c', id: 'i', ts: 5 }
    const signed: ProtocolEvent[] = []
    const packed = await packSignedPayload(event, binding, async (metadata) => {
      // Records a copy, so that a signature added to the same object afterwards cannot alter what
      // was seen at signing time.
      signed.push({ ...metadata })
      return 'signature'
    })
    const metadata = readEvent(decodePayload(packed.encryptedPayload))!
    const content = decodePayload(packed.contentPayload!)
    // The text and its format are absent here: the signature covers them only through the hash
    // `ph`.
    expect(signed).toEqual([{ T: 'M', S, ph: metadata.ph, cb: 'c', tb: 5, ib: 'i' }])
    expect(metadata).toEqual({ ...signed[0], sig: 'signature' })
    expect(event).not.toHaveProperty('sig')

    expect(contentHashMatches(metadata, content, packed.contentPayload)).toBe(true)
    expect(contentHashMatches(metadata, content)).toBe(true)
    expect(contentHashMatches(metadata, { ...(content as object), m: 'Other' })).toBe(false)
    // The parsed content still matches, but the raw payload does not. Both must agree with the
    // hash if both are given.
    expect(contentHashMatches(metadata, content, encodePayload({ m: 'Other' }))).toBe(false)
    expect(contentHashMatches(metadata, null, encodePayload(null))).toBe(false)
    expect(contentHashMatches(metadata, content, 'no base64!')).toBe(false)
    // Content without a hash in the metadata is refused, while having neither is consistent.
    expect(contentHashMatches({ T: 'J', S }, { lg: 'ru' })).toBe(false)
    expect(contentHashMatches({ T: 'J', S }, null)).toBe(true)
  })

  it('omits the content part and hash for an event without content', async () => {
    const event = { T: 'RP', S, lrt: 5 }
    const packed = await packSignedPayload(event, { chatId: 'c', id: 'i', ts: 5 }, async () => 's')
    expect(packed).not.toHaveProperty('contentPayload')
    expect(decodePayload(packed.encryptedPayload)).not.toHaveProperty('ph')
    // Packing must leave the caller's event as it was, without binding fields or a signature.
    expect(event).toEqual({ T: 'RP', S, lrt: 5 })
  })
})
