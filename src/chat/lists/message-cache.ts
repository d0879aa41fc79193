import { shallowRef, type ShallowRef } from 'vue'
import { ChatMessageCache, type MessageRow, type RowPatch } from './chat-message-cache'

/** The message lists of all chats. */
export class MessageCache {
  readonly #lists = new Map<string, ChatMessageCache>()
  readonly #loading = new Set<string>()
  readonly #loadedAt = new Map<string, number>()
  readonly #structureVersion = shallowRef(0)
  /**
   * List versions by chat. They outlive their lists, so that a recreated list never repeats a
   * version.
   */
  readonly #versions = new Map<string, ShallowRef<number>>()

  /**
   * Incremented when a list is created or deleted, starts or stops loading, or gains an outgoing
   * message.
   */
  get structureVersion(): number {
    return this.#structureVersion.value
  }

  get version(): number {
    return this.structureVersion
  }

  get size(): number {
    return this.#lists.size
  }

  get = (chatId: string): ChatMessageCache | undefined => this.#lists.get(chatId)
  has = (chatId: string): boolean => this.#lists.has(chatId)
  entries = (): IterableIterator<[string, ChatMessageCache]> => this.#lists.entries()
  keys = (): IterableIterator<string> => this.#lists.keys()
  isLoading = (chatId: string): boolean => this.#loading.has(chatId)
  /** When the list was last filled (ms). */
  getLoadedAt = (chatId: string): number | undefined => this.#loadedAt.get(chatId)

  getOrCreate(chatId: string): ChatMessageCache {
    const known = this.get(chatId)
    if (known) return known
    const version = this.#versionOf(chatId)
    const list = new ChatMessageCache(() => version.value++)
    this.#lists.set(chatId, list)
    this.touch()
    return list
  }

  delete(chatId: string): void {
    this.#loading.delete(chatId)
    this.#loadedAt.delete(chatId)
    if (this.#lists.delete(chatId)) this.touch()
  }

  setLoading(chatId: string, loading: boolean): void {
    if (loading) this.#loading.add(chatId)
    else {
      this.#loading.delete(chatId)
      this.#loadedAt.set(chatId, Date.now())
    }
    this.touch()
  }

  /** A reactive number that increases whenever the chat's list is changed, created or deleted. */
  trackVersions(chatId?: string): number {
    return this.structureVersion + (chatId ? this.getListVersion(chatId) : 0)
  }

  getListVersion(chatId: string): number {
    return this.#versionOf(chatId).value
  }

  incrementListVersion(chatId: string): void {
    this.#versionOf(chatId).value++
  }

  touch(): void {
    this.#structureVersion.value++
  }

  findMessage(id: string): MessageRow | undefined {
    return this.#holderOf(id)?.get(id)
  }

  hasMessage(id: string): boolean {
    return this.#holderOf(id) !== undefined
  }

  updateMessage(id: string, patch: RowPatch): boolean {
    return this.#holderOf(id)?.update(id, patch) ?? false
  }

  /** Inserts a received message if it falls within the chat's window. */
  insertMessage(row: MessageRow): boolean {
    return this.getOrCreate(row.chatId).admit(row)
  }

  clear(): void {
    this.#lists.clear()
    this.#loading.clear()
    this.#loadedAt.clear()
    this.touch()
  }

  getStats(): { totalChats: number; totalMessages: number; loadingChats: number } {
    let totalMessages = 0
    for (const list of this.#lists.values()) totalMessages += list.length
    return { totalChats: this.size, totalMessages, loadingChats: this.#loading.size }
  }

  #holderOf(id: string): ChatMessageCache | undefined {
    for (const list of this.#lists.values()) if (list.has(id)) return list
    return undefined
  }

  #versionOf(chatId: string): ShallowRef<number> {
    const version = this.#versions.get(chatId) ?? shallowRef(0)
    this.#versions.set(chatId, version)
    return version
  }
}
