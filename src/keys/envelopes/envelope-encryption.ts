import { type MessageRecipient, wrapMessageKeys } from '@/protocol/crypto/boxes'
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
import type { HotKeyAccess } from '../identity/key-access'
import type { EpochPair } from '../epochs/chat-epochs'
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
} from './envelope-batch'
import { sealUnder } from '../epochs/epoch-seals'
import { getHotKeyAccess } from '../identity/key-source'
import { HotKeyPendingError, hotKeyPending } from '../identity/hot-key-pending'
import { type HotKeyLookup, keyPorts } from '../ports'
import type { ChatKeyType } from '../rows'
import { RecipientKeys, type RecipientSeat } from './recipient-keys'

export type { ContentRecipient, DecryptedEnvelope, OpenedEnvelope, SenderBlockPredicate }
export { EpochKeyUnknownError }

export interface EnvelopeEncryptOptions {
  /** DIDs that can read the content in enhanced (end-to-end) mode. */
  recipients?: readonly string[] | undefined
  /** The sending avatar. If omitted, the event is not signed. */
  avatarId?: string | undefined
  hotKeys?: HotKeyAccess | undefined
  /** The sender's current hot key, registered so that the sender can read their own messages. */
  hotKeyPublic?: string | undefined
  /** Id and timestamp of the envelope that will carry the event. */
  binding?: { id: string; ts: number } | undefined
  /** The keys to encrypt under, such as a new chat's. Defaults to the chat's current keys. */
  chatKeys?: EpochPair | undefined
}

export interface EnvelopeEncryptionDeps {
  pending: { has(chatId: string): boolean }
  keysAt: HotKeyLookup
}

/** Encrypts events into an envelope's metadata and content parts, and decrypts them again. */
export class EnvelopeEncryptionService {
  readonly publicKeys = new RecipientKeys()
  readonly #deps: EnvelopeEncryptionDeps

  constructor(
    readonly keyManager: ChatKeyManager = ChatKeyManager.getInstance(),
    private readonly ownHotKeys?: HotKeyAccess,
    deps: Partial<EnvelopeEncryptionDeps> = {},
  ) {
    this.#deps = {
      pending: hotKeyPending,
      keysAt: (...sender) => (keyPorts.get().keysAt ?? activeSeatKeys)(...sender),
      ...deps,
    }
  }

  get hotKeys(): HotKeyAccess {
    return this.ownHotKeys ?? getHotKeyAccess()
  }

  // ── Encryption ──

  /**
   * @param messageId id of the envelope that will carry the event; recipients use it to find their
   * wrapped key
   */
  encryptEnvelope(
    event: ProtocolEvent,
    chatId: string,
    mode: EncryptionMode,
    options: EnvelopeEncryptOptions = {},
    messageId = '',
  ): Promise<PackedEvent> {
    // Event types without content skip per-recipient keys. Otherwise every typing indicator and
    // file chunk would carry hundreds of them.
    return mode === 'enhanced' && isContentBearingType(event.T)
      ? this.encryptEnhanced(event, chatId, messageId, options)
      : this.encryptDualKey(event, chatId, options)
  }

  /** Encrypts an event with the chat's shared keys, so that anyone who has them can read it. */
  async encryptDualKey(
    event: ProtocolEvent,
    chatId: string,
    options: EnvelopeEncryptOptions = {},
  ): Promise<PackedEvent> {
    const { metadata, content } = splitEnvelope(event)
    const keys: { meta: ChatKeyRecord | null; content?: ChatKeyRecord } | null =
      options.chatKeys ??
      (content
        ? await this.keyManager.getSendingPair(chatId)
        : { meta: await this.keyManager.getCurrentMetaKey(chatId) })
    if (!keys?.meta) throw new Error('Dual keys not available for chat')

    const text = content && JSON.stringify(salted(content))
    const hashed = { ...metadata, ...(text && { ph: sha256Hex(text) }) }
    const [signed, contentPayload] = await Promise.all([
      this.#signed(hashed, chatId, options),
      text && keys.content && sealUnder(keys.content.key, text),
    ])
    return {
      encryptedPayload: await sealUnder(keys.meta.key, JSON.stringify(signed)),
      ...(contentPayload && { contentPayload }),
    }
  }

  /**
   * Encrypts the content for the given recipients only. Anyone with the chat's keys can still read
   * the metadata.
   */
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

    const metaKey = options.chatKeys?.meta ?? (await this.keyManager.getCurrentMetaKey(chatId))
    if (!metaKey) throw new Error('Meta key not available for chat')

    const split = splitEnvelope(event)
    const content = split.content && salted(split.content)
    if (content && !avatarId)
      throw new Error('Закрытый чат: содержимое без подписи автора не отправляется — нет hot-ключа')
    if (avatarId) this.#assertMaySign(chatId)
    const { hotKeys = this.hotKeys } = options
    // Sign first, so that the signing steps do not queue behind hundreds of key-wrapping
    // operations.
    const [messageKey, csg] = await Promise.all([
      generateChatKey(),
      content && avatarId ? hotKeys.signContent(avatarId, content) : undefined,
    ])
    const text = content && JSON.stringify(content)
    const [k, contentPayload] = await Promise.all([
      wrapMessageKeys(messageKey, readers, messageId),
      text ? sealUnder(messageKey, text) : undefined,
    ])
    // The content signature covers only some fields, and every reader holds the message key. The
    // hash keeps a reader from resealing other content under this metadata.
    const metadata = { ...split.metadata, ...(text && { csg, ph: sha256Hex(text) }), k }
    const signed = await this.#signed(metadata, chatId, options)
    return {
      encryptedPayload: await sealUnder(metaKey.key, JSON.stringify(signed)),
      ...(contentPayload && { contentPayload }),
    }
  }

  #readerOf(did: string, chatId: string): MessageRecipient {
    const publicKey = this.publicKeys.find(did, chatId)
    if (!publicKey) throw new Error(`No public key registered for ${did}`)
    return { did, publicKey }
  }

  /**
   * Binds the metadata to its envelope and signs it. Returns it unchanged if no avatar is given.
   */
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
    if (this.#deps.pending.has(chatId)) throw new HotKeyPendingError(chatId)
  }

  // ── Decryption ──

  /** Decrypts one envelope. Throws where `decryptBatch` would return an error result. */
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

  /**
   * Returns one result per envelope, in order. Rejects only if the recipient's keys are unusable.
   */
  async decryptBatch(
    transports: readonly TransportEnvelope[],
    chatId: string,
    recipient?: ContentRecipient,
    isBlocked?: SenderBlockPredicate,
  ): Promise<DecryptedEnvelope[]> {
    const { keysAt } = this.#deps
    const deps = { keyManager: this.keyManager, keysAt }
    const batch = new EnvelopeBatch(deps, chatId, recipient, isBlocked)
    const opened = await batch.open(transports)
    // Record the keys in use only after the batch, or keys that alternate within it would cause a
    // write each time.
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

  /** Returns the key, from any epoch, that decrypts a metadata part, or null if there is none. */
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

  // ── Recipient keys ──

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

  /**
   * Registers the public keys from a chat's seats. Returns the DIDs that have a usable key, in seat
   * order.
   */
  registerKeysFromIntroductions(
    seats: readonly RecipientSeat[],
    chatId: string,
  ): Promise<string[]> {
    return this.publicKeys.registerSeats(seats, chatId)
  }

  /** Returns null on success, or the error message if the key cannot be imported. */
  async importAndRegisterKey(did: string, keyText: string, label: string): Promise<string | null> {
    const failure = await this.publicKeys.register(did, keyText, 'settled')
    if (failure === null)
      console.log(`[EnvelopeEncryption] Registered ECDH public key for ${did} (${label})`)
    return failure
  }

  // ── Chat keys ──

  /** Generates a chat's first key pair unless it already has keys. */
  async initializeChatKeys(chatId: string): Promise<void> {
    if (!(await this.hasChatKey(chatId))) await this.keyManager.generateDualKeys(chatId)
  }

  async hasChatKey(chatId: string): Promise<boolean> {
    return (await this.keyManager.getCurrentMetaKey(chatId)) !== null
  }
}

/** Adds a random salt, so that identical contents do not produce identical hashes. */
const salted = (content: EventContent): EventContent => ({ ...content, sl: newContentSalt() })

let shared: EnvelopeEncryptionService | undefined

/** Returns the page-wide instance, creating it on first use. */
export const getEnvelopeEncryption = (): EnvelopeEncryptionService =>
  (shared ??= new EnvelopeEncryptionService())

export function resetEnvelopeEncryption(): void {
  shared = undefined
}

async function activeSeatKeys(chatId: string, did: string): Promise<string[]> {
  const db = keyPorts.get().database()
  const seats = await db.chatIntroductions.where({ avatarDid: did }).toArray()
  const seat = seats.find((each) => each.chatId === chatId && each.isActive)
  return seat?.hotPublicKey ? [seat.hotPublicKey] : []
}
