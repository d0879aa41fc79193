import { createCipheriv, createDecipheriv, createECDH, randomBytes } from 'node:crypto'

/**
 * A key in the system keychain of a desktop or phone, by which its shell opens the vault without a
 * password. A shell's `deviceKey`, `deviceWrap` and `openLegacySeal` answer with what these return.
 */
export class DeviceKey {
  readonly publicKey: string
  readonly #ecdh = createECDH('prime256v1')
  readonly #sealing: Buffer

  /** Reads a key that `export` wrote, or makes a new one. */
  constructor(stored?: { key: string; sealing: string }) {
    if (stored) this.#ecdh.setPrivateKey(stored.key, 'base64')
    else this.#ecdh.generateKeys()
    this.publicKey = this.#ecdh.getPublicKey('base64')
    this.#sealing = stored ? Buffer.from(stored.sealing, 'base64') : randomBytes(32)
  }

  export(): { key: string; sealing: string } {
    return {
      key: this.#ecdh.getPrivateKey('base64'),
      sealing: this.#sealing.toString('base64'),
    }
  }

  /** The secret shared with the holder of the other half of `epk`. */
  wrap(epk: string): string {
    return this.#ecdh.computeSecret(epk, 'base64', 'base64')
  }

  /** Puts a vault's key into an envelope, as older nodes did. */
  sealLegacy(sealKey: string): string {
    const iv = randomBytes(12)
    const cipher = createCipheriv('aes-256-gcm', this.#sealing, iv)
    const sealed = Buffer.concat([cipher.update(sealKey, 'utf8'), cipher.final()])
    return Buffer.concat([iv, cipher.getAuthTag(), sealed]).toString('base64')
  }

  /** Throws if another device made the envelope. */
  openLegacy(envelope: string): string {
    const bytes = Buffer.from(envelope, 'base64')
    const cipher = createDecipheriv('aes-256-gcm', this.#sealing, bytes.subarray(0, 12))
    cipher.setAuthTag(bytes.subarray(12, 28))
    return Buffer.concat([cipher.update(bytes.subarray(28)), cipher.final()]).toString()
  }
}

/** Returns a new `epk` for a device, and the secret with which the device will answer it. */
export function challengeDevice(publicKey: string): { epk: string; secret: string } {
  const ecdh = createECDH('prime256v1')
  const epk = ecdh.generateKeys('base64')
  return { epk, secret: ecdh.computeSecret(publicKey, 'base64', 'base64') }
}
