import {
  commitEpoch,
  currentPair,
  type EpochPair,
  keyInUse,
  noteOpened,
  prepareEpoch,
  sendingPair,
} from './chat-epochs'
import {
  answerOf,
  type ChatKeyRecord,
  ChatKeysMissingError,
  type EpochAnswer,
  exportRawKey,
  generateChatKey,
  importedRecord,
  inChainOrder,
  keyOfEpoch,
  materialFingerprint,
  newKeyRecord,
  nextEpochVersion,
  ofType,
  parseExport,
  type PreparedEpoch,
  readExportedKey,
  readKeyFor,
  rowOf,
  serializeKey,
  storedKeyId,
} from './chat-key-records'
import { ChatKeyring, type KeyCacheStats, type WrittenBeside } from './chat-keyring'
import { restoreEpochChain, type SealedEpochLink } from './epoch-links'
import { type OpenedText, openUnder, sealUnder } from './epoch-seals'
import {
  askFingerprints,
  epochFingerprints,
  type EpochMaterials,
  epochMaterials,
  hasKeyMaterial,
  materialOpensAny,
} from './key-materials'
import { assertKeySharingConfirmed, type KeySharingOptions } from './key-sharing'
import { type ChatKeyRow, type ChatKeyType, type KeyDatabase, keyPorts } from '../ports'

export interface KeyPair<Key> {
  metaKey: Key
  contentKey: Key
}

export interface ChatFounder {
  id: string
  name: string
  did?: string
}

export interface FoundedChat {
  id: string
  name: string
  securityMode: 'basic' | 'enhanced'
  createdBy: ChatFounder
  participants: string[]
}

/** Exported keys come as JSON text, or parsed already. */
type Exported = string | object

/** The keys of every chat: which to seal with, which open, how they change and are handed over. */
export class ChatKeyManager {
  private static instance: ChatKeyManager | undefined

  readonly storedKeyId = storedKeyId
  readonly materialFingerprint = materialFingerprint
  readonly materialOpensAny = materialOpensAny
  readonly nextEpochVersion = nextEpochVersion
  readonly serializeKey = serializeKey
  readonly exportRawKey = exportRawKey
  readonly answerOf = answerOf
  readonly sealUnder = sealUnder
  readonly openUnder = openUnder

  private readonly keyrings = new Map<string, ChatKeyring>()
  private readonly stats: KeyCacheStats = { hits: 0, misses: 0, imports: 0, importTimeMs: 0 }

  constructor(private readonly database: KeyDatabase = keyPorts().database()) {}

  /** The page's own. Only the first call's database counts. */
  static getInstance(database?: KeyDatabase): ChatKeyManager {
    return (this.instance ??= new ChatKeyManager(database))
  }

  static resetInstance(): void {
    this.instance?.forgetAll()
    this.instance = undefined
  }

  // ── Caches ──

  /** For whoever wrote or erased a chat's key rows without this manager. */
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

  /** For keys that another tab may have stored. Without ids, that can be any. */
  noteStored(keyIds?: readonly string[]): void {
    for (const keyring of this.keyrings.values()) keyring.noteStored(keyIds)
  }

  invalidateAll(): void {
    const { cacheSize } = this.getCacheStats()
    this.forgetAll()
    if (cacheSize) console.log(`[ChatKeyManager] Cleared ${cacheSize} cached keys`)
  }

  async clearCache(): Promise<void> {
    this.forgetAll()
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

  /** Every key of a chat, newest epoch first. The list is shared: copy it before a change. */
  getChatKeyChain(chatId: string): Promise<readonly ChatKeyRecord[]> {
    return this.keyring(chatId).read()
  }

  getCurrentMetaKey(chatId: string): Promise<ChatKeyRecord | null> {
    return keyInUse(this.keyring(chatId), 'meta')
  }

  getCurrentContentKey(chatId: string): Promise<ChatKeyRecord | null> {
    return keyInUse(this.keyring(chatId), 'content')
  }

  getCurrentKeyByType(chatId: string, type: ChatKeyType): Promise<ChatKeyRecord | null> {
    return keyInUse(this.keyring(chatId), type)
  }

  /** Version 0 asks for the current key. */
  getCurrentKeyOfVersion(
    chatId: string,
    type: ChatKeyType,
    version: number,
  ): Promise<ChatKeyRecord | null> {
    return keyInUse(this.keyring(chatId), type, version)
  }

  /** What new content is sealed with. */
  getSendingPair(chatId: string): Promise<EpochPair | null> {
    return sendingPair(this.keyring(chatId))
  }

  async getKeyByVersion(chatId: string, version: number): Promise<ChatKeyRecord | null> {
    const chain = await this.getChatKeyChain(chatId)
    return chain.find((key) => key.version === version) ?? null
  }

  async getMetaKeyOfVersion(chatId: string, version: number): Promise<ChatKeyRecord | undefined> {
    return ofType(await this.getChatKeyChain(chatId), 'meta').find((key) => key.version === version)
  }

  /** Whether some key of this epoch is there, whatever its material. */
  async hasStreamEpoch(chatId: string, version: number, type: ChatKeyType): Promise<boolean> {
    const chain = await this.getChatKeyChain(chatId)
    return chain.some((key) => key.keyType === type && key.version === version)
  }

  async hasExactEpoch(exported: Exported): Promise<boolean> {
    const { chatId, keyType, version, jwk } = readExportedKey(exported)
    const chain = await this.getChatKeyChain(String(chatId))
    return chain.some(({ id }) => id === storedKeyId(String(chatId), keyType, version, jwk))
  }

  /** Tells that a key opened incoming traffic, which may make it the current one. */
  noteOpenedEpoch(chatId: string, type: ChatKeyType, keyId: string): Promise<void> {
    return noteOpened(this.keyring(chatId), type, keyId)
  }

  // ── Making and changing ──

  /** A chat's first pair. */
  async generateDualKeys(chatId: string): Promise<KeyPair<ChatKeyRecord>> {
    if (await this.getCurrentMetaKey(chatId))
      console.warn(
        '[ChatKeyManager] у чата уже есть пара ключей, выпускается вторая той же эпохи:',
        chatId,
      )
    const metaKey = await freshKey(chatId, 'meta', 1)
    const contentKey = await freshKey(chatId, 'content', 1)
    await this.keyring(chatId).save([metaKey, contentKey])
    return { metaKey, contentKey }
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

  /** Makes the next epoch's keys and stores nothing yet. */
  prepareEpoch(chatId: string): Promise<PreparedEpoch> {
    return prepareEpoch(this.keyring(chatId))
  }

  commitEpoch(chatId: string, epoch: PreparedEpoch, beside?: WrittenBeside): Promise<void> {
    return commitEpoch(this.keyring(chatId), epoch, beside)
  }

  /**
   * Opens a part of an envelope with whichever key of the stream fits, and says with which.
   * Null when none does. Fails when the text is no sealed part at all.
   */
  openUnderAnyEpoch(chatId: string, type: ChatKeyType, sealed: string): Promise<OpenedText | null> {
    return this.keyring(chatId).open(type, sealed)
  }

  async openUnderAnyContent(chatId: string, sealed: string): Promise<string | null> {
    const opened = await this.openUnderAnyEpoch(chatId, 'content', sealed).catch(() => null)
    return opened && opened.text
  }

  /** Takes the older keys that sealed links lead to, and says how many. */
  restoreEpochChain(chatId: string, links: readonly SealedEpochLink[]): Promise<number> {
    return restoreEpochChain(this.keyring(chatId), links)
  }

  createBasicChat(
    name: string,
    founder: ChatFounder,
    chatId: string,
    options?: { isSystem?: boolean },
  ): Promise<FoundedChat> {
    return this.foundChat('basic', name, founder, chatId, options)
  }

  createEnhancedChat(
    name: string,
    founder: ChatFounder,
    chatId: string,
    options?: { isSystem?: boolean },
  ): Promise<FoundedChat> {
    return this.foundChat('enhanced', name, founder, chatId, options)
  }

  // ── Taking keys. Each fails when the key names another chat than the one it was offered for. ──

  /** A type that the key itself names goes before the given one. */
  async importChatKey(
    chatId: string,
    exported: Exported,
    type: ChatKeyType = 'meta',
  ): Promise<ChatKeyRecord> {
    const key = await importedRecord(chatId, readKeyFor(chatId, exported, type))
    await this.keyring(chatId).save([key])
    return key
  }

  async importDualKeys(
    chatId: string,
    metaText: Exported,
    contentText?: Exported,
  ): Promise<{ metaKey: ChatKeyRecord; contentKey?: ChatKeyRecord }> {
    const metaKey = await importedRecord(chatId, readKeyFor(chatId, metaText, 'meta'))
    const contentKey =
      contentText && (await importedRecord(chatId, readKeyFor(chatId, contentText, 'content')))
    await this.keyring(chatId).save(contentKey ? [metaKey, contentKey] : [metaKey])
    return { metaKey, ...(contentKey && { contentKey }) }
  }

  /**
   * Takes the keys whose material is not stored yet, and says whether there were any. With
   * `keepCurrent` only epochs older than the current one: what is sealed from now on stays as it is.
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
      const offered = readKeyFor(chatId, { version: 1, ...parseExport(text) }, type)
      const { keyType, version, jwk } = offered
      if (await this.hasKeyMaterial(chatId, keyType, version, jwk.k)) continue
      const current = keepCurrent && (await this.getCurrentKeyByType(chatId, keyType))
      if (current && version >= current.version) continue
      missing.push(await importedRecord(chatId, offered))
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

  /** The row for a key of an account file, whose reader stores it with all else. */
  async importedKeyRecord(
    chatId: string,
    entry: Exported,
    type: ChatKeyType = 'meta',
  ): Promise<ChatKeyRow> {
    const record = parseExport(entry)
    if (!record.chatId) throw new Error('ключ из файла учётки не записан: в записи нет chatId')
    return rowOf(await importedRecord(chatId, readKeyFor(chatId, record, type)))
  }

  // ── Handing keys over ──

  async exportDualKeys(chatId: string, options: KeySharingOptions): Promise<KeyPair<string>> {
    assertKeySharingConfirmed(options)
    const pair = await currentPair(this.keyring(chatId))
    if (!pair) throw new ChatKeysMissingError(chatId, 'Dual keys not found for chat')
    return { metaKey: await serializeKey(pair.meta), contentKey: await serializeKey(pair.content) }
  }

  async exportChatKey(key: ChatKeyRecord, options: KeySharingOptions): Promise<string> {
    assertKeySharingConfirmed(options)
    return serializeKey(key)
  }

  /** Every key: content before metadata, oldest epoch first. */
  async exportKeyChain(chatId: string, options: KeySharingOptions): Promise<string[]> {
    assertKeySharingConfirmed(options)
    const oldestFirst = inChainOrder(await this.getChatKeyChain(chatId)).reverse()
    const sorted = [...ofType(oldestFirst, 'content'), ...ofType(oldestFirst, 'meta')]
    return Promise.all(sorted.map(serializeKey))
  }

  /** The key that the chat used in that epoch. */
  async exportStreamKey(
    chatId: string,
    version: number,
    type: ChatKeyType,
  ): Promise<string | undefined> {
    const key = keyOfEpoch(ofType(await this.getChatKeyChain(chatId), type), version)
    return key && serializeKey(key)
  }

  async currentEpochForAnswer(chatId: string): Promise<EpochAnswer | null> {
    const pair = await currentPair(this.keyring(chatId))
    return pair && answerOf(pair.meta, pair.content)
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
    const meta = keyOfEpoch(ofType(chain, 'meta'), metaVersion)
    const content = keyOfEpoch(ofType(chain, 'content'), contentVersion)
    return meta && content ? answerOf(meta, content) : null
  }

  askFingerprints(chatId: string): Promise<string[]> {
    return askFingerprints(this.database, chatId)
  }

  epochFingerprints(chatId: string, type?: ChatKeyType): Promise<string[]> {
    return epochFingerprints(this.database, chatId, type)
  }

  epochMaterials(chatId: string, keyText: string): Promise<EpochMaterials> {
    return epochMaterials(this.database, chatId, keyText)
  }

  // ── Second names ──

  getCurrentChatKey(chatId: string): Promise<ChatKeyRecord | null> {
    return this.getCurrentMetaKey(chatId)
  }

  getCurrentKey(chatId: string): Promise<ChatKeyRecord | null> {
    return this.getCurrentMetaKey(chatId)
  }

  getCurrentKeyByTypePublic(chatId: string, type: ChatKeyType): Promise<ChatKeyRecord | null> {
    return this.getCurrentKeyByType(chatId, type)
  }

  getChatKeyByVersion(chatId: string, version: number): Promise<ChatKeyRecord | null> {
    return this.getKeyByVersion(chatId, version)
  }

  importStreamKey(chatId: string, keyText: string): Promise<ChatKeyRecord> {
    return this.importChatKey(chatId, keyText)
  }

  importKey(chatId: string, keyText: string): Promise<ChatKeyRecord> {
    return this.importChatKey(chatId, keyText)
  }

  importChatKeyWithType(
    chatId: string,
    keyText: string,
    type: ChatKeyType,
  ): Promise<ChatKeyRecord> {
    return this.importChatKey(chatId, keyText, type)
  }

  clearImportedKeyCache(): void {
    this.invalidateAll()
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
    securityMode: FoundedChat['securityMode'],
    name: string,
    founder: ChatFounder,
    chatId: string,
    { isSystem = false }: { isSystem?: boolean } = {},
  ): Promise<FoundedChat> {
    console.log(`[ChatKeyManager] Creating ${securityMode} chat:`, chatId)
    await this.generateDualKeys(chatId)
    console.log('[ChatKeyManager] Generated dual keys for chat:', chatId)
    const now = new Date()
    await this.database.chats.add({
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
