/*
 * Runs the key, signing and encryption helpers against the real Web Crypto implementation, mostly
 * as round trips. Each success is paired with a near miss, such as a changed key order, a password
 * in another case or another person's public key, so a helper that accepts everything would fail
 * too. The last test covers the string-based provider and adds fixed digests, which catch mistakes
 * that a round trip hides.
 */
import { expect, it, vi } from 'vitest'
import {
  decryptWithECDH,
  decryptWithPassword,
  encryptWithECDH,
  encryptWithPassword,
  generateAvatarKeysV2,
  generateColdKeyPair,
  generateDID,
  generateECDHKeyPair,
  generateHotKeyPair,
  signData,
  verifySignature,
} from './did-crypto'
import { WebCryptoProvider } from './web-crypto-provider'

/**
 * Cyrillic letters and an emoji take two to four UTF-8 bytes each, so code that confuses
 * characters with bytes breaks the round trips.
 */
const text = 'Привет, Борис 👋'

it('generates avatar keys whose DID is derived from the exact cold public key string', async () => {
  // The empty label must fall back to "Main".
  const { did, coldKey, hotKey } = await generateAvatarKeysV2('avatar-1', '')
  expect(coldKey).toMatchObject({ label: 'Main', source: 'local' })
  expect(hotKey).toMatchObject({ avatarId: 'avatar-1', createdAt: hotKey.validFrom })
  expect(did).toBe(await generateDID(coldKey.publicKey))
  // A P-256 SPKI key has 91 bytes, so its base64 ends in "==". Dropping that padding leaves the
  // key bytes the same but must change the DID.
  expect(did).not.toBe(await generateDID(coldKey.publicKey.replace(/=+$/, '')))
  expect(await generateColdKeyPair('elsewhere', 'external')).not.toHaveProperty('privateKey')
})

it('signs strings unchanged and other values as non-canonical JSON', async () => {
  const { privateKey, publicKey } = await generateHotKeyPair('avatar-1')
  const ofText = await signData(text, privateKey)
  const ofValue = await signData({ b: 1, a: 2 }, privateKey)
  expect(await verifySignature(text, ofText, publicKey)).toBe(true)
  expect(await verifySignature({ b: 1, a: 2 }, ofValue, publicKey)).toBe(true)
  // A string is signed as it stands, so the JSON text of the object verifies against the object's
  // signature.
  expect(await verifySignature('{"b":1,"a":2}', ofValue, publicKey)).toBe(true)
  expect(await verifySignature({ a: 2, b: 1 }, ofValue, publicKey)).toBe(false)

  // Silences the errors that verifySignature logs for the two malformed inputs below.
  vi.spyOn(console, 'error').mockImplementation(() => {})
  expect(await verifySignature(text, 'not base64!', publicKey)).toBe(false)
  expect(await verifySignature(text, ofText, 'no key')).toBe(false)
})

it('round-trips a string through ECDH encryption and password encryption', async () => {
  const { publicKey, privateKey } = await generateECDHKeyPair()
  const sealed = await encryptWithECDH(text, publicKey)
  const { encrypted, ephemeralPublicKey, iv } = sealed
  expect(await decryptWithECDH(encrypted, ephemeralPublicKey, iv, privateKey)).toBe(text)

  const locked = await encryptWithPassword(text, 'tulip')
  const open = (password: string) =>
    decryptWithPassword(locked.encrypted, password, locked.salt, locked.iv)
  expect(await open('tulip')).toBe(text)
  // A wrong password derives another key, so AES-GCM rejects instead of returning garbled text.
  await expect(open('Tulip')).rejects.toThrow()
})

it('WebCryptoProvider encrypts, signs and hashes with string keys and data', async () => {
  const provider = new WebCryptoProvider()
  const [anna, boris] = [await provider.generateECDHKeyPair(), await provider.generateECDHKeyPair()]
  const shared = await provider.deriveSharedKey(anna.privateKey, boris.publicKey)
  expect(await provider.deriveSharedKey(boris.privateKey, anna.publicKey)).toBe(shared)

  const box = await provider.encryptAESGCM(text, shared)
  expect(await provider.decryptAESGCM(box, shared)).toBe(text)

  const { signature } = await provider.sign(text, anna.privateKey)
  expect(await provider.verify(text, signature, anna.publicKey)).toBe(true)
  expect(await provider.verify(text, signature, boris.publicKey)).toBe(false)
  // Unlike verifySignature, the provider lets a malformed key reject.
  await expect(provider.verify(text, signature, 'no key')).rejects.toThrow()

  // RFC 4231, test case 2. Catches swapped key and message arguments.
  expect(await provider.hmacSha256('what do ya want for nothing?', 'Jefe')).toBe(
    '5bdcc146bf60754e6a042426089575c75a003f089d2739839dec58b964ec3843',
  )
  expect(await provider.sha256('abc')).toMatch(/^ba7816bf.*15ad$/)
})
