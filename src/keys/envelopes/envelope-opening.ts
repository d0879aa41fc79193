import { computeBlindKid } from '@/protocol/crypto/boxes'
import { isRecord, safeJsonParse } from '@/protocol/encoding'
import {
  type EventContent,
  isFullyBound,
  readEvent,
  sha256HexOfBytes,
  wrappedKeysOf,
} from '@/protocol/events/envelope'
import { errorMessageOf } from '@/base/errors'
import { provenKeysIn } from '@/protocol/events/genesis'
import { isContentSignature, verifyContentSig } from '@/protocol/crypto/signatures'
import type { ProtocolEvent, TransportEnvelope, WrappedKeyEntry } from '@/protocol/types'
import type { WrappedContent } from '../identity/access'
import type { ChatKeyManager } from '../epochs/chat-key-manager'
import { type ChatKeyRecord, ChatKeysMissingError } from '../epochs/chat-key-records'
import type { OpenedText } from '../epochs/epoch-seals'
import type { ChatKeyType, KeyPorts } from '../ports'

/** The identity that reads. Opens all contents of a batch in one call. */
export interface ContentRecipient {
  did: string
  open(requests: WrappedContent[]): Promise<(string | null)[]>
}

/** Whether the content of an event stays closed, because its sender is blocked. */
export type SenderBlockPredicate = (metadata: ProtocolEvent) => boolean

export interface OpenedEnvelope {
  metadata: ProtocolEvent
  content: EventContent | null
  /** There is content, but not for this reader. */
  contentBlind: boolean
  senderBlocked?: true
  error?: undefined
}

/** The metadata is there when only the content failed. */
export interface FailedEnvelope {
  metadata: Partial<ProtocolEvent>
  content: null
  contentBlind: false
  error: string
  /** No key of the chat opens it; one may still arrive. */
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

export interface OpeningContext {
  keyManager: ChatKeyManager
  keysAt: KeyPorts['keysAt']
}

/** Opens a payload with whichever key of the stream fits. */
export async function openWithAnyEpoch(
  keyManager: ChatKeyManager,
  chatId: string,
  type: ChatKeyType,
  payload: string,
): Promise<OpenedText> {
  const opened = await keyManager.openUnderAnyEpoch(chatId, type, payload)
  if (!opened) throw await whyClosed(keyManager, chatId, type)
  return opened
}

async function whyClosed(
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

/** An event whose content is for single readers. */
interface WrappedEnvelope {
  transport: TransportEnvelope
  metadata: ProtocolEvent
  payload: string
  keys: WrappedKeyEntry[]
  /** What the reader's own key gave. */
  text?: string | null | undefined
}

/** Envelopes of one chat that arrived together. Serves one call of `open`. */
export class EnvelopeBatch {
  /** The newest keys that opened something, by stream. */
  readonly liveKeys = new Map<ChatKeyType, ChatKeyRecord>()
  /** Present hot keys of senders: each seat is read once. */
  readonly #presentKeys = new Map<string, Promise<string[]>>()

  constructor(
    private readonly context: OpeningContext,
    private readonly chatId: string,
    private readonly recipient?: ContentRecipient,
    private readonly isBlocked: SenderBlockPredicate = () => false,
  ) {}

  /** One result for each envelope, in order. Fails only when the reader's keys cannot be used. */
  async open(transports: readonly TransportEnvelope[]): Promise<DecryptedEnvelope[]> {
    const opened = await Promise.all(transports.map((each) => this.#openShared(each)))
    await this.#unwrap(opened.filter(isWrapped))
    return Promise.all(opened.map((each) => this.#complete(each)))
  }

  /** Opens what the chat's keys open. */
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
    const keys = wrappedKeysOf(metadata)
    if (keys.length) return { transport, metadata, payload, keys }
    return withContent(metadata, this.#sharedContent(transport, metadata, payload))
  }

  async #metadataOf({ e }: TransportEnvelope): Promise<ProtocolEvent> {
    const opened = await this.#openUnder('meta', e)
    if (!opened) throw await this.#whyClosed('meta')
    const metadata = readEvent(safeJsonParse(opened.text))
    if (!metadata) throw new Error('Metadata parse failed')
    return metadata
  }

  /** Lets the reader open all that is addressed to them, in one call. */
  async #unwrap(wrapped: WrappedEnvelope[]): Promise<void> {
    const { recipient } = this
    if (!recipient) return
    const addressed: WrappedEnvelope[] = []
    const requests: WrappedContent[] = []
    for (const each of wrapped) {
      const { id: messageId } = each.transport
      const blindId = computeBlindKid(recipient.did, messageId)
      const entry = each.keys.find(({ d }) => d === blindId)
      if (entry) {
        addressed.push(each)
        requests.push({ messageId, entry, contentPayload: each.payload })
      } else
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
    if (typeof text !== 'string') return null
    const content = contentOf(text)
    await this.#verifyContentSignature(metadata, content, transport)
    return content
  }

  async #sharedContent(
    transport: TransportEnvelope,
    metadata: ProtocolEvent,
    payload: string,
  ): Promise<EventContent | null> {
    const opened = await this.#openUnder('content', payload)
    if (!opened) {
      const reason = await this.#whyClosed('content')
      if (!(reason instanceof ChatKeysMissingError)) throw reason
      this.#warn(transport, 'не открыть: нет ключа содержимого')
      return null
    }
    // Content hung on a signed event that has none would speak in its sender's name. Only events
    // older than the binding may lack the hash.
    const isExpected =
      metadata.ph === undefined
        ? !isFullyBound(metadata)
        : metadata.ph === sha256HexOfBytes(new Uint8Array(opened.bytes))
    if (!isExpected) throw new Error('Content hash mismatch: content was tampered with')
    return contentOf(opened.text)
  }

  /** Fails unless the sender's own hot key stands under the content. */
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
    const { keysAt } = this.context
    // After all times, only the present key counts: the log's earlier ones are asked for when it fails.
    const present = this.#presentKeys.get(did) ?? keysAt(this.chatId, did, Infinity)
    this.#presentKeys.set(did, present)
    const keys = await present
    // Without a seat there is no announced key to differ from.
    if (!keys.length || keys.includes(hotPublicKey)) return true
    if ((await keysAt(this.chatId, did, ts)).includes(hotPublicKey)) return true
    // Whoever comes back may have changed keys outside, and proves the new one in the join itself.
    return (await provenKeysIn(event)).some((proven) => proven.hotPublicKey === hotPublicKey)
  }

  async #openUnder(type: ChatKeyType, payload: string): Promise<OpenedText | null> {
    const opened = await this.context.keyManager.openUnderAnyEpoch(this.chatId, type, payload)
    const newest = this.liveKeys.get(type)
    if (opened && (!newest || opened.key.version >= newest.version))
      this.liveKeys.set(type, opened.key)
    return opened
  }

  #whyClosed(type: ChatKeyType): Promise<Error> {
    return whyClosed(this.context.keyManager, this.chatId, type)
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
