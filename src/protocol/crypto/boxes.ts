/*
 * Encrypts strings and message keys to P-256 public keys and opens them again. Both kinds share
 * one byte layout, written by `seal` and read by `open`, but differ in the AES key: string boxes
 * use the ECDH result directly, wrapped keys pass it through HKDF first. A wrapped key travels
 * with a short id made from the recipient's DID and the message ID, which is checked before
 * decryption. Opening a message chains unwrapping and content decryption, and reports a failure of
 * the second step as its own error type.
 */
import { errorMessageOf } from '@/base/errors'
import {
  base64ToUint8Array,
  type Bytes,
  getCrypto,
  getRandomValues,
  sha256Hex,
  decodeUtf8,
  timingSafeEqual,
  uint8ArrayToBase64,
  utf8,
} from '../encoding'
import { MESSAGE_KEY_INFO } from '../labels'
import type { WrappedKeyEntry } from '../types'

// Public-key encryption (ECIES). A box is the ephemeral public key, then the IV, then the
// ciphertext and its tag.

export const ECIES_EPHEMERAL_LENGTH = 65
/**
 * Also the length of the IV in front of message content, so changing it affects `decryptContent`
 * as well as the boxes.
 */
export const ECIES_IV_LENGTH = 12
/**
 * 65 + 12 = 77. The 65 bytes are an uncompressed P-256 point: a format byte and two 32-byte
 * coordinates.
 */
const CIPHERTEXT_AT = ECIES_EPHEMERAL_LENGTH + ECIES_IV_LENGTH
/**
 * Web Crypto appends a 16-byte tag by default, so even an empty text needs 77 + 16 = 93 bytes.
 */
const TAG_LENGTH = 16

const AES_KEY = { name: 'AES-GCM', length: 256 }
const ECDH_KEY = { name: 'ECDH', namedCurve: 'P-256' }
/**
 * Wrapping and unwrapping must agree on these values. Changing the salt or info makes message keys
 * that are already wrapped impossible to open.
 */
const WRAPPING = {
  name: 'HKDF',
  hash: 'SHA-256',
  salt: utf8('zom-pad-bind-mixr-q7'),
  info: utf8(MESSAGE_KEY_INFO),
}

/** Encrypts a string so that only the owner of the matching private key can read it. */
export async function sealToPublicKey(text: string, recipientPublicKey: string): Promise<string> {
  const { subtle } = getCrypto()
  const spki = base64ToUint8Array(recipientPublicKey)
  // The key pair is new for each box. `false` makes only its private half non-extractable; Web
  // Crypto keeps a generated public key exportable, which `exportRaw` relies on below.
  const [recipient, own] = await Promise.all([
    subtle.importKey('spki', spki, ECDH_KEY, false, []),
    subtle.generateKey(ECDH_KEY, false, ['deriveKey']),
  ])
  const agreement = { name: 'ECDH', public: recipient }
  const key = await subtle.deriveKey(agreement, own.privateKey, AES_KEY, false, ['encrypt'])
  return seal(key, await exportRaw(own.publicKey), utf8(text))
}

export async function openWithPrivateKey(blob: string, privateKey: string): Promise<string> {
  const box = base64ToUint8Array(blob)
  // Checked before any key is imported, so a short input gives this error and not a less specific
  // one from Web Crypto.
  if (box.length < CIPHERTEXT_AT + TAG_LENGTH) throw new Error('ECIES blob too short')

  const pkcs8 = base64ToUint8Array(privateKey)
  const [sender, own] = await Promise.all([
    importEphemeral(box),
    getCrypto().subtle.importKey('pkcs8', pkcs8, ECDH_KEY, false, ['deriveKey']),
  ])
  // ECDH gives both sides the same secret: here our private key with the ephemeral public key, in
  // `sealToPublicKey` the ephemeral private key with ours.
  const agreement = { name: 'ECDH', public: sender }
  const key = await getCrypto().subtle.deriveKey(agreement, own, AES_KEY, false, ['decrypt'])
  return decodeUtf8(await open(key, box))
}

/**
 * Decrypts a box whose private key is kept elsewhere. `deriveKey` computes the shared AES key from
 * the box's ephemeral public key.
 */
export async function openBox(
  box: Bytes,
  deriveKey: (ephemeralPublicKey: Bytes) => Promise<CryptoKey>,
): Promise<string> {
  // Runs before the callback, so `deriveKey` receives a full 65 bytes. They are a copy, so the
  // callback cannot change the box that is decrypted afterwards.
  if (box.length < CIPHERTEXT_AT + TAG_LENGTH) throw new Error('ECIES blob too short')
  return decodeUtf8(await open(await deriveKey(box.slice(0, ECIES_EPHEMERAL_LENGTH)), box))
}

/**
 * Computes the id by which a recipient finds their wrapped key, without putting their DID in the
 * message.
 */
export const computeBlindKid = (did: string, messageId: string): string =>
  sha256Hex(did + messageId).slice(-8)

export interface MessageRecipient {
  did: string
  publicKey: CryptoKey
}

/**
 * Wraps a message key for each recipient, in order, using one ephemeral key pair for all of them.
 */
export async function wrapMessageKeys(
  messageKey: CryptoKey,
  readers: readonly MessageRecipient[],
  messageId: string,
): Promise<WrappedKeyEntry[]> {
  // Sharing the pair saves a key generation per reader. The AES keys still differ, because each
  // comes from a different reader's public key, and `seal` draws a new IV for each entry.
  const own = await getCrypto().subtle.generateKey(ECDH_KEY, false, ['deriveKey'])
  // Rejects if the message key was created as non-extractable.
  const [ephemeral, raw] = await Promise.all([exportRaw(own.publicKey), exportRaw(messageKey)])
  // `Promise.all` keeps the order of `readers`. One reader whose key fails makes the whole call
  // reject, and an empty list gives an empty array.
  return Promise.all(
    readers.map(async ({ did, publicKey }) => ({
      d: computeBlindKid(did, messageId),
      k: await seal(await wrappingKey(own.privateKey, publicKey, 'encrypt'), ephemeral, raw),
    })),
  )
}

export async function wrapMessageKey(
  messageKey: CryptoKey,
  did: string,
  publicKey: CryptoKey,
  messageId: string,
): Promise<WrappedKeyEntry> {
  const [entry] = await wrapMessageKeys(messageKey, [{ did, publicKey }], messageId)
  // One reader yields exactly one entry, so the assertion holds.
  return entry!
}

export async function unwrapMessageKey(
  entry: WrappedKeyEntry,
  ownDid: string,
  ownPrivateKey: CryptoKey,
  messageId: string,
): Promise<CryptoKey> {
  // The id is just eight hex digits and only selects the entry. Whether the key was wrapped for
  // this private key is decided by the tag check in `open`.
  if (!timingSafeEqual(entry.d, computeBlindKid(ownDid, messageId)))
    throw new Error('unwrapMessageKey: blind kid mismatch')
  const box = base64ToUint8Array(entry.k)
  // Guarantees that the ephemeral key and IV slices below are complete.
  if (box.length < CIPHERTEXT_AT)
    throw new Error('unwrapMessageKey: k blob too short (expected ≥77 bytes)')

  const key = await wrappingKey(ownPrivateKey, await importEphemeral(box), 'decrypt')
  const raw = await open(key, box)
  // Extractable with both usages, so the unwrapped key can be exported or wrapped again for other
  // readers.
  return getCrypto().subtle.importKey('raw', raw, 'AES-GCM', true, ['encrypt', 'decrypt'])
}

/** The message key was ours, but the content does not decrypt under it. */
export class DamagedContentError extends Error {
  override readonly name = 'DamagedContentError'
}

/** Unwraps the message key addressed to our DID and decrypts the content with it. */
export async function openMessageContent(
  entry: WrappedKeyEntry,
  ownDid: string,
  ownPrivateKey: CryptoKey,
  messageId: string,
  payload: string,
): Promise<string> {
  // Awaited outside the `catch`, so unwrapping errors pass through unchanged. Only a failure after
  // the message key was obtained becomes a `DamagedContentError`.
  const key = await unwrapMessageKey(entry, ownDid, ownPrivateKey, messageId)
  return decryptContent(key, payload).catch((cause: unknown) => {
    throw new DamagedContentError(errorMessageOf(cause) ?? 'Content decrypt failed', { cause })
  })
}

async function decryptContent(key: CryptoKey, payload: string): Promise<string> {
  const bytes = base64ToUint8Array(payload)
  // `<=` also rejects a payload of exactly 12 bytes, which is an IV without ciphertext.
  if (bytes.length <= ECIES_IV_LENGTH)
    throw new Error('openMessageContent: содержимое короче собственного IV')
  const sealing = { name: 'AES-GCM', iv: bytes.subarray(0, ECIES_IV_LENGTH) }
  const ciphertext = bytes.subarray(ECIES_IV_LENGTH)
  return decodeUtf8(await getCrypto().subtle.decrypt(sealing, key, ciphertext))
}

async function wrappingKey(
  privateKey: CryptoKey,
  publicKey: CryptoKey,
  usage: 'encrypt' | 'decrypt',
): Promise<CryptoKey> {
  const { subtle } = getCrypto()
  const agreement = { name: 'ECDH', public: publicKey }
  // The ECDH result is imported as HKDF input, which cannot encrypt by itself and which Web Crypto
  // requires to be non-extractable. The second step derives the AES key from it.
  const shared = await subtle.deriveKey(agreement, privateKey, 'HKDF', false, ['deriveKey'])
  return subtle.deriveKey(WRAPPING, shared, AES_KEY, false, [usage])
}

async function seal(key: CryptoKey, ephemeral: Bytes, plain: Bytes): Promise<string> {
  const iv = getRandomValues(new Uint8Array(ECIES_IV_LENGTH))
  const ciphertext = await getCrypto().subtle.encrypt({ name: 'AES-GCM', iv }, key, plain)
  // The ciphertext length already includes the tag: a 32-byte message key gives 77 + 32 + 16 = 125
  // bytes.
  const box = new Uint8Array(CIPHERTEXT_AT + ciphertext.byteLength)
  box.set(ephemeral)
  box.set(iv, ECIES_EPHEMERAL_LENGTH)
  box.set(new Uint8Array(ciphertext), CIPHERTEXT_AT)
  return uint8ArrayToBase64(box)
}

/**
 * Does not check the length; callers do that first. The promise rejects if the tag does not match
 * the key, IV and ciphertext.
 */
function open(key: CryptoKey, box: Bytes): Promise<ArrayBuffer> {
  const iv = box.subarray(ECIES_EPHEMERAL_LENGTH, CIPHERTEXT_AT)
  return getCrypto().subtle.decrypt({ name: 'AES-GCM', iv }, key, box.subarray(CIPHERTEXT_AT))
}

/**
 * Serves two kinds of key: an ECDH public key gives its 65-byte point, an AES-256 key its 32
 * bytes.
 */
const exportRaw = async (key: CryptoKey): Promise<Bytes> =>
  new Uint8Array(await getCrypto().subtle.exportKey('raw', key))

const importEphemeral = (box: Bytes): Promise<CryptoKey> =>
  getCrypto().subtle.importKey('raw', box.subarray(0, ECIES_EPHEMERAL_LENGTH), ECDH_KEY, false, [])
