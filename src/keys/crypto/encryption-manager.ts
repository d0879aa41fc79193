/*
 * Converts text to UTF-8 and runs it through AES-GCM, returning the ciphertext with the IV that
 * decryption needs. The WithKey methods only delegate, and no state is kept between calls.
 */
import { getCrypto, getRandomValues, decodeUtf8, utf8, type Bytes } from '@/protocol/encoding'

export interface SymmetricBox {
  /** Includes the trailing 16-byte authentication tag. */
  ciphertext: Bytes
  iv: Bytes
}

/** Encrypts and decrypts strings with AES-256-GCM, using already imported keys. */
export class EncryptionManager {
  async encryptSymmetric(text: string, key: CryptoKey): Promise<SymmetricBox> {
    // A 12-byte IV is the standard size for GCM. It must be new for each call, because repeating
    // one under the same key breaks GCM's protection.
    const iv = getRandomValues(new Uint8Array(12))
    const ciphertext = await getCrypto().subtle.encrypt({ name: 'AES-GCM', iv }, key, utf8(text))
    return { ciphertext: new Uint8Array(ciphertext), iv }
  }

  async decryptSymmetric({ ciphertext, iv }: SymmetricBox, key: CryptoKey): Promise<string> {
    return decodeUtf8(await getCrypto().subtle.decrypt({ name: 'AES-GCM', iv }, key, ciphertext))
  }

  encryptWithKey(text: string, key: CryptoKey): Promise<SymmetricBox> {
    return this.encryptSymmetric(text, key)
  }

  decryptWithKey(ciphertext: Bytes, iv: Bytes, key: CryptoKey): Promise<string> {
    return this.decryptSymmetric({ ciphertext, iv }, key)
  }
}
