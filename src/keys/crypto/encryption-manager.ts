import { getCrypto, getRandomValues, textOfUtf8, utf8, type Bytes } from '@/protocol/encoding'

export interface SymmetricBox {
  /** With the 16-byte tag at its end. */
  ciphertext: Bytes
  iv: Bytes
}

/** AES-256-GCM over texts, for keys that are already imported. */
export class EncryptionManager {
  async encryptSymmetric(text: string, key: CryptoKey): Promise<SymmetricBox> {
    const iv = getRandomValues(new Uint8Array(12))
    const ciphertext = await getCrypto().subtle.encrypt({ name: 'AES-GCM', iv }, key, utf8(text))
    return { ciphertext: new Uint8Array(ciphertext), iv }
  }

  async decryptSymmetric({ ciphertext, iv }: SymmetricBox, key: CryptoKey): Promise<string> {
    return textOfUtf8(await getCrypto().subtle.decrypt({ name: 'AES-GCM', iv }, key, ciphertext))
  }

  encryptWithKey(text: string, key: CryptoKey): Promise<SymmetricBox> {
    return this.encryptSymmetric(text, key)
  }

  decryptWithKey(ciphertext: Bytes, iv: Bytes, key: CryptoKey): Promise<string> {
    return this.decryptSymmetric({ ciphertext, iv }, key)
  }
}
