import { EncryptionManager } from '@/keys/crypto/encryption-manager'
import { deriveSealKey, randomSalt } from '@/keys/sealed/sealing'
import {
  base64ToUint8Array,
  base64UrlToBase64,
  getCrypto,
  uint8ArrayToBase64,
} from '@/protocol/encoding'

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

/**
 * Whether the end of an encrypted invite is missing, which `decryptWithPassword` takes for a wrong password.
 * An invite is padded base64, so if a multiple of four characters is left, only the right password tells.
 */
export async function isCutInvite(sealed: string, password: string): Promise<boolean> {
  if (sealed.length % 4 !== 0 || sealed.includes('%')) return true
  const bytes = base64ToUint8Array(base64UrlToBase64(sealed))
  const key = await deriveSealKey(password, bytes.slice(0, SALT_END))
  const options = { name: 'AES-GCM', iv: bytes.slice(SALT_END, IV_END) }
  // The text was combined with a keystream by XOR. Encrypting zeros gives the keystream itself.
  const zeros = new Uint8Array(8)
  const keystream = new Uint8Array(await getCrypto().subtle.encrypt(options, key, zeros))
  const start = bytes.slice(IV_END, IV_END + 8).map((byte, index) => byte ^ keystream[index]!)
  return /^\{"[a-z]{6}$/i.test(String.fromCharCode(...start))
}
