import { getCrypto, textOfUtf8 } from '@/protocol/encoding'
import { packEnvelopePayload, unpackEnvelopePayload } from '@/protocol/crypto/payloads'
import { type ChatKeyRecord, ofType } from './chat-key-records'
import { EncryptionManager, type SymmetricBox } from '../crypto/encryption-manager'
import type { ChatKeyType } from '../ports'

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
  bytes: ArrayBuffer
}

/** Keys tried together: a chat may have had hundreds, and each answer takes its time. */
const AT_ONCE = 8

/** Finds the keys that open a chat's texts. History comes in runs, so the last one found is tried first. */
export class KeySearch {
  private readonly last: Partial<Record<ChatKeyType, ChatKeyRecord>> = {}
  /** Version of the key that opened something last: both parts of an envelope mostly share it. */
  private epoch = 0
  private readonly running: Partial<Record<ChatKeyType, Promise<unknown>>> = {}

  /** Null when none of the chain's keys opens it. */
  async open(
    type: ChatKeyType,
    chain: readonly ChatKeyRecord[],
    sealed: string,
  ): Promise<OpenedText | null> {
    const box = unpackEnvelopePayload(sealed)
    const likeliest = this.likeliest(type, chain)
    const opened = likeliest && (await this.tryKey(likeliest, box))
    if (opened) return opened

    const others = ofType(chain, type).filter((key) => key !== likeliest)
    // Envelopes that arrive together mostly need the same key: one looks for it, the others wait.
    if (this.running[type]) {
      await this.running[type]
      const next = this.likeliest(type, chain)
      const found = next && next !== likeliest && (await this.tryKey(next, box))
      return found || this.tryKeys(others, box)
    }
    const search = this.tryKeys(others, box)
    this.running[type] = search
    try {
      return await search
    } finally {
      delete this.running[type]
    }
  }

  private likeliest(type: ChatKeyType, chain: readonly ChatKeyRecord[]): ChatKeyRecord | undefined {
    const last = this.last[type]
    if (last?.version === this.epoch && chain.includes(last)) return last
    return chain.find((key) => key.keyType === type && key.version === this.epoch)
  }

  private async tryKeys(
    keys: readonly ChatKeyRecord[],
    box: SymmetricBox,
  ): Promise<OpenedText | null> {
    for (let start = 0; start < keys.length; start += AT_ONCE) {
      const group = keys.slice(start, start + AT_ONCE)
      const tried = await Promise.all(group.map((key) => this.tryKey(key, box)))
      const opened = tried.find((each) => each !== null)
      if (opened) return opened
    }
    return null
  }

  private tryKey(key: ChatKeyRecord, { iv, ciphertext }: SymmetricBox): Promise<OpenedText | null> {
    return getCrypto()
      .subtle.decrypt({ name: 'AES-GCM', iv }, key.key, ciphertext)
      .then(
        (bytes) => {
          this.last[key.keyType] = key
          this.epoch = key.version
          return { key, text: textOfUtf8(bytes), bytes }
        },
        () => null,
      )
  }
}
