import { type MessageReader, wrapMessageKeys } from '@/protocol/crypto/boxes'
import { isContentBearingType } from '@/protocol/codes'
import { safeJsonParse, sha256Hex } from '@/protocol/encoding'
import {
  bindEnvelope,
  type EventContent,
  type PackedEvent,
  readEvent,
  splitEnvelope,
} from '@/protocol/events/envelope'
import { newContentSalt } from '@/protocol/crypto/payloads'
import type { EncryptionMode, ProtocolEvent, TransportEnvelope } from '@/protocol/types'
import type { HotKeyAccess } from '../identity/access'
import { ChatKeyManager } from '../epochs/chat-key-manager'
import { type ChatKeyRecord, generateChatKey } from '../epochs/chat-key-records'
import {
  type ContentRecipient,
  type DecryptedEnvelope,
  EnvelopeBatch,
  EpochKeyUnknownError,
  type OpenedEnvelope,
  openWithAnyEpoch,
  type SenderBlockPredicate,
} from './envelope-opening'
import { sealUnder } from '../epochs/epoch-seals'
import { getHotKeyAccess } from '../identity/holder'
import { HotKeyPendingError, hotKeyPending } from '../identity/hot-key-pending'
import { type ChatKeyType, type KeyPorts, keyPorts } from '../ports'
import { RecipientKeys, type RecipientSeat } from './recipient-keys'

export type { ContentRecipient, DecryptedEnvelope, OpenedEnvelope, SenderBlockPredicate }
export { EpochKeyUnknownError }

export interface EnvelopeEncryptOptions {
  /** Who can read the content of an end-to-end encrypted event. */
  recipients?: readonly string[] | undefined
  /** The identity that speaks. Without it nothing is signed. */
  avatarId?: string | undefined
  hotKeys?: HotKeyAccess | undefined
  /** The identity's current hot key, so that it can read its own messages. */
  hotKeyPublic?: string | undefined
  /** Id and time of the envelope that will carry the event. */
  binding?: { id: string; ts: number } | undefined
}

export interface EnvelopeEncryptionSurroundings {
  pending: { has(chatId: string): boolean }
  keysAt: KeyPorts['keysAt']
}

/** Turns events into the sealed parts of an envelope, and back. */
export class EnvelopeEncryptionService {
  readonly publicKeys = new RecipientKeys()
  readonly #surroundings: EnvelopeEncryptionSurroundings

  constructor(
    readonly keyManager: ChatKeyManager = ChatKeyManager.getInstance(),
    private readonly ownHotKeys?: HotKeyAccess,
    surroundings: Partial<EnvelopeEncryptionSurroundings> = {},
  ) {
    this.#surroundings = {
      pending: hotKeyPending,
      keysAt: (...sender) => keyPorts().keysAt(...sender),
      ...surroundings,
    }
  }

  get hotKeys(): HotKeyAccess {
    return this.ownHotKeys ?? getHotKeyAccess()
  }

  // ── Sealing ──

  /** @param messageId id of the envelope that will carry the event: readers find their key by it */
  encryptEnvelope(
    event: ProtocolEvent,
    chatId: string,
    mode: EncryptionMode,
    options: EnvelopeEncryptOptions = {},
    messageId = '',
  ): Promise<PackedEvent> {
    // What has no content needs no readers' keys: typing signs and file chunks would carry hundreds.
    return mode === 'enhanced' && isContentBearingType(event.T)
      ? this.encryptEnhanced(event, chatId, messageId, options)
      : this.encryptDualKey(event, chatId, options)
  }

  /** Seals for everybody who holds the chat's keys. */
  async encryptDualKey(
    event: ProtocolEvent,
    chatId: string,
    options: EnvelopeEncryptOptions = {},
  ): Promise<PackedEvent> {
    const { metadata, content } = splitEnvelope(event)
    const keys: { meta: ChatKeyRecord | null; content?: ChatKeyRecord } | null = content
      ? await this.keyManager.getSendingPair(chatId)
      : { meta: await this.keyManager.getCurrentMetaKey(chatId) }
    if (!keys?.meta) throw new Error('Dual keys not available for chat')

    const text = content && JSON.stringify(salted(content))
    const hashed = { ...metadata, ...(text && { ph: sha256Hex(text) }) }
    const signed = await this.#signed(hashed, chatId, options)
    return {
      encryptedPayload: await sealUnder(keys.meta.key, JSON.stringify(signed)),
      ...(text && keys.content && { contentPayload: await sealUnder(keys.content.key, text) }),
    }
  }

  /** Seals the content for the given recipients only. Holders of the chat's keys see who wrote when. */
  async encryptEnhanced(
    event: ProtocolEvent,
    chatId: string,
    messageId: string,
    options: EnvelopeEncryptOptions = {},
  ): Promise<PackedEvent> {
    const { recipients, avatarId, hotKeyPublic } = options
    if (!recipients?.length) throw new Error('Recipients required for enhanced mode')
    if (hotKeyPublic) {
      const failure = await this.publicKeys.register(event.S, hotKeyPublic, 'settled', chatId)
      if (failure) console.warn('[EnvelopeEncryption] Failed to register sender key:', failure)
    }
    const readers = recipients.map((did) => this.#readerOf(did, chatId))

    const metaKey = await this.keyManager.getCurrentMetaKey(chatId)
    if (!metaKey) throw new Error('Meta key not available for chat')

    const split = splitEnvelope(event)
    const content = split.content && salted(split.content)
    if (content && !avatarId)
      throw new Error('Закрытый чат: содержимое без подписи автора не отправляется — нет hot-ключа')
    if (avatarId) this.#assertMaySign(chatId)
    const { hotKeys = this.hotKeys } = options
    // Signed before the keys are wrapped: behind hundreds of those, each step would wait its turn.
    const [messageKey, csg] = await Promise.all([
      generateChatKey(),
      content && avatarId ? hotKeys.signContent(avatarId, content) : undefined,
    ])
    const [k, contentPayload] = await Promise.all([
      wrapMessageKeys(messageKey, readers, messageId),
      content ? sealUnder(messageKey, JSON.stringify(content)) : undefined,
    ])
    const metadata = { ...split.metadata, ...(csg && { csg }), k }
    const signed = await this.#signed(metadata, chatId, options)
    return {
      encryptedPayload: await sealUnder(metaKey.key, JSON.stringify(signed)),
      ...(contentPayload && { contentPayload }),
    }
  }

  #readerOf(did: string, chatId: string): MessageReader {
    const publicKey = this.publicKeys.find(did, chatId)
    if (!publicKey) throw new Error(`No public key registered for ${did}`)
    return { did, publicKey }
  }

  /** Binds the metadata to its envelope and signs it, when an identity speaks. */
  async #signed(
    metadata: ProtocolEvent,
    chatId: string,
    { avatarId, hotKeys = this.hotKeys, binding }: EnvelopeEncryptOptions,
  ): Promise<ProtocolEvent> {
    if (!avatarId) return metadata
    this.#assertMaySign(chatId)
    const bound = binding ? bindEnvelope(metadata, { chatId, ...binding }) : metadata
    return { ...bound, sig: await hotKeys.signMetadata(avatarId, bound) }
  }

  #assertMaySign(chatId: string): void {
    if (this.#surroundings.pending.has(chatId)) throw new HotKeyPendingError(chatId)
  }

  // ── Opening ──

  /** One envelope. Fails where a batch tells an error. */
  async decryptEnvelope(
    transport: TransportEnvelope,
    chatId: string,
    recipient?: ContentRecipient,
    isBlocked?: SenderBlockPredicate,
  ): Promise<OpenedEnvelope> {
    const [opened] = await this.decryptBatch([transport], chatId, recipient, isBlocked)
    if (opened!.error === undefined) return opened!
    if (opened!.epochKeyUnknown) throw new EpochKeyUnknownError(chatId, transport.id)
    throw new Error(opened!.error)
  }

  /** One result for each envelope, in order. Fails only when the recipient's keys cannot be used. */
  async decryptBatch(
    transports: readonly TransportEnvelope[],
    chatId: string,
    recipient?: ContentRecipient,
    isBlocked?: SenderBlockPredicate,
  ): Promise<DecryptedEnvelope[]> {
    const { keysAt } = this.#surroundings
    const context = { keyManager: this.keyManager, keysAt }
    const batch = new EnvelopeBatch(context, chatId, recipient, isBlocked)
    const opened = await batch.open(transports)
    // Only now: keys that take turns within a batch would each be written down.
    for (const [type, { id }] of batch.liveKeys) this.noteLiveEpoch(chatId, type, id)
    return opened
  }

  async decryptMetadataAnyEpoch(
    { e }: Pick<TransportEnvelope, 'e'>,
    chatId: string,
  ): Promise<ProtocolEvent> {
    const metadata = readEvent(safeJsonParse(await this.decryptWithAnyEpoch(e, chatId, 'meta')))
    if (!metadata) throw new Error('Metadata decryption failed for every key epoch')
    return metadata
  }

  async decryptWithAnyEpoch(payload: string, chatId: string, type: ChatKeyType): Promise<string> {
    const { key, text } = await openWithAnyEpoch(this.keyManager, chatId, type, payload)
    this.noteLiveEpoch(chatId, type, key.id)
    return text
  }

  async opensMetadata({ e }: Pick<TransportEnvelope, 'e'>, chatId: string): Promise<boolean> {
    return this.decryptWithAnyEpoch(e, chatId, 'meta').then(
      () => true,
      () => false,
    )
  }

  /** The key that opens a sealed metadata part, old ones included. */
  async epochThatOpens(chatId: string, payload: string): Promise<ChatKeyRecord | null> {
    return (await this.keyManager.openUnderAnyEpoch(chatId, 'meta', payload))?.key ?? null
  }

  async contentEpochThatOpens(chatId: string, payload: string): Promise<ChatKeyRecord | null> {
    return (await this.keyManager.openUnderAnyEpoch(chatId, 'content', payload))?.key ?? null
  }

  noteLiveEpoch(chatId: string, type: ChatKeyType, keyId: string): void {
    this.keyManager.noteOpenedEpoch(chatId, type, keyId).catch((error: unknown) => {
      console.warn('[EnvelopeEncryption] отметка живой эпохи не записана:', error)
    })
  }

  // ── Whom content is sealed for ──

  registerPublicKey(did: string, key: CryptoKey): void {
    this.publicKeys.set(did, key)
  }

  hasPublicKey(did: string): boolean {
    return this.publicKeys.has(did)
  }

  registerKeysFromJoin(event: ProtocolEvent): Promise<void> {
    return this.publicKeys.registerJoin(event)
  }

  registerKeysFromInvite(event: ProtocolEvent): Promise<void> {
    return this.publicKeys.registerInvite(event)
  }

  /** Takes the keys of a chat's seats. Answers who can be written to, in the order of the seats. */
  registerKeysFromIntroductions(
    seats: readonly RecipientSeat[],
    chatId: string,
  ): Promise<string[]> {
    return this.publicKeys.registerSeats(seats, chatId)
  }

  /** Answers why the key could not be read, or null. */
  async importAndRegisterKey(did: string, keyText: string, label: string): Promise<string | null> {
    const failure = await this.publicKeys.register(did, keyText, 'settled')
    if (failure === null)
      console.log(`[EnvelopeEncryption] Registered ECDH public key for ${did} (${label})`)
    return failure
  }

  // ── The chat's keys ──

  /** Makes a chat's first keys, unless it has some. */
  async initializeChatKeys(chatId: string): Promise<void> {
    if (!(await this.hasChatKey(chatId))) await this.keyManager.generateDualKeys(chatId)
  }

  async hasChatKey(chatId: string): Promise<boolean> {
    return (await this.keyManager.getCurrentMetaKey(chatId)) !== null
  }
}

/** Equal contents must not look equal. */
const salted = (content: EventContent): EventContent => ({ ...content, sl: newContentSalt() })

let shared: EnvelopeEncryptionService | undefined

/** The page's own. */
export const getEnvelopeEncryption = (): EnvelopeEncryptionService =>
  (shared ??= new EnvelopeEncryptionService())

export function resetEnvelopeEncryption(): void {
  shared = undefined
}
