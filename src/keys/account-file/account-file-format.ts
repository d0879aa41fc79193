import { packEnvelopePayload, unpackEnvelopePayload } from '@/protocol/crypto/payloads'
import { base64ToUint8Array, type Bytes, getRandomValues } from '@/protocol/encoding'
import { EncryptionManager } from '../crypto/encryption-manager'
import { deriveSealKey } from '../sealed/sealing'
import type { SealedText } from './account-file'

export { InvalidAccountFileError, packAccountFile, unpackAccountFile } from './account-file-text'

export const ACCOUNT_FILE_HASH = 'SHA-256'
export const ACCOUNT_FILE_ITERATIONS = 600_000
/** The count of files from before the count was written into them. */
export const ACCOUNT_FILE_LEGACY_ITERATIONS = 100_000
export const ACCOUNT_FILE_SALT_LENGTH = 16
export const ACCOUNT_FILE_IV_LENGTH = 12

// ── Encryption ──

const cipher = new EncryptionManager()

export const newAccountFileSalt = (): Bytes =>
  getRandomValues(new Uint8Array(ACCOUNT_FILE_SALT_LENGTH))

/** @param salt bytes, or their base64 as in the file */
export const deriveAccountFileKey = async (
  password: string,
  salt: Bytes | string,
  iterations = ACCOUNT_FILE_ITERATIONS,
): Promise<CryptoKey> =>
  deriveSealKey(password, typeof salt === 'string' ? base64ToUint8Array(salt) : salt, iterations)

export async function encryptForAccountFile(text: string, key: CryptoKey): Promise<SealedText> {
  const { iv, ciphertext } = await cipher.encryptSymmetric(text, key)
  return packEnvelopePayload(iv, ciphertext)
}

export const decryptFromAccountFile = async (sealed: SealedText, key: CryptoKey): Promise<string> =>
  cipher.decryptSymmetric(unpackEnvelopePayload(sealed), key)

// ── Times of chats ──

/** Returns milliseconds, or undefined if the chat has no valid time. */
export function chatActivityForFile(lastActivity: Date | undefined): number | undefined {
  const ms = Number(lastActivity ?? NaN)
  return ms > 0 ? ms : undefined
}

/** Returns the epoch for a missing or unreadable time, and the present for a future one. */
export const chatActivityFromFile = (value: unknown): Date =>
  new Date(typeof value === 'number' && value > 0 ? Math.min(value, Date.now()) : 0)
