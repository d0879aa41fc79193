import { getCrypto, decodeUtf8 } from '@/protocol/encoding'
import {
  borrowEnvelopePayload,
  packEnvelopePayload,
  unpackEnvelopePayload,
} from '@/protocol/crypto/payloads'
import { type ChatKeyRecord, filterByKeyType, UNANNOUNCED } from './chat-key-records'
import { EncryptionManager, type SymmetricBox } from '../crypto/encryption-manager'
import type { ChatKeyType } from '../rows'

const cipher = new EncryptionManager()

/** Encrypts a string into the envelope payload format. */
export async function sealUnder(key: CryptoKey, text: string): Promise<string> {
  const { iv, ciphertext } = await cipher.encryptSymmetric(text, key)
  return packEnvelopePayload(iv, ciphertext)
}

export const openUnder = async (key: CryptoKey, sealed: string): Promise<string> =>
  cipher.decryptSymmetric(unpackEnvelopePayload(sealed), key)

export interface DecryptedPayload {
  key: ChatKeyRecord
  text: string
  /** The plaintext bytes, for checking the content hash. */
  bytes: ArrayBuffer
}

/** Number of keys tried in parallel. A chat may have hundreds, and each attempt is asynchronous. */
const PARALLEL_ATTEMPTS = 8

/**
 * Finds which of a chat's keys decrypts a payload. Consecutive envelopes usually share a key, so
 * the last match is tried first.
 */
export class KeySearch {
  private readonly last: Partial<Record<ChatKeyType, ChatKeyRecord>> = {}
  /** Epoch of the last matching key. An envelope's metadata and content usually share an epoch. */
  private epoch = 0
  private readonly running: Partial<Record<ChatKeyType, Promise<unknown>>> = {}

  /** Decrypts a payload, or returns null if no key in the chain fits. */
  async open(
    type: ChatKeyType,
    chain: readonly ChatKeyRecord[],
    sealed: string,
  ): Promise<DecryptedPayload | null> {
    const opened = await this.find(type, chain, sealed)
    return opened && { ...opened, key: originalOf(opened.key, chain) }
  }

  private async find(
    type: ChatKeyType,
    chain: readonly ChatKeyRecord[],
    sealed: string,
  ): Promise<DecryptedPayload | null> {
    const likeliest = this.likeliest(type, chain)
    const opened = likeliest && (await this.tryKey(likeliest, borrowEnvelopePayload(sealed)))
    if (opened) return opened

    const box = unpackEnvelopePayload(sealed)
    const others = filterByKeyType(chain, type).filter((key) => key !== likeliest)
    // Envelopes that arrive together usually need the same key, so wait for the search in flight
    // and try its result first.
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
  ): Promise<DecryptedPayload | null> {
    for (let start = 0; start < keys.length; start += PARALLEL_ATTEMPTS) {
      const group = keys.slice(start, start + PARALLEL_ATTEMPTS)
      const tried = await Promise.all(group.map((key) => this.tryKey(key, box)))
      const opened = tried.find((each) => each !== null)
      if (opened) return opened
    }
    return null
  }

  private tryKey(
    key: ChatKeyRecord,
    { iv, ciphertext }: SymmetricBox,
  ): Promise<DecryptedPayload | null> {
    return getCrypto()
      .subtle.decrypt({ name: 'AES-GCM', iv }, key.key, ciphertext)
      .then(
        (bytes) => {
          this.last[key.keyType] = key
          this.epoch = key.version
          return { key, text: decodeUtf8(bytes), bytes }
        },
        () => null,
      )
  }
}

/**
 * Returns the record under which a rotation brought a key. A member can also give us that key as one of another
 * epoch, and whoever uses it would then seem to have that epoch.
 */
function originalOf(key: ChatKeyRecord, chain: readonly ChatKeyRecord[]): ChatKeyRecord {
  if (key.reason !== UNANNOUNCED) return key
  const material = materialIn(key)
  const isOriginal = (each: ChatKeyRecord) =>
    each.reason !== UNANNOUNCED && each.keyType === key.keyType && materialIn(each) === material
  return chain.find(isOriginal) ?? key
}

/** Returns the fingerprint at the end of a key's id. */
const materialIn = ({ id }: ChatKeyRecord): string => id.slice(id.lastIndexOf('-'))
