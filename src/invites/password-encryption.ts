import { EncryptionManager } from '@/keys/crypto/encryption-manager'
import { deriveSealKey, randomSalt } from '@/keys/sealed/sealing'
import { base64ToUint8Array, base64UrlToBase64, uint8ArrayToBase64 } from '@/protocol/encoding'

// The encrypted format is base64 of salt, IV and ciphertext, in that order.
const SALT_END = 16
const IV_END = 28

const cipher = new EncryptionManager()

export async function encryptWithPassword(text: string, password: string): Promise<string> {
  const salt = randomSalt()
  const key = await deriveSealKey(password, salt)
  const { iv, ciphertext } = await cipher.encryptSymmetric(text, key)
  return uint8ArrayToBase64(new Uint8Array([...salt, ...iv, ...ciphertext]))
}

/**
 * Decrypts the output of `encryptWithPassword`. Rejects if the password is wrong or the data was
 * modified.
 */
export async function decryptWithPassword(sealed: string, password: string): Promise<string> {
  const bytes = base64ToUint8Array(base64UrlToBase64(sealed))
  const key = await deriveSealKey(password, bytes.slice(0, SALT_END))
  return cipher.decryptWithKey(bytes.slice(IV_END), bytes.slice(SALT_END, IV_END), key)
}
