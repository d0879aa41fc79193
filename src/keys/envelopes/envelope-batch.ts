import { computeBlindKid, DamagedContentError } from '@/protocol/crypto/boxes'
import { isRecord, safeJsonParse, sha256Hex } from '@/protocol/encoding'
import {
  type EventContent,
  isFullyBound,
  readEvent,
  sha256HexOfBytes,
  readWrappedKeys,
} from '@/protocol/events/envelope'
import { errorMessageOf } from '@/base/errors'
import { extractProvenKeys } from '@/protocol/events/genesis'
import { isContentSignature, verifyContentSig } from '@/protocol/crypto/signatures'
import type { ProtocolEvent, TransportEnvelope, WrappedKeyEntry } from '@/protocol/types'
import type { ContentOpenRequest, OpenedContent } from '../identity/key-access'
import type { ChatKeyManager } from '../epochs/chat-key-manager'
import { type ChatKeyRecord, ChatKeysMissingError } from '../epochs/chat-key-records'
import type { DecryptedPayload } from '../epochs/epoch-seals'
import type { HotKeyLookup } from '../ports'
import type { ChatKeyType } from '../rows'

/** The avatar that reads per-recipient content. `open` decrypts a whole batch in one call. */
export interface ContentRecipient {
  did: string
  open(requests: ContentOpenRequest[]): Promise<OpenedContent[]>
}

/** Returns true if the event's sender is blocked, in which case its content is not decrypted. */
export type SenderBlockPredicate = (metadata: ProtocolEvent) => boolean

export interface OpenedEnvelope {
  metadata: ProtocolEvent
  content: EventContent | null
  /** True if the envelope has content that this recipient cannot decrypt. */
  contentBlind: boolean
  senderBlocked?: true
  error?: undefined
}

/** An envelope that failed to decrypt. `metadata` is filled in if only the content failed. */
export interface FailedEnvelope {
  metadata: Partial<ProtocolEvent>
  content: null
  contentBlind: false
  error: string
  /** Set if none of the chat's known keys decrypts the envelope. The right key may arrive later. */
  epochKeyUnknown?: true
}

export type DecryptedEnvelope = OpenedEnvelope | FailedEnvelope

export class EpochKeyUnknownError extends Error {
  override readonly name = 'EpochKeyUnknownError'

  constructor(
    readonly chatId: string,
    readonly transportId?: string,
  ) {
    super(
      `Метаданные${transportId ? ` ${transportId}` : ''} не открываются ни одной известной эпохой ключа чата ${chatId}`,
    )
  }
}

export interface EnvelopeBatchDeps {
  keyManager: ChatKeyManager
  keysAt: HotKeyLookup
}

/** Decrypts a payload with whichever epoch's key of that type fits. Throws if none does. */
export async function openWithAnyEpoch(
  keyManager: ChatKeyManager,
  chatId: string,
  type: ChatKeyType,
  payload: string,
): Promise<DecryptedPayload> {
  const opened = await keyManager.openUnderAnyEpoch(chatId, type, payload)
  if (!opened) throw await decryptionError(keyManager, chatId, type)
  return opened
}

/** Returns the error to throw when none of the chat's keys decrypts a part of an envelope. */
async function decryptionError(
  keyManager: ChatKeyManager,
  chatId: string,
  type: ChatKeyType,
): Promise<Error> {
  if (!(await keyManager.getCurrentKeyByType(chatId, type))) {
    const stream = type === 'meta' ? 'Meta' : 'Content'
    return new ChatKeysMissingError(chatId, `${stream} key not found for chat`)
  }
  if (type === 'meta') return new EpochKeyUnknownError(chatId)
  return new Error('Не удалось расшифровать content ни одной эпохой')
}

const HASH_MISMATCH = 'Content hash mismatch: content was tampered with'

/** An envelope whose content key is wrapped separately for each recipient. */
interface WrappedEnvelope {
  transport: TransportEnvelope
  metadata: ProtocolEvent
  payload: string
  keys: WrappedKeyEntry[]
  /** The content as decrypted with the recipient's key. */
  text?: OpenedContent | undefined
}

/** Decrypts envelopes of one chat that arrived together. Use each instance for one `open` call. */
export class EnvelopeBatch {
  /** For each key type, the newest key that decrypted something in this batch. */
  readonly liveKeys = new Map<ChatKeyType, ChatKeyRecord>()
  /** Caches each sender's current hot keys, so that a seat is read once per batch. */
  readonly #presentKeys = new Map<string, Promise<string[]>>()

  constructor(
    private readonly deps: EnvelopeBatchDeps,
    private readonly chatId: string,
    private readonly recipient?: ContentRecipient,
    private readonly isBlocked: SenderBlockPredicate = () => false,
  ) {}

  /**
   * Returns one result per envelope, in order. Rejects only if the recipient's keys are unusable.
   */
  async open(transports: readonly TransportEnvelope[]): Promise<DecryptedEnvelope[]> {
    const opened = await Promise.all(transports.map((each) => this.#openShared(each)))
    await this.#unwrap(opened.filter(isWrapped))
    return Promise.all(opened.map((each) => this.#complete(each)))
  }

  /** Decrypts the parts of an envelope that use the chat's shared keys. */
  async #openShared(transport: TransportEnvelope): Promise<DecryptedEnvelope | WrappedEnvelope> {
    let metadata: ProtocolEvent
    try {
      metadata = await this.#metadataOf(transport)
    } catch (error) {
      return {
        ...failed({}, error, 'Metadata decrypt failed'),
        ...(error instanceof EpochKeyUnknownError && { epochKeyUnknown: true }),
      }
    }
    const closed = { metadata, content: null, contentBlind: false }
    if (this.isBlocked(metadata)) return { ...closed, senderBlocked: true }
    const { p: payload } = transport
    if (!payload) return closed
    const keys = readWrappedKeys(metadata)
    if (keys.length) return { transport, metadata, payload, keys }
    return withContent(metadata, this.#sharedContent(transport, metadata, payload))
  }

  async #metadataOf({ e }: TransportEnvelope): Promise<ProtocolEvent> {
    const opened = await this.#openUnder('meta', e)
    if (!opened) throw await this.#decryptionError('meta')
    const metadata = readEvent(safeJsonParse(opened.text))
    if (!metadata) throw new Error('Metadata parse failed')
    return metadata
  }

  /** Decrypts all content addressed to the recipient in a single call. */
  async #unwrap(wrapped: WrappedEnvelope[]): Promise<void> {
    const { recipient } = this
    if (!recipient) return
    const addressed: WrappedEnvelope[] = []
    const requests: ContentOpenRequest[] = []
    for (const each of wrapped) {
      const { id: messageId } = each.transport
      const blindId = computeBlindKid(recipient.did, messageId)
      const entry = each.keys.find(({ d }) => d === blindId)
      if (entry) {
        addressed.push(each)
        requests.push({ messageId, entry, contentPayload: each.payload })
      } else if (each.metadata.T !== 'RR')
        // Most read receipts are for others.
        this.#warn(each.transport, 'нам не адресовано: нас нет в списке получателей отправителя')
    }
    if (!requests.length) return
    const texts = await recipient.open(requests)
    for (const [at, each] of addressed.entries()) each.text = texts[at]
  }

  async #complete(opened: DecryptedEnvelope | WrappedEnvelope): Promise<DecryptedEnvelope> {
    if (!isWrapped(opened)) return opened
    return withContent(opened.metadata, this.#wrappedContent(opened))
  }

  async #wrappedContent({
    transport,
    metadata,
    text,
  }: WrappedEnvelope): Promise<EventContent | null> {
    if (!this.recipient) this.#warn(transport, 'не открыть: кадр адресный, а ключей получателя нет')
    if (text instanceof DamagedContentError) throw text
    if (typeof text !== 'string') return null
    const content = contentOf(text)
    await this.#verifyContentSignature(metadata, content, transport)
    // Other clients may omit the hash. It is signed, so nobody can strip it.
    if (metadata.ph !== undefined && metadata.ph !== sha256Hex(text)) throw new Error(HASH_MISMATCH)
    return content
  }

  async #sharedContent(
    transport: TransportEnvelope,
    metadata: ProtocolEvent,
    payload: string,
  ): Promise<EventContent | null> {
    const opened = await this.#openUnder('content', payload)
    if (!opened) {
      const reason = await this.#decryptionError('content')
      if (!(reason instanceof ChatKeysMissingError)) throw reason
      this.#warn(transport, 'не открыть: нет ключа содержимого')
      return null
    }
    // Content attached to a signed event that had none would be attributed to its sender. Only
    // events that predate envelope binding may lack the content hash.
    const isExpected =
      metadata.ph === undefined
        ? !isFullyBound(metadata)
        : metadata.ph === sha256HexOfBytes(new Uint8Array(opened.bytes))
    if (!isExpected) throw new Error(HASH_MISMATCH)
    return contentOf(opened.text)
  }

  /** Throws unless the content is signed with the sender's hot key. */
  async #verifyContentSignature(
    metadata: ProtocolEvent,
    content: EventContent,
    { id, ts }: Pick<TransportEnvelope, 'id' | 'ts'>,
  ): Promise<void> {
    const { csg } = metadata
    if (!csg)
      throw new Error(
        `Закрытый чат: содержимое ${id} пришло без подписи автора (чат ${this.chatId})`,
      )
    if (!isContentSignature(csg) || !(await verifyContentSig(content, csg)))
      throw new Error(`Подпись содержимого ${id} не сошлась: текст переписан после подписания`)
    if (!(await this.#isSendersKey(csg.pub, metadata, ts)))
      throw new Error(
        `Подпись содержимого ${id} поставлена чужим ключом: ключ подписи не совпадает с объявленным ключом отправителя`,
      )
  }

  async #isSendersKey(hotPublicKey: string, event: ProtocolEvent, ts: number): Promise<boolean> {
    const { S: did } = event
    const { keysAt } = this.deps
    // A time of Infinity returns only the current key. Earlier keys are looked up in the log only
    // if that one does not match.
    const present = this.#presentKeys.get(did) ?? keysAt(this.chatId, did, Infinity)
    this.#presentKeys.set(did, present)
    const keys = await present
    // A sender without a seat has no announced key to compare against.
    if (!keys.length || keys.includes(hotPublicKey)) return true
    if ((await keysAt(this.chatId, did, ts)).includes(hotPublicKey)) return true
    // A rejoining member may have rotated their key while away, and proves the new one in the join
    // event.
    return (await extractProvenKeys(event)).some((proven) => proven.hotPublicKey === hotPublicKey)
  }

  async #openUnder(type: ChatKeyType, payload: string): Promise<DecryptedPayload | null> {
    const opened = await this.deps.keyManager.openUnderAnyEpoch(this.chatId, type, payload)
    const newest = this.liveKeys.get(type)
    if (opened && (!newest || opened.key.version >= newest.version))
      this.liveKeys.set(type, opened.key)
    return opened
  }

  #decryptionError(type: ChatKeyType): Promise<Error> {
    return decryptionError(this.deps.keyManager, this.chatId, type)
  }

  #warn({ id }: TransportEnvelope, reason: string): void {
    console.warn(`[EnvelopeEncryption] Содержимое ${id} ${reason} (чат ${this.chatId})`)
  }
}

const isWrapped = (each: DecryptedEnvelope | WrappedEnvelope): each is WrappedEnvelope =>
  'keys' in each

async function withContent(
  metadata: ProtocolEvent,
  opening: Promise<EventContent | null>,
): Promise<DecryptedEnvelope> {
  try {
    const content = await opening
    return { metadata, content, contentBlind: !content }
  } catch (error) {
    return failed(metadata, error, 'Content decrypt failed')
  }
}

const failed = (
  metadata: Partial<ProtocolEvent>,
  error: unknown,
  otherwise: string,
): FailedEnvelope => ({
  metadata,
  content: null,
  contentBlind: false,
  error: errorMessageOf(error) ?? otherwise,
})

function contentOf(text: string): EventContent {
  const content = safeJsonParse(text)
  if (!isRecord(content)) throw new Error('Content parse failed')
  return content
}
