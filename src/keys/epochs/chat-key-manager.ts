import {
  commitEpoch,
  expireKeys,
  readCurrentPair,
  type EpochPair,
  selectKey,
  recordKeyUse,
  prepareEpoch,
  readSendingPair,
} from './chat-epochs'
import {
  exportEpoch,
  type ChatKeyPair,
  type ChatKeyRecord,
  ChatKeysMissingError,
  type EpochAnswer,
  exportRawKey,
  generateChatKey,
  importOfferedKey,
  sortNewestFirst,
  keyUsedInEpoch,
  materialFingerprint,
  newKeyRecord,
  nextEpochVersion,
  filterByKeyType,
  parseKeyExport,
  type PreparedEpoch,
  readExportedKey,
  readKeyForChat,
  toChatKeyRow,
  serializeKey,
  storedKeyId,
} from './chat-key-records'
import { ChatKeyring, type KeyCacheStats, type ExtraWrite } from './chat-keyring'
import { restoreEpochChain, type SealedEpochLink } from './epoch-links'
import { type DecryptedPayload, openUnder, sealUnder } from './epoch-seals'
import {
  askFingerprints,
  epochFingerprints,
  type EpochMaterials,
  epochMaterials,
  hasKeyMaterial,
  materialOpensAny,
} from './key-materials'
import { assertKeySharingConfirmed, type KeySharingOptions } from './key-sharing'
import { keyPorts } from '../ports'
import type { ChatKeyRow, ChatKeyType, KeyDatabase } from '../rows'

export interface ChatCreator {
  id: string
  name: string
  did?: string
}

export interface CreatedChatInfo {
  id: string
  name: string
  securityMode: 'basic' | 'enhanced'
  createdBy: ChatCreator
  participants: string[]
}

export interface FoundingOptions {
  isSystem?: boolean
  /** The result of `prepareFirstEpoch`. Defaults to new keys. */
  keys?: EpochPair
  /** Runs after the chat's row is added, in the same transaction. */
  extraWrite?: ExtraWrite
}

/** An exported key, as a JSON string or already parsed. */
type Exported = string | object

/**
 * Manages the keys of all chats: selection for encryption and decryption, rotation, import and
 * export.
 */
export class ChatKeyManager {
  private static instance: ChatKeyManager | undefined

  readonly storedKeyId = storedKeyId
  readonly materialFingerprint = materialFingerprint
  readonly materialOpensAny = materialOpensAny
  readonly nextEpochVersion = nextEpochVersion
  readonly serializeKey = serializeKey
  readonly exportRawKey = exportRawKey
  readonly exportEpoch = exportEpoch
  readonly sealUnder = sealUnder
  readonly openUnder = openUnder

  private readonly keyrings = new Map<string, ChatKeyring>()
  private readonly stats: KeyCacheStats = { hits: 0, misses: 0, imports: 0, importTimeMs: 0 }

  constructor(private readonly database: KeyDatabase = keyPorts.get().database()) {}

  /** Returns the page-wide instance. `database` is used only by the first call. */
  static getInstance(database?: KeyDatabase): ChatKeyManager {
    return (this.instance ??= new ChatKeyManager(database))
  }

  static resetInstance(): void {
    this.instance?.forgetAll()
    this.instance = undefined
  }

  // ── Caches ──

  /**
   * Drops a chat's cached keys. Call it after writing or deleting key rows without this manager.
   */
  invalidateChat(chatId: string): void {
    this.keyrings.get(chatId)?.forget()
  }

  invalidateKey(chatId: string, keyId: string): void {
    this.keyrings.get(chatId)?.forgetChain(keyId)
  }

  invalidateL1Cache(chatId?: string): void {
    if (chatId !== undefined) this.keyrings.get(chatId)?.forgetChain()
    else for (const keyring of this.keyrings.values()) keyring.forgetChain()
  }

  /**
   * Refreshes the caches for keys that another tab may have stored, or for all keys if no ids are
   * given.
   */
  noteStored(keyIds?: readonly string[]): void {
    for (const keyring of this.keyrings.values()) keyring.noteStored(keyIds)
  }

  invalidateAll(): void {
    const { cacheSize } = this.getCacheStats()
    this.forgetAll()
    if (cacheSize) console.log(`[ChatKeyManager] Cleared ${cacheSize} cached keys`)
  }

  getCacheStats(): KeyCacheStats & { cacheSize: number } {
    let cacheSize = 0
    for (const { handleCount } of this.keyrings.values()) cacheSize += handleCount
    return { ...this.stats, cacheSize }
  }

  resetCacheStats(): void {
    Object.assign(this.stats, { hits: 0, misses: 0, imports: 0, importTimeMs: 0 })
  }

  // ── Reading ──

  /**
   * Returns all of a chat's keys, newest epoch first. The array is shared, so copy it before
   * modifying it.
   */
  getChatKeyChain(chatId: string): Promise<readonly ChatKeyRecord[]> {
    return this.keyring(chatId).read()
  }

  getCurrentMetaKey(chatId: string): Promise<ChatKeyRecord | null> {
    return selectKey(this.keyring(chatId), 'meta')
  }

  getCurrentContentKey(chatId: string): Promise<ChatKeyRecord | null> {
    return selectKey(this.keyring(chatId), 'content')
  }

  getCurrentKeyByType(chatId: string, type: ChatKeyType): Promise<ChatKeyRecord | null> {
    return selectKey(this.keyring(chatId), type)
  }

  /** Returns the key to use for an epoch, or the current key if `version` is 0. */
  getCurrentKeyOfVersion(
    chatId: string,
    type: ChatKeyType,
    version: number,
  ): Promise<ChatKeyRecord | null> {
    return selectKey(this.keyring(chatId), type, version)
  }

  /** Returns the key pair that outgoing events with content are encrypted with. */
  getSendingPair(chatId: string): Promise<EpochPair | null> {
    return readSendingPair(this.keyring(chatId))
  }

  async getKeyByVersion(chatId: string, version: number): Promise<ChatKeyRecord | null> {
    const chain = await this.getChatKeyChain(chatId)
    return chain.find((key) => key.version === version) ?? null
  }

  async getMetaKeyOfVersion(chatId: string, version: number): Promise<ChatKeyRecord | undefined> {
    return filterByKeyType(await this.getChatKeyChain(chatId), 'meta').find(
      (key) => key.version === version,
    )
  }

  /** Whether any key of this type is stored for the epoch. */
  async hasStreamEpoch(chatId: string, version: number, type: ChatKeyType): Promise<boolean> {
    const chain = await this.getChatKeyChain(chatId)
    return chain.some((key) => key.keyType === type && key.version === version)
  }

  async hasExactEpoch(exported: Exported): Promise<boolean> {
    const { chatId, keyType, version, jwk } = readExportedKey(exported)
    const chain = await this.getChatKeyChain(String(chatId))
    return chain.some(({ id }) => id === storedKeyId(String(chatId), keyType, version, jwk))
  }

  /** Returns the secret for a new event's id, or undefined if the chat's keys were not read yet. */
  peekEventIdSecret(chatId: string): string | undefined {
    return this.keyrings.get(chatId)?.currentIdSecret
  }

  /** Returns the secrets that the ids of a chat's events may be derived from, by key id. */
  getEventIdSecrets(chatId: string): Promise<Map<string, string>> {
    return this.keyring(chatId).readIdSecrets()
  }

  /** Records that a key decrypted incoming traffic, which may make it the current key. */
  noteOpenedEpoch(chatId: string, type: ChatKeyType, keyId: string): Promise<void> {
    return recordKeyUse(this.keyring(chatId), type, keyId)
  }

  // ── Generation and rotation ──

  /** Generates and stores a chat's first metadata and content keys. */
  async generateDualKeys(chatId: string): Promise<ChatKeyPair<ChatKeyRecord>> {
    if (await this.getCurrentMetaKey(chatId))
      console.warn(
        '[ChatKeyManager] у чата уже есть пара ключей, выпускается вторая той же эпохи:',
        chatId,
      )
    const { meta: metaKey, content: contentKey } = await this.prepareFirstEpoch(chatId)
    await this.keyring(chatId).save([metaKey, contentKey])
    return { metaKey, contentKey }
  }

  /** Generates a new chat's keys without storing them. */
  async prepareFirstEpoch(chatId: string): Promise<EpochPair> {
    return {
      meta: await freshKey(chatId, 'meta', 1),
      content: await freshKey(chatId, 'content', 1),
    }
  }

  async generateKeyOfType(
    chatId: string,
    type: ChatKeyType,
    version: number,
  ): Promise<ChatKeyRecord> {
    const key = await freshKey(chatId, type, version)
    await this.keyring(chatId).save([key])
    return key
  }

  /** Generates the next epoch's keys without storing them. */
  prepareEpoch(chatId: string): Promise<PreparedEpoch> {
    return prepareEpoch(this.keyring(chatId))
  }

  commitEpoch(chatId: string, epoch: PreparedEpoch, extraWrite?: ExtraWrite): Promise<void> {
    return commitEpoch(this.keyring(chatId), epoch, extraWrite)
  }

  /** Stops using the given exported keys for sending. They still decrypt. */
  expireKeys(chatId: string, keyTexts: readonly string[]): Promise<void> {
    return expireKeys(this.keyring(chatId), keyTexts)
  }

  /**
   * Decrypts an envelope part with whichever epoch's key fits, and returns the text and that key.
   * Returns null if none fits; throws if the input is malformed.
   */
  openUnderAnyEpoch(
    chatId: string,
    type: ChatKeyType,
    sealed: string,
  ): Promise<DecryptedPayload | null> {
    return this.keyring(chatId).open(type, sealed)
  }

  async openUnderAnyContent(chatId: string, sealed: string): Promise<string | null> {
    const opened = await this.openUnderAnyEpoch(chatId, 'content', sealed).catch(() => null)
    return opened && opened.text
  }

  /**
   * Imports the older keys that can be reached through epoch links. Returns how many were added.
   */
  restoreEpochChain(chatId: string, links: readonly SealedEpochLink[]): Promise<number> {
    return restoreEpochChain(this.keyring(chatId), links)
  }

  createBasicChat(
    name: string,
    founder: ChatCreator,
    chatId: string,
    options?: FoundingOptions,
  ): Promise<CreatedChatInfo> {
    return this.foundChat('basic', name, founder, chatId, options)
  }

  createEnhancedChat(
    name: string,
    founder: ChatCreator,
    chatId: string,
    options?: FoundingOptions,
  ): Promise<CreatedChatInfo> {
    return this.foundChat('enhanced', name, founder, chatId, options)
  }

  // ── Import. A key whose chat id differs from `chatId` is always rejected. ──

  /** Imports and stores a key. `type` is used only if the exported key does not specify one. */
  async importChatKey(
    chatId: string,
    exported: Exported,
    type: ChatKeyType = 'meta',
    reason?: string,
  ): Promise<ChatKeyRecord> {
    const offered = await importOfferedKey(chatId, readKeyForChat(chatId, exported, type))
    const key = { ...offered, ...(reason && { reason }) }
    await this.keyring(chatId).save([key])
    return key
  }

  /** Stores keys of the chat whose records have been changed. */
  updateKeys(chatId: string, keys: readonly ChatKeyRecord[]): Promise<void> {
    return this.keyring(chatId).save(keys)
  }

  async importDualKeys(
    chatId: string,
    metaText: Exported,
    contentText?: Exported,
  ): Promise<{ metaKey: ChatKeyRecord; contentKey?: ChatKeyRecord }> {
    const metaKey = await importOfferedKey(chatId, readKeyForChat(chatId, metaText, 'meta'))
    const contentKey =
      contentText &&
      (await importOfferedKey(chatId, readKeyForChat(chatId, contentText, 'content')))
    await this.keyring(chatId).save(contentKey ? [metaKey, contentKey] : [metaKey])
    return { metaKey, ...(contentKey && { contentKey }) }
  }

  /**
   * Imports the keys that are not stored yet, and returns whether there were any. With
   * `keepCurrent`, only epochs older than the current one are imported, so the sending keys do not
   * change.
   */
  async importMissingDualKeys(
    chatId: string,
    metaText?: string,
    contentText?: string,
    { keepCurrent = false }: { keepCurrent?: boolean } = {},
  ): Promise<boolean> {
    const missing: ChatKeyRecord[] = []
    for (const [text, type] of [
      [metaText, 'meta'],
      [contentText, 'content'],
    ] as const) {
      if (!text) continue
      const offered = readKeyForChat(chatId, { version: 1, ...parseKeyExport(text) }, type)
      const { keyType, version, jwk } = offered
      if (await this.hasKeyMaterial(chatId, keyType, version, jwk.k)) continue
      const current = keepCurrent && (await this.getCurrentKeyByType(chatId, keyType))
      if (current && version >= current.version) continue
      missing.push(await importOfferedKey(chatId, offered))
    }
    if (missing.length > 0) await this.keyring(chatId).save(missing)
    return missing.length > 0
  }

  hasKeyMaterial(
    chatId: string,
    type: ChatKeyType,
    version: number,
    k: string | undefined,
  ): Promise<boolean> {
    return hasKeyMaterial(this.database, chatId, type, version, k)
  }

  async importKeyChain(chatId: string, keyTexts: readonly string[]): Promise<number> {
    let taken = 0
    for (const text of keyTexts)
      try {
        await this.importChatKey(chatId, text)
        taken++
      } catch (error) {
        console.warn('[ChatKeyManager] Эпоха ключа не принята:', error)
      }
    return taken
  }

  /**
   * Converts a key from an account file to a row. The caller stores it along with the rest of the
   * file.
   */
  async importedKeyRecord(
    chatId: string,
    entry: Exported,
    type: ChatKeyType = 'meta',
  ): Promise<ChatKeyRow> {
    const record = parseKeyExport(entry)
    if (!record.chatId) throw new Error('ключ из файла учётки не записан: в записи нет chatId')
    return toChatKeyRow(await importOfferedKey(chatId, readKeyForChat(chatId, record, type)))
  }

  // ── Export ──

  async exportDualKeys(chatId: string, options: KeySharingOptions): Promise<ChatKeyPair<string>> {
    assertKeySharingConfirmed(options)
    const pair = await readCurrentPair(this.keyring(chatId))
    if (!pair) throw new ChatKeysMissingError(chatId, 'Dual keys not found for chat')
    const [metaKey, contentKey] = await Promise.all([pair.meta, pair.content].map(serializeKey))
    return { metaKey: metaKey!, contentKey: contentKey! }
  }

  async exportChatKey(key: ChatKeyRecord, options: KeySharingOptions): Promise<string> {
    assertKeySharingConfirmed(options)
    return serializeKey(key)
  }

  /** Exports all of a chat's keys: content keys before metadata keys, oldest epoch first. */
  async exportKeyChain(chatId: string, options: KeySharingOptions): Promise<string[]> {
    assertKeySharingConfirmed(options)
    const oldestFirst = sortNewestFirst(await this.getChatKeyChain(chatId)).reverse()
    const sorted = [
      ...filterByKeyType(oldestFirst, 'content'),
      ...filterByKeyType(oldestFirst, 'meta'),
    ]
    return Promise.all(sorted.map(serializeKey))
  }

  /** Exports the key that the chat used in the given epoch. */
  async exportStreamKey(
    chatId: string,
    version: number,
    type: ChatKeyType,
  ): Promise<string | undefined> {
    const key = keyUsedInEpoch(await this.getChatKeyChain(chatId), type, version)
    return key && serializeKey(key)
  }

  async currentEpochForAnswer(chatId: string): Promise<EpochAnswer | null> {
    const pair = await readCurrentPair(this.keyring(chatId))
    return pair && exportEpoch(pair.meta, pair.content)
  }

  epochExportOfVersion(chatId: string, version: number): Promise<EpochAnswer | null> {
    return this.epochExportOfVersions(chatId, version, version)
  }

  async epochExportOfVersions(
    chatId: string,
    metaVersion: number,
    contentVersion: number,
  ): Promise<EpochAnswer | null> {
    const chain = await this.getChatKeyChain(chatId)
    const meta = keyUsedInEpoch(chain, 'meta', metaVersion)
    const content = keyUsedInEpoch(chain, 'content', contentVersion)
    return meta && content ? exportEpoch(meta, content) : null
  }

  askFingerprints(chatId: string): Promise<string[]> {
    return askFingerprints(this.database, chatId)
  }

  epochFingerprints(chatId: string, type?: ChatKeyType): Promise<string[]> {
    return epochFingerprints(this.database, chatId, type)
  }

  epochMaterials(chatId: string, keyText: string, countsGiven?: boolean): Promise<EpochMaterials> {
    return epochMaterials(this.database, chatId, keyText, countsGiven)
  }

  private keyring(chatId: string): ChatKeyring {
    let keyring = this.keyrings.get(chatId)
    if (!keyring) {
      keyring = new ChatKeyring(this.database, chatId, this.stats)
      this.keyrings.set(chatId, keyring)
    }
    return keyring
  }

  private forgetAll(): void {
    for (const keyring of this.keyrings.values()) keyring.forget()
  }

  private async foundChat(
    securityMode: CreatedChatInfo['securityMode'],
    name: string,
    founder: ChatCreator,
    chatId: string,
    { isSystem = false, keys, extraWrite }: FoundingOptions = {},
  ): Promise<CreatedChatInfo> {
    console.log(`[ChatKeyManager] Creating ${securityMode} chat:`, chatId)
    const { meta, content } = keys ?? (await this.prepareFirstEpoch(chatId))
    const { chats } = this.database
    const now = new Date()
    const chat = {
      id: chatId,
      name,
      type: 'group',
      createdBy: founder.id,
      createdAt: now,
      lastActivity: now,
      unreadCount: 0,
      participantAvatarId: founder.id,
      isArchived: false,
      isPinned: false,
      encryptionMode: securityMode,
      ...(isSystem && { isSystem }),
    } as const
    await this.keyring(chatId).save([meta, content], {
      tables: [chats, ...(extraWrite?.tables ?? [])],
      async write() {
        await chats.add(chat)
        await extraWrite?.write()
      },
    })
    console.log('[ChatKeyManager] Chat created successfully:', chatId)
    return {
      id: chatId,
      name,
      securityMode,
      createdBy: founder,
      participants: [founder.did ?? founder.id],
    }
  }
}

const freshKey = async (chatId: string, type: ChatKeyType, version: number) =>
  newKeyRecord(chatId, type, version, await generateChatKey(), 'current-user')
