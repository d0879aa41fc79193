/*
 * Exercises the two kinds of signature, one over a whole event and one over its content fields.
 * Each test signs a sample, then alters the sample, the signature or the key and checks the
 * verdict. The identity and the unrelated key pair are created once and shared, so tests copy
 * events instead of changing them.
 */
import { beforeAll, describe, expect, it, vi } from 'vitest'
import { newIdentity, newBase64KeyPair } from '@test/support/identity'
import type { Base64KeyPair, TestIdentity } from '@test/support/identity'
import { envelopeSigner, signContent, verifyContentSig } from './signatures'
import type { ProtocolEvent } from '../types'

let anna: TestIdentity
let stranger: Base64KeyPair

beforeAll(async () => {
  anna = await newIdentity()
  stranger = await newBase64KeyPair()
  // Verification logs a warning whenever it catches an error, which the malformed inputs below
  // provoke on purpose.
  vi.spyOn(console, 'warn').mockImplementation(() => {})
})

describe('event signatures', () => {
  // `members` is spread last, so a test can replace a default such as S or plant an old `sig`.
  const sign = (members: Record<string, unknown> = {}) =>
    envelopeSigner.sign({ T: 'M', S: anna.did, ph: 'hash', tb: 5, ...members }, anna.hot.privateKey)
  const check = (event: ProtocolEvent, key = anna.hot.publicKey) =>
    envelopeSigner.verify(event, key)

  it('verifies regardless of field order and of any previous signature', async () => {
    const event = await sign({ sig: 'older' })
    const turned = Object.fromEntries(Object.entries(event).toReversed()) as ProtocolEvent
    expect(await check(turned)).toEqual({ valid: true, signerDid: anna.did })
    // A field set to undefined counts as absent from the signed form, whereas null in the next
    // test counts as an added field.
    expect(await check({ ...event, soon: undefined })).toMatchObject({ valid: true })
  })

  it('fails if a field is changed or added', async () => {
    const event = await sign()
    // JSON.parse makes `__proto__` an ordinary own property, while an object literal would set the
    // prototype. The signed form has to include it, or the field could be slipped in unnoticed.
    const planted = JSON.parse(JSON.stringify(event).replace('{', '{"__proto__":{"k":1},'))
    for (const changed of [{ ...event, tb: 6 }, { ...event, soon: null }, planted])
      expect(await check(changed)).toEqual({
        valid: false,
        signerDid: anna.did,
        error: 'Signature verification failed',
      })
    expect(await check(event, stranger.publicKey)).toMatchObject({ valid: false })
  })

  it('returns an error instead of throwing for a missing or malformed signature, sender or key', async () => {
    const event = await sign()
    expect(await check({ ...event, sig: '' })).toMatchObject({ error: 'Envelope has no signature' })
    expect(await check({ ...event, sig: [] })).toMatchObject({ error: 'Envelope has no signature' })
    expect(await check({ ...event, S: '' })).toMatchObject({ error: 'Envelope has no sender DID' })
    // '%' is a non-empty string, so it passes the presence check and reaches the actual
    // verification.
    expect(await check({ ...event, sig: '%' })).toMatchObject({ valid: false })
    // A key that cannot be used ends in the catch branch, whose result carries no signerDid,
    // unlike a plain mismatch.
    for (const key of ['', 'no key', anna.hot.privateKey])
      expect(await check(event, key)).toEqual({ valid: false, error: expect.any(String) })
    await expect(sign({ S: '' })).rejects.toThrow('must have sender DID')
  })
})

describe('content signatures', () => {
  it('covers text, files, attachments, emoji and salt', async () => {
    const content = { m: 'Привет 👋', f: { id: 1, name: 'a' }, a: [], sl: 'salt', q: 'said' }
    const csg = await signContent(content, anna.hot.privateKey, anna.hot.publicKey)
    expect(csg).toMatchObject({
      ch: expect.stringMatching(/^[0-9a-f]{64}$/),
      pub: anna.hot.publicKey,
    })

    expect(await verifyContentSig(content, csg)).toBe(true)
    // An empty attachment list signs the same as a missing one, and `q` is not covered by the
    // signature.
    expect(await verifyContentSig({ ...content, a: undefined, q: 'other' }, csg)).toBe(true)
    // Inside `f` the order of keys matters, so swapping `id` and `name` is enough to fail.
    for (const change of [{ m: 'Пока' }, { f: { name: 'a', id: 1 } }, { a: [1] }, { sl: '' }])
      expect(await verifyContentSig({ ...content, ...change }, csg)).toBe(false)
    // With the stranger's `pub` the content hash still matches, so only the signature check can
    // refuse it.
    const wrong = [null, 'text', {}, { ...csg, pub: stranger.publicKey }, { ...csg, sig: '%' }]
    for (const signature of wrong) expect(await verifyContentSig(content, signature)).toBe(false)
  })
})
