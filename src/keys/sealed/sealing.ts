/*
 * Turns a password into an AES-GCM key with PBKDF2, and uses such keys to seal private keys into
 * records and open them again. A record carries its salt, iteration count and IV, so the password
 * is all that is needed besides it to derive its key again.
 */
import {
  base64ToUint8Array,
  type Bytes,
  getCrypto,
  getRandomValues,
  uint8ArrayToBase64,
  utf8,
} from '@/protocol/encoding'
import { DEFAULT_PASSWORD } from '@/platform/deployment'
import { EncryptionManager } from '../crypto/encryption-manager'
import type { SealedKeyRecord } from '../rows'

export { DEFAULT_PASSWORD, base64ToUint8Array as fromB64, uint8ArrayToBase64 as toB64 }

/**
 * Applies to new keys. Existing records are derived with the count stored in them, so they still
 * open if this changes.
 */
export const KDF_ITERATIONS = 600_000

const cipher = new EncryptionManager()

/** Thrown for a wrong password, or for a corrupted record: the two are indistinguishable. */
export class WrongColdKeyPasswordError extends Error {
  override readonly name = 'WrongColdKeyPasswordError'
  constructor() {
    super('Неверный пароль холодного ключа')
  }
}

export class VaultLockedError extends Error {
  override readonly name = 'VaultLockedError'
  readonly code = 'keys-locked'
  constructor(readonly what: string) {
    super(`${what} заперт паролем: откройте его, прежде чем подписывать`)
  }
}

export const randomSalt = (): Bytes => getRandomValues(new Uint8Array(16))

export async function deriveSealKey(
  password: string,
  salt: Bytes,
  iterations = KDF_ITERATIONS,
): Promise<CryptoKey> {
  const { subtle } = getCrypto()
  const material = await subtle.importKey('raw', utf8(password), 'PBKDF2', false, ['deriveKey'])
  const derivation = { name: 'PBKDF2', hash: 'SHA-256', salt, iterations }
  const kind = { name: 'AES-GCM', length: 256 }
  // The key is not extractable: it can encrypt and decrypt, but its raw bytes cannot be exported.
  return subtle.deriveKey(derivation, material, kind, false, ['encrypt', 'decrypt'])
}

export const sealKeyForRecord = async (
  password: string,
  { kdf }: Pick<SealedKeyRecord, 'kdf'>,
): Promise<CryptoKey> => deriveSealKey(password, base64ToUint8Array(kdf.salt), kdf.iterations)

/**
 * The salt and iteration count are only written into the record here. They must be the ones that
 * `key` was derived with, or the password could not open the record later.
 */
export async function sealPrivateKey(
  privateKey: string,
  key: CryptoKey,
  salt: Bytes,
  byDefaultPassword: boolean,
  iterations = KDF_ITERATIONS,
): Promise<SealedKeyRecord> {
  const { ciphertext, iv } = await cipher.encryptSymmetric(privateKey, key)
  return {
    v: 1,
    kdf: { name: 'PBKDF2', hash: 'SHA-256', iterations, salt: uint8ArrayToBase64(salt) },
    cipher: { name: 'AES-GCM', iv: uint8ArrayToBase64(iv) },
    data: uint8ArrayToBase64(ciphertext),
    byDefaultPassword,
  }
}

export async function unsealPrivateKey(record: SealedKeyRecord, key: CryptoKey): Promise<string> {
  // Decoding is inside the `try` too, so malformed base64 ends in the same error as a wrong
  // password. Callers verify a password by whether this throws.
  try {
    const iv = base64ToUint8Array(record.cipher.iv)
    return await cipher.decryptWithKey(base64ToUint8Array(record.data), iv, key)
  } catch {
    throw new WrongColdKeyPasswordError()
  }
}
