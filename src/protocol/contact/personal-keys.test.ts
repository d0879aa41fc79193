/*
 * Tests the sealing and opening of personal keys in both directions. One test seals with the
 * project's code and decrypts by hand at fixed byte offsets. The other builds boxes by hand, with
 * and without a leading format byte, and opens them with the project's code.
 */
import {
  createCipheriv,
  createDecipheriv,
  createECDH,
  createPublicKey,
  type ECDH,
  randomBytes,
  webcrypto,
} from 'node:crypto'
import { expect, it } from 'vitest'
import type { Bytes } from '../encoding'
import { openPersonalKey, sealPersonalKey } from './personal-keys'

// Checked against Node's own ECDH and AES-GCM, so that a mistake made both ways does not pass.

const TEXT = '{"key":"чай"}'

function newKeyPair(): ECDH {
  const pair = createECDH('prime256v1')
  pair.generateKeys()
  return pair
}

function spkiOf(pair: ECDH): string {
  // The uncompressed point has 65 bytes: a marker byte, then 32 bytes each for x and y.
  const point = pair.getPublicKey()
  const x = point.subarray(1, 33).toString('base64url')
  const y = point.subarray(33).toString('base64url')
  const key = createPublicKey({ key: { kty: 'EC', crv: 'P-256', x, y }, format: 'jwk' })
  return key.export({ type: 'spki', format: 'der' }).toString('base64')
}

function sealInNode(recipient: ECDH, prefix: number[]): string {
  const sender = newKeyPair()
  const iv = randomBytes(12)
  const cipher = createCipheriv('aes-256-gcm', sender.computeSecret(recipient.getPublicKey()), iv)
  const ciphertext = Buffer.concat([cipher.update(TEXT), cipher.final(), cipher.getAuthTag()])
  // The tag comes last, where Web Crypto's AES-GCM expects it.
  const box = Buffer.concat([Buffer.from(prefix), sender.getPublicKey(), iv, ciphertext])
  return box.toString('base64')
}

/**
 * The raw shared secret serves directly as the AES key, as in `sealInNode`.
 */
const deriveWith = (own: ECDH) => (ephemeral: Bytes) =>
  webcrypto.subtle.importKey('raw', own.computeSecret(ephemeral), 'AES-GCM', false, ['decrypt'])

it('encrypts to the cold key in the documented layout', async () => {
  const recipient = newKeyPair()
  const sealed = Buffer.from(await sealPersonalKey(TEXT, spkiOf(recipient)), 'base64')
  expect(sealed[0]).toBe(1)
  // Byte 0 is the format, 1 to 65 the ephemeral public key, 66 to 77 the IV, and the last 16 the
  // tag.
  const secret = recipient.computeSecret(sealed.subarray(1, 66))
  const opening = createDecipheriv('aes-256-gcm', secret, sealed.subarray(66, 78))
  opening.setAuthTag(sealed.subarray(-16))
  const text = Buffer.concat([opening.update(sealed.subarray(78, -16)), opening.final()])
  expect(text.toString()).toBe(TEXT)
})

it('opens both formats with the matching key, and nothing else', async () => {
  const [cold, hot] = [newKeyPair(), newKeyPair()]
  const keys = { cold: deriveWith(cold), hot: deriveWith(hot) }
  expect(await openPersonalKey(sealInNode(cold, [1]), keys)).toBe(TEXT)
  // The format without a prefix belongs to the hot key.
  expect(await openPersonalKey(sealInNode(hot, []), keys)).toBe(TEXT)
  const urlSafe = sealInNode(cold, [1]).replaceAll('+', '-').replaceAll('/', '_')
  expect(await openPersonalKey(urlSafe, keys)).toBe(TEXT)

  // Prefix 1 selects the cold key, so a box sealed to the hot key must fail.
  await expect(openPersonalKey(sealInNode(hot, [1]), keys)).rejects.toThrow()
  await expect(openPersonalKey(sealInNode(cold, [2]), keys)).rejects.toThrow('Unknown personal')
  await expect(openPersonalKey('BAAA', keys)).rejects.toThrow('too short')
})
