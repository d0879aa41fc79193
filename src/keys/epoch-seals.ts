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
}

/** Finds the key that opens a text. History comes in runs, so the last one found is tried first. */
export class KeySearch {
  private last: string | undefined
  private running: Promise<unknown> | undefined

  /** Null when none of the keys opens it. */
  async open(keys: readonly ChatKeyRecord[], sealed: string): Promise<OpenedText | null> {
    const box = unpackEnvelopePayload(sealed)
    const opened = await this.tryKeys(this.likeliest(keys), box)
    if (opened || keys.length < 2) return opened

    // Envelopes that arrive together mostly need the same key: one looks for it, the others wait.
    if (this.running) {
      await this.running
      return this.tryKeys([...this.likeliest(keys), ...keys], box)
    }
    const search = this.tryKeys(keys, box)
    this.running = search
    try {
      return await search
    } finally {
      this.running = undefined
    }
  }

  private likeliest(keys: readonly ChatKeyRecord[]): readonly ChatKeyRecord[] {
    const last = keys.find(({ id }) => id === this.last)
    return last ? [last] : keys.slice(0, 1)
  }

  private async tryKeys(
    keys: readonly ChatKeyRecord[],
    box: SymmetricBox,
  ): Promise<OpenedText | null> {
    for (const key of keys) {
      const text = await cipher.decryptSymmetric(box, key.key).catch(() => null)
      if (text === null) continue
      this.last = key.id
      return { key, text }
    }
    return null
  }
}
