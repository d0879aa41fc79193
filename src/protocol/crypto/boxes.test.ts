/*
 * Exercises string boxes and wrapped message keys with two fresh identities that the tests share.
 * Round trips go through the module's own functions, while a second decryption built on Node's
 * crypto checks the byte layout and the key derivation. A change made alike to sealing and opening
 * would therefore still fail here. The other cases cut, alter or misaddress a box and expect a
 * rejection.
 */
import { createDecipheriv, createECDH, createHash, createPrivateKey, hkdfSync } from 'node:crypto'
import { beforeAll, describe, expect, it } from 'vitest'
import { newIdentity, type Base64KeyPair, type TestIdentity } from '@test/support/identity'
import {
  computeBlindKid,
  openMessageContent,
  openWithPrivateKey,
  sealToPublicKey,
  unwrapMessageKey,
  wrapMessageKey,
  wrapMessageKeys,
} from './boxes'
import { base64ToUint8Array, uint8ArrayToBase64, utf8 } from '../encoding'
import { packEnvelopePayload } from './payloads'

const { subtle } = globalThis.crypto
const TEXT = 'Привет, Борис 🦊'
const ID = 'message-1'

let anna: TestIdentity
let boris: TestIdentity

beforeAll(async () => {
  ;[anna, boris] = await Promise.all([newIdentity(), newIdentity()])
})

const ecdh = { name: 'ECDH', namedCurve: 'P-256' }
/**
 * The usage list is empty because Web Crypto gives ECDH public keys no usages; only the private
 * side carries `deriveKey`.
 */
const readerKey = ({ publicKey }: Base64KeyPair) =>
  subtle.importKey('spki', base64ToUint8Array(publicKey), ecdh, false, [])
const ownKey = ({ privateKey }: Base64KeyPair) =>
  subtle.importKey('pkcs8', base64ToUint8Array(privateKey), ecdh, false, ['deriveKey'])
/**
 * Must be extractable: `wrapMessageKeys` exports the raw bytes, and the tests compare them.
 */
const newMessageKey = () =>
  subtle.generateKey({ name: 'AES-GCM', length: 256 }, true, ['encrypt', 'decrypt'])

/** Decrypts a box from its documented byte layout, independently of the code under test. */
function openedByLayout(
  box: string,
  { privateKey }: Base64KeyPair,
  derive: (shared: Buffer) => Buffer,
) {
  const bytes = Buffer.from(box, 'base64')
  const key = { key: Buffer.from(privateKey, 'base64'), format: 'der', type: 'pkcs8' } as const
  const own = createECDH('prime256v1')
  // `createECDH` wants the bare private number, not PKCS#8, so the key is exported as a JWK to get
  // at its `d` field.
  own.setPrivateKey(Buffer.from(createPrivateKey(key).export({ format: 'jwk' }).d!, 'base64url'))
  const secret = derive(own.computeSecret(bytes.subarray(0, 65)))
  const cipher = createDecipheriv('aes-256-gcm', secret, bytes.subarray(65, 77))
  // Node takes the tag apart from the ciphertext, whereas Web Crypto appends it. Bytes 0–64 are
  // the ephemeral key, 65–76 the IV, 77 onwards the ciphertext, and the last 16 the tag.
  cipher.setAuthTag(bytes.subarray(-16))
  return Buffer.concat([cipher.update(bytes.subarray(77, -16)), cipher.final()])
}

function damaged(text: string, at: number): string {
  const bytes = base64ToUint8Array(text)
  // Flips one bit, so the length stays the same and a rejection must come from decryption, not
  // from a length check.
  bytes[at]! ^= 1
  return uint8ArrayToBase64(bytes)
}

describe('sealToPublicKey', () => {
  it('can be decrypted only with the matching private key', async () => {
    const blob = await sealToPublicKey(TEXT, boris.hot.publicKey)
    expect(await openWithPrivateKey(blob, boris.hot.privateKey)).toBe(TEXT)
    // The derivation is the identity function because string boxes use the ECDH secret directly as
    // the AES key, without HKDF.
    expect(openedByLayout(blob, boris.hot, (shared) => shared).toString()).toBe(TEXT)
    await expect(openWithPrivateKey(blob, anna.hot.privateKey)).rejects.toThrow()
  })

  it('rejects a truncated or modified box', async () => {
    // An empty text gives the smallest valid box: 65 + 12 + 0 + 16 = 93 bytes. Cutting it to 92
    // trips the length check, while index 92 is the last byte of the tag, so damage there gets
    // past the length check and fails authentication.
    const empty = await sealToPublicKey('', boris.hot.publicKey)
    const cut = uint8ArrayToBase64(base64ToUint8Array(empty).subarray(0, 92))
    await expect(openWithPrivateKey(cut, boris.hot.privateKey)).rejects.toThrow(
      'ECIES blob too short',
    )
    await expect(openWithPrivateKey(damaged(empty, 92), boris.hot.privateKey)).rejects.toThrow()
  })
})

describe('a wrapped message key', () => {
  it('can be unwrapped by each recipient, with one ephemeral key shared by all', async () => {
    const key = await newMessageKey()
    const people = [anna, boris]
    const readers = await Promise.all(
      people.map(async ({ did, hot }) => ({ did, publicKey: await readerKey(hot) })),
    )
    const entries = await wrapMessageKeys(key, readers, ID)
    const raw = Buffer.from(await subtle.exportKey('raw', key))

    // 84 base64 characters are 63 bytes, which lie wholly inside the 65-byte ephemeral key. Four
    // more characters would include the first IV byte, which is random for each entry.
    expect(new Set(entries.map(({ k }) => k.slice(0, 84))).size).toBe(1)
    for (const [index, { did, hot }] of people.entries()) {
      const entry = entries[index]!
      const name = createHash('sha256')
        .update(did + ID)
        .digest('hex')
      expect(entry.d).toBe(name.slice(-8))
      const opened = await unwrapMessageKey(entry, did, await ownKey(hot), ID)
      expect(Buffer.from(await subtle.exportKey('raw', opened))).toEqual(raw)

      // Unlike string boxes, wrapped keys pass the ECDH secret through HKDF. Salt and info are
      // written out here so that changing either constant breaks the test.
      const derive = (shared: Buffer) =>
        Buffer.from(hkdfSync('sha256', shared, 'zom-pad-bind-mixr-q7', 'kiv-msgkey1', 32))
      expect(openedByLayout(entry.k, hot, derive)).toEqual(raw)
    }
  })

  it('has the same blind id but different ciphertext when wrapped again', async () => {
    const [key, publicKey] = await Promise.all([newMessageKey(), readerKey(boris.hot)])
    const [first, second] = [
      await wrapMessageKey(key, boris.did, publicKey, ID),
      await wrapMessageKey(key, boris.did, publicKey, ID),
    ]
    // The id depends only on the DID and the message ID, while each call draws a new ephemeral key
    // and IV.
    expect(second.d).toBe(first.d)
    expect(second.k).not.toBe(first.k)
  })

  it('decrypts the message content, and rejects a wrong or damaged entry', async () => {
    const key = await newMessageKey()
    const entry = await wrapMessageKey(key, boris.did, await readerKey(boris.hot), ID)
    const iv = new Uint8Array(12)
    const sealed = await subtle.encrypt({ name: 'AES-GCM', iv }, key, utf8(TEXT))
    const payload = packEnvelopePayload(iv, new Uint8Array(sealed))
    const own = await ownKey(boris.hot)

    expect(await openMessageContent(entry, boris.did, own, ID, payload)).toBe(TEXT)

    const foreign = { ...entry, d: computeBlindKid(anna.did, ID) }
    // 100 base64 characters decode to 75 bytes, two short of the ephemeral key and IV.
    const cut = { ...entry, k: entry.k.slice(0, 100) }
    // Each case stops at a different check. The foreign entry fails on its id before its box is
    // decoded, and 16 characters of payload are exactly the 12 IV bytes with no ciphertext behind
    // them.
    for (const [bad, content, error] of [
      [foreign, payload, 'unwrapMessageKey: blind kid mismatch'],
      [cut, payload, 'unwrapMessageKey: k blob too short (expected ≥77 bytes)'],
      [entry, payload.slice(0, 16), 'openMessageContent: содержимое короче собственного IV'],
    ] as const)
      await expect(openMessageContent(bad, boris.did, own, ID, content)).rejects.toThrow(error)
    // Byte 100 falls in the encrypted message key, which occupies bytes 77–108, so unwrapping
    // fails and the content is not reached.
    const changed = { ...entry, k: damaged(entry.k, 100) }
    await expect(openMessageContent(changed, boris.did, own, ID, payload)).rejects.toThrow()
  })
})
