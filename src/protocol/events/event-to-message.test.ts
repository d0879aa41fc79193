/*
 * Runs eventToMessage on damaged, oversized and deeply nested events and checks what survives in
 * the message. Each case goes through one helper that supplies a fixed envelope, so only the
 * metadata and content vary. Expected values are mostly key lists or serialized lengths, which
 * show that unknown fields and huge strings are gone.
 */
import { expect, it } from 'vitest'
import type { EventContent } from './envelope'
import { eventToMessage } from './event-to-message'

/**
 * Objects nested 3,000 deep, far beyond the 12 levels that a pack invite may have.
 */
const nested: unknown = JSON.parse('{"a":'.repeat(3000) + '1' + '}'.repeat(3000))
/**
 * The envelope id is "1", which the call test expects as the fallback call id. The assertion at
 * the end holds because each type used here has a reader.
 */
const read = (content: EventContent | null, event = {}) =>
  eventToMessage({ T: 'M', S: 'did:a', ...event }, content, { id: '1', c: 'c', ts: 1, e: 'e' })!

it('keeps only the known fields of a sticker, a forward and key proofs', () => {
  const cs = { ch: 'hash', sig: 'signature', pub: 'key' }
  const pi = { chatId: 'pack', manifest: { stickers: [{ id: 's', chunks: [{ h: 'hash' }] }] } }
  const sm = { pk: 'pack', sk: 's', format: 'webp', pi }
  const sticker = (more: object) => read({ sm: { ...sm, ...more } }).stickerMeta
  const signature = (value: unknown) =>
    read({ fw: { cs: value } }).forwardedFrom!.originalContentSig
  const keys = (value: unknown) => Object.keys(value ?? {})

  expect(sticker({})).toEqual(sm)
  expect(keys(sticker({ format: nested, pi: nested, nested }))).toEqual(['pk', 'sk'])
  expect(signature(cs)).toEqual(cs)
  expect(keys(signature({ ...cs, nested }))).toEqual(keys(cs))
  expect(typeof signature(nested)).toBe('undefined')
  const { technicalData } = read(null, { T: 'J', kp: [{ pk: 'key', cps: 'proof', nested }] })
  expect(JSON.stringify(technicalData!.keyProofs)).toBe('[{"pk":"key","cps":"proof"}]')
})

it('keeps each file id once, and at most 2,000 of them', () => {
  const ids = Array.from({ length: 2001 }, (_, at) => `f${at}`)
  // The extra "f0" checks that duplicates go before the cut: the first 2,000 distinct ids remain,
  // f0 to f1999.
  expect(read({ m: '' }, { fr: ['f0', ...ids] }).fileRefs).toEqual(ids.slice(0, 2000))
})

it('drops file ids that are too long for a database key', () => {
  expect(read({ m: 'Photos' }, { fr: ['f1', 'W'.repeat(1000)] }).fileRefs).toEqual(['f1'])
})

it('cuts overlong names of members and chats', () => {
  const long = 'W'.repeat(1_000_000)
  for (const event of [
    { T: 'J', n: long },
    { T: 'I', n: long },
    { T: 'G', cn: long },
    { T: 'CM', cn: long },
  ])
    expect(JSON.stringify(read(null, event)).length).toBeLessThan(1000)
  expect(JSON.stringify(read({ fw: { sn: long, cn: long } })).length).toBeLessThan(1000)
})

it('takes an invisible name for none, so that screens show who it is', () => {
  expect(read(null, { T: 'J', n: '\u200B \u2060' }).technicalData?.avatarName).toBeUndefined()
})

it('takes no impossible length of a call, and gives one without an id its own', () => {
  const callOf = (event: object) => read(null, { T: 'CE', ...event }).call
  // 1e300 is a finite number, so a mere check for finiteness would let it through.
  const lengths = [90, 0, -5, 1e300].map((dur) => callOf({ dur })?.durationSec)
  expect(lengths).toEqual([90, 0, 0, 0])
  expect(['call', '', 5].map((cid) => callOf({ cid })?.cid)).toEqual(['call', '1', '1'])
})
