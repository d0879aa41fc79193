import { getCrypto, textOfUtf8 } from '../protocol/encoding'
import { packEnvelopePayload, unpackEnvelopePayload } from '../protocol/payloads'
import type { ChatKeyRecord } from './chat-key-records'
import { EncryptionManager, type SymmetricBox } from './encryption-manager'

const cipher = new EncryptionManager()

/** Seals a text in the form that envelopes carry. */
export async function sealUnder(key: CryptoKey, text: string): Promise<string> {
  const { iv, ciphertext } = await cipher.encryptSymmetric(text, key)
  return packEnvelopePayload(iv, ciphertext)
}

export const openUnder = async (key: CryptoKey, sealed: string): Promise<string> =>
  cipher.decryptSymmetric(unpackEnvelopePayload(sealed), key)

export interface OpenedText {
  key: ChatKeyRecord
  text: string
  /** The text as it was sealed, for its hash. */
  bytes: Uint8Array
}

/** Finds the key that opens a text. History comes in runs, so the last one found is tried first. */
export class KeySearch {
  private last: string | undefined
  private running: Promise<unknown> | undefined

  /** Null when none of the keys opens it. */
  async open(keys: readonly ChatKeyRecord[], sealed: string): Promise<OpenedText | null> {
    const box = unpackEnvelopePayload(sealed)
    const likeliest = this.likeliest(keys)
    const opened = likeliest && (await this.tryKey(likeliest, box))
    if (opened) return opened
    if (keys.length < 2) return null

    // Envelopes that arrive together mostly need the same key: one looks for it, the others wait.
    if (this.running) {
      await this.running
      return this.tryKeys([this.likeliest(keys)!, ...keys], box)
    }
    const search = this.tryKeys(keys, box)
    this.running = search
    try {
      return await search
    } finally {
      this.running = undefined
    }
  }

  private likeliest(keys: readonly ChatKeyRecord[]): ChatKeyRecord | undefined {
    return keys.find(({ id }) => id === this.last) ?? keys[0]
  }

  private async tryKeys(
    keys: readonly ChatKeyRecord[],
    box: SymmetricBox,
  ): Promise<OpenedText | null> {
    for (const key of keys) {
      const opened = await this.tryKey(key, box)
      if (opened) return opened
    }
    return null
  }

  private async tryKey(
    key: ChatKeyRecord,
    { iv, ciphertext }: SymmetricBox,
  ): Promise<OpenedText | null> {
    try {
      const sealing = { name: 'AES-GCM', iv }
      const bytes = await getCrypto().subtle.decrypt(sealing, key.key, ciphertext)
      this.last = key.id
      return { key, text: textOfUtf8(bytes), bytes: new Uint8Array(bytes) }
    } catch {
      return null
    }
  }
}
