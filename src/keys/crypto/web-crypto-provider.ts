/*
 * Offers encryption, key agreement, signing and hashing to callers that handle only strings.
 * Binary values travel as base64 and digests as hex, while messages are encoded as UTF-8. Each
 * operation decodes and imports its key afresh, then relies on EncryptionManager, the did-crypto
 * helpers or Web Crypto itself. The accessor at the end hands out one shared instance.
 */
import { signText, verifyText } from '@/protocol/crypto/ecdsa'
import {
  base64ToUint8Array,
  bytesToHex,
  getCrypto,
  uint8ArrayToBase64,
  utf8,
} from '@/protocol/encoding'
import type { CryptoProvider } from '@/protocol/types'
import {
  exportPrivateKey,
  generateECDHKeyPair,
  importPrivateKeyForECDH,
  importPublicKeyForECDH,
} from './did-crypto'
import { EncryptionManager } from './encryption-manager'

const cipher = new EncryptionManager()

/**
 * A Uint8Array is passed through as it is, which keeps the offset and length of a view into a
 * larger buffer.
 */
const bytesOf = (buffer: ArrayBuffer | Uint8Array) =>
  buffer instanceof Uint8Array ? buffer : new Uint8Array(buffer)

/** Wraps Web Crypto so that all keys, inputs and outputs are strings. */
export class WebCryptoProvider implements CryptoProvider {
  readonly #crypto = getCrypto()

  async generateAESKey(): Promise<string> {
    // 32 random bytes make an AES-256 key, 44 characters long in base64.
    return this.randomBytes(32)
  }

  async encryptAESGCM(text: string, key: string): Promise<{ ciphertext: string; iv: string }> {
    const { ciphertext, iv } = await cipher.encryptSymmetric(text, await this.#aesKey(key))
    return { ciphertext: uint8ArrayToBase64(ciphertext), iv: uint8ArrayToBase64(iv) }
  }

  async decryptAESGCM(box: { ciphertext: string; iv: string }, key: string): Promise<string> {
    const [ciphertext, iv] = [base64ToUint8Array(box.ciphertext), base64ToUint8Array(box.iv)]
    return cipher.decryptWithKey(ciphertext, iv, await this.#aesKey(key))
  }

  /**
   * The decoded key must have 16, 24 or 32 bytes, or the import rejects.
   */
  #aesKey(key: string): Promise<CryptoKey> {
    const usages: KeyUsage[] = ['encrypt', 'decrypt']
    return this.#crypto.subtle.importKey('raw', base64ToUint8Array(key), 'AES-GCM', false, usages)
  }

  /**
   * The same pair also works with sign and verify, because the exported strings are not tied to
   * ECDH.
   */
  async generateECDHKeyPair(): Promise<{ publicKey: string; privateKey: string }> {
    const pair = await generateECDHKeyPair()
    return { publicKey: pair.publicKeyData, privateKey: await exportPrivateKey(pair.privateKey) }
  }

  /** Returns the raw ECDH shared secret as base64. No key derivation function is applied. */
  async deriveSharedKey(privateKey: string, publicKey: string): Promise<string> {
    const own = await importPrivateKeyForECDH(privateKey)
    const agreement = { name: 'ECDH', public: await importPublicKeyForECDH(publicKey) }
    // 256 bits is the full length of a P-256 shared secret. The resulting 32 bytes can be passed
    // straight to encryptAESGCM as a key.
    return this.arrayBufferToBase64(await this.#crypto.subtle.deriveBits(agreement, own, 256))
  }

  async sign(text: string, privateKey: string): Promise<{ signature: string }> {
    return { signature: await signText(text, privateKey) }
  }

  /**
   * Resolves to false for a signature made with another key, but rejects if the public key cannot
   * be read.
   */
  verify(text: string, signature: string, publicKey: string): Promise<boolean> {
    return verifyText(text, signature, publicKey)
  }

  async sha256(text: string): Promise<string> {
    return this.arrayBufferToHex(await this.#crypto.subtle.digest('SHA-256', utf8(text)))
  }

  async hmacSha256(message: string, key: string): Promise<string> {
    const { subtle } = this.#crypto
    const algorithm = { name: 'HMAC', hash: 'SHA-256' }
    // The key string is used as its UTF-8 bytes and is not decoded, so a base64 or hex key counts
    // as plain text here.
    const handle = await subtle.importKey('raw', utf8(key), algorithm, false, ['sign'])
    return this.arrayBufferToHex(await subtle.sign('HMAC', handle, utf8(message)))
  }

  randomBytes(count: number): string {
    return uint8ArrayToBase64(this.#crypto.getRandomValues(new Uint8Array(count)))
  }

  arrayBufferToBase64(bytes: ArrayBuffer | Uint8Array): string {
    return uint8ArrayToBase64(bytesOf(bytes))
  }

  base64ToArrayBuffer(text: string): ArrayBuffer {
    return base64ToUint8Array(text).buffer
  }

  arrayBufferToHex(bytes: ArrayBuffer | Uint8Array): string {
    return bytesToHex(bytesOf(bytes))
  }
}

let shared: WebCryptoProvider | undefined

/**
 * The instance is created on the first call, not on import, so getCrypto does not run for it
 * before then.
 */
export const getWebCryptoProvider = (): WebCryptoProvider => (shared ??= new WebCryptoProvider())
