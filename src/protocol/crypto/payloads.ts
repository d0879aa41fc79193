import {
  base64ToUint8Array,
  base64UrlToBase64,
  borrowBase64Bytes,
  type Bytes,
  getRandomValues,
  isRecord,
  safeJsonParse,
  timingSafeEqual,
  uint8ArrayToBase64,
  uint8ArrayToBase64Url,
} from '../encoding'
import type { CryptoProvider } from '../types'

const IV_LENGTH = 12
/**
 * Twelve bytes are exactly 16 base64 characters, so the IV can be joined and split off without
 * decoding.
 */
const IV_TEXT_LENGTH = 16
const TOO_SHORT = 'Invalid envelope payload: too short'

/** Returns a random salt, so that identical contents do not produce identical hashes. */
export const newContentSalt = (): string => uint8ArrayToBase64(getRandomValues(new Uint8Array(16)))

export function packEnvelopePayload(iv: Uint8Array, ciphertext: Uint8Array): string {
  const bytes = new Uint8Array(iv.length + ciphertext.length)
  bytes.set(iv)
  bytes.set(ciphertext, iv.length)
  return uint8ArrayToBase64(bytes)
}

export const unpackEnvelopePayload = (payload: string): SealedParts =>
  splitSealed(base64ToUint8Array(payload))

/** Like `unpackEnvelopePayload`, but decrypt the parts at once: the next call may overwrite them. */
export const borrowEnvelopePayload = (payload: string): SealedParts =>
  splitSealed(borrowBase64Bytes(payload))

interface SealedParts {
  iv: Bytes
  ciphertext: Bytes
}

function splitSealed(bytes: Bytes): SealedParts {
  if (bytes.length < IV_LENGTH) throw new Error(TOO_SHORT)
  return { iv: bytes.subarray(0, IV_LENGTH), ciphertext: bytes.subarray(IV_LENGTH) }
}

/**
 * Returns the base64 key from a JWK, an object with a JWK as `key`, or the JSON of either. Other
 * strings are returned unchanged.
 */
export function extractKeyFromJWK(source: string | object): string {
  const jwk = typeof source === 'string' ? parsed(source) : source
  if (typeof jwk === 'string') return jwk

  const { k } = 'key' in jwk && isRecord(jwk.key) ? jwk.key : (jwk as { k?: unknown })
  if (typeof k !== 'string' || !k) throw new Error('Invalid JWK: missing k field')
  return base64UrlToBase64(k.replace(/=+$/, ''))
}

function parsed(text: string): string | object {
  if (!text.startsWith('{')) return text
  try {
    return safeJsonParse(text) as object
  } catch {
    return text
  }
}

export const createAES256JWK = (key: Uint8Array): JsonWebKey => ({
  kty: 'oct',
  k: uint8ArrayToBase64Url(key),
  alg: 'A256GCM',
  key_ops: ['encrypt', 'decrypt'],
  ext: true,
})

export async function encryptEnvelopePayload(
  provider: CryptoProvider,
  text: string,
  key: string,
): Promise<string> {
  const { iv, ciphertext } = await provider.encryptAESGCM(text, key)
  return iv + ciphertext
}

export async function decryptEnvelopePayload(
  provider: CryptoProvider,
  payload: string,
  key: string,
): Promise<string> {
  if (payload.length < IV_TEXT_LENGTH) throw new Error(TOO_SHORT)
  const iv = payload.slice(0, IV_TEXT_LENGTH)
  return provider.decryptAESGCM({ iv, ciphertext: payload.slice(IV_TEXT_LENGTH) }, key)
}

/**
 * Encrypts an event's metadata and content with separate keys. Adds a salt to the content, and the
 * content's hash to the metadata.
 */
export async function encryptDualKeyPayload(
  provider: CryptoProvider,
  metadata: Record<string, unknown>,
  content: Record<string, unknown> | null | undefined,
  metadataKey: string,
  contentKey: string,
): Promise<{ e: string; p?: string }> {
  if (!content)
    return { e: await encryptEnvelopePayload(provider, JSON.stringify(metadata), metadataKey) }

  content.sl ||= newContentSalt()
  const text = JSON.stringify(content)
  const bound = JSON.stringify({ ...metadata, ph: await provider.sha256(text) })
  const [e, p] = await Promise.all([
    encryptEnvelopePayload(provider, bound, metadataKey),
    encryptEnvelopePayload(provider, text, contentKey),
  ])
  return { e, p }
}

export interface OpenedPayload {
  metadata: unknown
  content?: unknown
  /** True if the payload has content but no content key was given. */
  contentBlind: boolean
}

export async function decryptDualKeyPayload(
  provider: CryptoProvider,
  e: string,
  p: string | null | undefined,
  metadataKey: string,
  contentKey: string | null | undefined,
): Promise<OpenedPayload> {
  const metadata = safeJsonParse(await decryptEnvelopePayload(provider, e, metadataKey))
  if (!p || !contentKey) return { metadata, contentBlind: Boolean(p) }

  const text = await decryptEnvelopePayload(provider, p, contentKey)
  const expected = isRecord(metadata) ? metadata.ph : undefined
  if (expected !== undefined && !isHash(expected, await provider.sha256(text)))
    throw new Error('Content hash mismatch: content was tampered with')
  return { metadata, content: safeJsonParse(text), contentBlind: false }
}

const isHash = (claimed: unknown, hash: string): boolean =>
  typeof claimed === 'string' && timingSafeEqual(claimed, hash)
