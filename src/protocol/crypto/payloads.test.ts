/*
 * Tests envelope packing, key extraction and the two-part payloads, with the real Web Crypto
 * provider and two fixed keys. The two-part tests seal metadata and content under separate keys,
 * then open them with parts missing, swapped or malformed to check the hash that ties content to
 * metadata.
 */
import { describe, expect, it } from 'vitest'
import { WebCryptoProvider } from '@/keys/crypto/web-crypto-provider'
import { base64ToUint8Array, sha256Hex, uint8ArrayToBase64 } from '../encoding'
import {
  createAES256JWK,
  decryptDualKeyPayload,
  decryptEnvelopePayload,
  encryptDualKeyPayload,
  encryptEnvelopePayload,
  extractKeyFromJWK,
  packEnvelopePayload,
  unpackEnvelopePayload,
} from './payloads'

const provider = new WebCryptoProvider()
/**
 * Bytes of 251 encode to groups of "+/v7", so the key contains both characters that base64url
 * replaces, and the 32-byte length adds padding. The conversion tests would prove little without
 * them.
 */
const metadataKey = uint8ArrayToBase64(new Uint8Array(32).fill(251))
const contentKey = uint8ArrayToBase64(new Uint8Array(32).fill(7))

it('packs the IV and ciphertext into one string, and rejects a payload that is too short', async () => {
  const payload = await encryptEnvelopePayload(provider, 'Чай', metadataKey)
  const { iv, ciphertext } = unpackEnvelopePayload(payload)
  // Three Cyrillic letters take 6 bytes in UTF-8, and the tag adds 16.
  expect([iv.length, ciphertext.length]).toEqual([12, 6 + 16])
  // Joining the two base64 strings equals packing the bytes, because a 12-byte IV encodes to 16
  // characters without padding.
  expect(packEnvelopePayload(iv, ciphertext)).toBe(payload)
  expect(await decryptEnvelopePayload(provider, payload, metadataKey)).toBe('Чай')

  // 11 bytes still encode to 16 characters, which is enough for the text length check in
  // `decryptEnvelopePayload`. That function therefore gets the string cut to 12 characters.
  const short = uint8ArrayToBase64(new Uint8Array(11))
  const error = 'Invalid envelope payload: too short'
  expect(() => unpackEnvelopePayload(short)).toThrow(error)
  await expect(decryptEnvelopePayload(provider, short.slice(0, 12), metadataKey)).rejects.toThrow(
    error,
  )
})

it('extractKeyFromJWK accepts every stored key format', () => {
  const jwk = createAES256JWK(base64ToUint8Array(metadataKey))
  expect(jwk.k).not.toMatch(/[+/=]/)
  for (const source of [jwk, { id: '1', key: jwk }, JSON.stringify(jwk), metadataKey])
    expect(extractKeyFromJWK(source)).toBe(metadataKey)
  // Text that starts like JSON but does not parse is returned as it is, not rejected.
  expect(extractKeyFromJWK('{broken')).toBe('{broken')
  for (const keyless of [{}, { k: 5 }, '{"key":{}}'])
    expect(() => extractKeyFromJWK(keyless)).toThrow('Invalid JWK: missing k field')
})

describe('dual-key payloads', () => {
  const metadata = { T: 'M', S: 'did:kiv:avatar-anna' }
  const seal = (content?: Record<string, unknown>) =>
    encryptDualKeyPayload(provider, metadata, content, metadataKey, contentKey)
  // Pass `null` to open without a content key; `undefined` would select the default key.
  const open = (e: string, p?: string, key: string | null = contentKey) =>
    decryptDualKeyPayload(provider, e, p, metadataKey, key)

  it('decrypts both parts, or only the metadata if the content key is missing', async () => {
    const content = { m: 'Привет 🦊', sl: 'salt' }
    const { e, p } = await seal(content)
    // The content already has a salt, so sealing adds none and the hash can be computed in
    // advance.
    const ph = sha256Hex(JSON.stringify(content))
    const opened = { metadata: { ...metadata, ph }, contentBlind: false }
    expect(await open(e, p)).toEqual({ ...opened, content })
    expect(await open(e, p, null)).toEqual({ ...opened, contentBlind: true })
    expect(await open(e)).toEqual(opened)
    // The hash goes into a copy, and the caller's metadata stays unchanged.
    expect(metadata).not.toHaveProperty('ph')
  })

  it('salts the content, and omits the content part if there is none', async () => {
    const content: Record<string, unknown> = { m: 'да' }
    await seal(content)
    // The salt is written into the caller's own content object, which is how the test can read it.
    expect(base64ToUint8Array(String(content.sl))).toHaveLength(16)
    const { e, p } = await seal()
    expect(p).toBeUndefined()
    expect(await open(e)).toEqual({ metadata, contentBlind: false })
  })

  it('rejects content swapped in from another event', async () => {
    // Both events use the same keys, so the swapped part decrypts without error and only the hash
    // reveals the exchange.
    const [first, second] = [await seal({ m: 'да' }), await seal({ m: 'нет' })]
    await expect(open(first.e, second.p)).rejects.toThrow(
      'Content hash mismatch: content was tampered with',
    )
  })

  it('handles null metadata and rejects a non-string content hash', async () => {
    const sealed = (text: string, key: string) => encryptEnvelopePayload(provider, text, key)
    const p = await sealed('{"m":"да"}', contentKey)
    // Metadata that is not an object carries no hash, so the content opens without the comparison.
    // A hash that is present but not a string counts as a mismatch.
    expect(await open(await sealed('null', metadataKey), p)).toMatchObject({ metadata: null })
    await expect(open(await sealed('{"ph":5}', metadataKey), p)).rejects.toThrow('Content hash')
  })
})
