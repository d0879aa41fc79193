import {
  base64ToUint8Array,
  type Bytes,
  getCrypto,
  getRandomValues,
  timingSafeEqual,
  uint8ArrayToBase64,
  utf8,
} from '@/protocol/encoding'
import { FILE_CHUNK_IV_INFO, FILE_CHUNK_IV_SALT } from '@/protocol/labels'
import { freeBuffers } from './free-buffers'
import { readPlainChunks, rootHashOf, sha256HexOf, type SliceableFile } from './hashes'

const FILE_KEY = { name: 'AES-GCM', length: 256 }
const KEY_USAGES: KeyUsage[] = ['encrypt', 'decrypt']
const IV_BYTES = 12

export interface EncryptedFile {
  key: CryptoKey
  baseIv: Bytes
  /** The hash of each encrypted chunk, in file order. */
  chunkHashes: string[]
  rootHash: string
}

/** The decrypted file is not the one that its root hash names. */
export class FileIntegrityError extends Error {
  override name = 'FileIntegrityError'

  constructor() {
    super('File integrity check failed: Merkle hash mismatch')
  }
}

/**
 * Encrypts a file under a fresh key. Only one chunk is in memory: its bytes are emptied once
 * `onChunk` has resolved. The root hash is that of the very bytes that were encrypted.
 */
export async function encryptFileChunks(
  file: SliceableFile,
  chunkSize: number,
  onChunk: (hash: string, encrypted: Bytes, index: number) => unknown,
): Promise<EncryptedFile> {
  const key = await getCrypto().subtle.generateKey(FILE_KEY, true, KEY_USAGES)
  const baseIv = getRandomValues(new Uint8Array(IV_BYTES))
  const plainHashes: string[] = []
  const chunkHashes: string[] = []
  for await (const plain of readPlainChunks(file, chunkSize)) {
    const index = chunkHashes.length
    const [plainHash, encrypted] = await Promise.all([
      sha256HexOf(plain),
      runCipher('encrypt', index, key, baseIv, plain),
    ])
    const hash = await sha256HexOf(encrypted)
    plainHashes.push(plainHash)
    chunkHashes.push(hash)
    await onChunk(hash, encrypted, index)
    freeBuffers(encrypted)
  }
  return { key, baseIv, chunkHashes, rootHash: await rootHashOf(plainHashes) }
}

/** Decrypts one chunk. If `expectedHash` is given, the encrypted bytes must have that hash. */
export async function decryptChunk(
  index: number,
  key: CryptoKey,
  baseIv: Bytes,
  encrypted: Bytes,
  expectedHash?: string,
): Promise<Bytes> {
  if (expectedHash !== undefined && !timingSafeEqual(await sha256HexOf(encrypted), expectedHash))
    throw new Error(`Кусок ${index} не сходится с хешем`)
  return runCipher('decrypt', index, key, baseIv, encrypted)
}

/**
 * Decrypts a file one chunk at a time. The root hash can only be checked after the last chunk, so
 * if this rejects, the caller must discard everything that `consume` was given. Each chunk's
 * encrypted and plain bytes are emptied after `consume`, so neither callback may keep them.
 */
export async function decryptAllChunks(
  count: number,
  key: CryptoKey,
  baseIv: Bytes,
  rootHash: string,
  getChunk: (index: number) => Promise<Bytes>,
  consume?: (plain: Bytes, index: number) => unknown,
): Promise<void> {
  const plainHashes: string[] = []
  for (let index = 0; index < count; index++) {
    const encrypted = await getChunk(index)
    const plain = await decryptChunk(index, key, baseIv, encrypted)
    plainHashes.push(await sha256HexOf(plain))
    await consume?.(plain, index)
    freeBuffers(encrypted, plain)
  }
  if (!timingSafeEqual(await rootHashOf(plainHashes), rootHash)) throw new FileIntegrityError()
}

/** Returns the whole decrypted file, after checking its root hash. */
export async function assembleFile(
  count: number,
  key: CryptoKey,
  baseIv: Bytes,
  rootHash: string,
  mime: string,
  getChunk: (index: number) => Promise<Bytes>,
): Promise<Blob> {
  // One Blob for each chunk moves the plaintext out of the page's memory as it is decrypted.
  const parts: Blob[] = []
  const keep = (plain: Bytes) => parts.push(new Blob([plain]))
  await decryptAllChunks(count, key, baseIv, rootHash, getChunk, keep)
  return new Blob(parts, { type: mime })
}

export const exportFileKey = async (key: CryptoKey): Promise<string> =>
  uint8ArrayToBase64(new Uint8Array(await getCrypto().subtle.exportKey('raw', key)))

export const importFileKey = async (base64: string): Promise<CryptoKey> =>
  getCrypto().subtle.importKey('raw', base64ToUint8Array(base64), FILE_KEY, true, KEY_USAGES)

export async function deriveChunkIv(baseIv: Bytes, index: number): Promise<Bytes> {
  const { subtle } = getCrypto()
  const derivation = {
    name: 'HKDF',
    hash: 'SHA-256',
    salt: utf8(FILE_CHUNK_IV_SALT),
    info: utf8(`${FILE_CHUNK_IV_INFO}${index}`),
  }
  const material = await subtle.importKey('raw', baseIv, 'HKDF', false, ['deriveBits'])
  return new Uint8Array(await subtle.deriveBits(derivation, material, IV_BYTES * 8))
}

async function runCipher(
  direction: 'encrypt' | 'decrypt',
  index: number,
  key: CryptoKey,
  baseIv: Bytes,
  input: Bytes,
): Promise<Bytes> {
  const iv = await deriveChunkIv(baseIv, index)
  return new Uint8Array(await getCrypto().subtle[direction]({ name: 'AES-GCM', iv }, key, input))
}
