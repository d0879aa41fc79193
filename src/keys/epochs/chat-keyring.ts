import type { Table } from 'dexie'
import { type ChatKeyRecord, importJwk, inChainOrder, jwkOf, rowOf } from './chat-key-records'
import { KeySearch, type OpenedText } from './epoch-seals'
import type { ChatKeyRow, ChatKeyType, KeyDatabase } from '../ports'

/** How often key handles were at hand, and what importing the others took. */
export interface KeyCacheStats {
  hits: number
  misses: number
  imports: number
  importTimeMs: number
}

/** What is written in the same transaction as a chat's keys. */
export interface WrittenBeside {
  tables: readonly Table[]
  write(): Promise<unknown>
}

/** One chat's keys: read once, then kept in step with what is stored. */
export class ChatKeyring {
  /** The key last noted as opening live traffic, by stream. */
  readonly noted = new Map<ChatKeyType, string>()
  /** Streams whose rival keys were spoken of. */
  readonly rivalsSaid = new Set<ChatKeyType>()
  /** Sealed texts of links that have led to their key. */
  usedLinks: Set<string> = new Set<string>()
  private readonly search = new KeySearch()

  private chain: readonly ChatKeyRecord[] | undefined
  private reading: Promise<void> | undefined
  /** Rises with every change, so that a read begun before it is repeated. */
  private revision = 0
  private handles = new Map<string, CryptoKey>()

  constructor(
    private readonly db: KeyDatabase,
    readonly chatId: string,
    private readonly stats: KeyCacheStats,
  ) {}

  get handleCount(): number {
    return this.handles.size
  }

  /** All keys, newest epoch first. One running read serves all callers. */
  async read(): Promise<readonly ChatKeyRecord[]> {
    while (!this.chain) await (this.reading ??= this.load())
    return this.chain
  }

  /** Opens a sealed text with whichever key of the stream fits. Null when none does. */
  async open(type: ChatKeyType, sealed: string): Promise<OpenedText | null> {
    return this.search.open(type, this.chain ?? (await this.read()), sealed)
  }

  /** Stores keys together, with what belongs to them: all of it or nothing. */
  async save(records: readonly ChatKeyRecord[], beside?: WrittenBeside): Promise<void> {
    const { chatKeys } = this.db
    const rows = await Promise.all(records.map(rowOf))
    const tables = [chatKeys, ...(beside?.tables ?? [])]
    const proofs = await this.db.transaction('rw', tables, async () => {
      const [stored] = await Promise.all([
        chatKeys.bulkGet(rows.map(({ id }) => id)),
        beside?.write(),
      ])
      const kept = stored.map((row) => row?.provenAt && { provenAt: row.provenAt })
      await chatKeys.bulkPut(rows.map((row, at) => ({ ...kept[at], ...row })))
      return kept
    })

    const saved = records.map((record, at) => ({ ...proofs[at], ...record }))
    for (const { id, key } of saved) this.handles.set(id, key)
    const replaced = new Set(saved.map(({ id }) => id))
    const others = this.chain?.filter(({ id }) => !replaced.has(id))
    this.change(others && inChainOrder([...others, ...saved]))
  }

  async prove({ id, keyType }: ChatKeyRecord, provenAt: Date): Promise<void> {
    await this.db.chatKeys.update(id, { provenAt })
    this.change()
    this.noted.set(keyType, id)
  }

  /** Forgets the chain, or one key's handle with it. */
  forgetChain(keyId?: string): void {
    if (keyId !== undefined) this.handles.delete(keyId)
    this.change()
  }

  /** Reads the chain anew if one of these keys belongs to the chat and is not known yet. */
  noteStored(keyIds?: readonly string[]): void {
    const isNews = (id: string) => id.startsWith(`${this.chatId}-`) && !this.handles.has(id)
    if (!keyIds || keyIds.some(isNews)) this.change()
  }

  forget(): void {
    this.handles = new Map()
    this.usedLinks = new Set()
    this.change()
  }

  private change(chain?: readonly ChatKeyRecord[]): void {
    this.revision++
    this.chain = chain
    // Another key may be the current one now: the next frame has to speak again.
    this.noted.clear()
  }

  private async load(): Promise<void> {
    const { revision, handles } = this
    try {
      const rows = await this.db.chatKeys.where({ chatId: this.chatId }).toArray()
      const chain = await Promise.all(rows.map((row) => this.recordOf(row, handles)))
      if (revision === this.revision) this.chain = inChainOrder(chain)
    } finally {
      this.reading = undefined
    }
  }

  private async recordOf(row: ChatKeyRow, handles: Map<string, CryptoKey>): Promise<ChatKeyRecord> {
    const key = handles.get(row.id) ?? (await this.importHandle(row))
    if (handles.has(row.id)) this.stats.hits++
    handles.set(row.id, key)
    return { ...row, key, keyType: row.keyType ?? 'meta' }
  }

  private async importHandle({ key }: ChatKeyRow): Promise<CryptoKey> {
    const start = performance.now()
    const handle = await importJwk(jwkOf(key))
    this.stats.misses++
    this.stats.imports++
    this.stats.importTimeMs += performance.now() - start
    return handle
  }
}
