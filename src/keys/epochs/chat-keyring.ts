import type { Table } from 'dexie'
import { inBatches } from '@/base/in-batches'
import { perOwner } from '@/base/per-owner'
import { sha256Hex } from '@/protocol/encoding'
import {
  type ChatKeyRecord,
  chooseKey,
  encryptionKeys,
  filterByKeyType,
  importJwk,
  sortNewestFirst,
  parseJwk,
  toChatKeyRow,
} from './chat-key-records'
import { KeySearch, type DecryptedPayload } from './epoch-seals'
import type { ChatKeyRow, ChatKeyType, KeyDatabase } from '../rows'

/** Hit and miss counts of the `CryptoKey` cache, and the time spent importing keys. */
export interface KeyCacheStats {
  hits: number
  misses: number
  imports: number
  importTimeMs: number
}

/** An extra write to run in the same transaction that stores a chat's keys. */
export interface ExtraWrite {
  tables: readonly Table[]
  write(): Promise<unknown>
}

/** Reads the keys of a chat. After a start, those of hundreds are read at the same time. */
const readRowsFrom = perOwner((db: KeyDatabase) =>
  inBatches((chatIds: string[]) =>
    db.transaction('r', db.chatKeys, () =>
      Promise.all(chatIds.map((chatId) => db.chatKeys.where({ chatId }).toArray())),
    ),
  ),
)

/** Caches one chat's keys and keeps the cache in sync with the database. */
export class ChatKeyring {
  /** For each key type, the id of the key that last decrypted incoming traffic. */
  readonly lastUsedKeyIds = new Map<ChatKeyType, string>()
  /** Key types for which the warning about competing keys has been logged. */
  readonly collisionWarned = new Set<ChatKeyType>()
  /** Ciphertexts of the epoch links that have already been decrypted. */
  usedLinks: Set<string> = new Set<string>()
  private readonly search = new KeySearch()

  private chain: readonly ChatKeyRecord[] | undefined
  private reading: Promise<void> | undefined
  /** Incremented on every change, so that a read that started earlier is discarded and repeated. */
  private revision = 0
  private handles = new Map<string, CryptoKey>()
  /** For each key id, the secret that event ids are derived from. */
  private readonly idSecrets = new Map<string, string>()
  /** The id secret of the current metadata key, as of the last time that the keys were cached. */
  currentIdSecret: string | undefined

  constructor(
    private readonly db: KeyDatabase,
    readonly chatId: string,
    private readonly stats: KeyCacheStats,
  ) {}

  get handleCount(): number {
    return this.handles.size
  }

  /** Returns all keys, newest epoch first. Concurrent callers share one database read. */
  async read(): Promise<readonly ChatKeyRecord[]> {
    while (!this.chain) await (this.reading ??= this.load())
    return this.chain
  }

  /** Returns the id secrets of all metadata keys by key id, newest epoch first. */
  async readIdSecrets(): Promise<Map<string, string>> {
    const keys = filterByKeyType(await this.read(), 'meta')
    return new Map(keys.map(({ id }) => [id, this.idSecrets.get(id)!]))
  }

  /** Decrypts a payload with whichever key of that type fits. Returns null if none does. */
  async open(type: ChatKeyType, sealed: string): Promise<DecryptedPayload | null> {
    return this.search.open(type, this.chain ?? (await this.read()), sealed)
  }

  /** Stores the keys, and runs the extra write if given, in one transaction. */
  async save(records: readonly ChatKeyRecord[], extraWrite?: ExtraWrite): Promise<void> {
    const { chatKeys } = this.db
    const rows = await Promise.all(records.map(toChatKeyRow))
    const tables = [chatKeys, ...(extraWrite?.tables ?? [])]
    const proofs = await this.db.transaction('rw', tables, async () => {
      const [stored] = await Promise.all([
        chatKeys.bulkGet(rows.map(({ id }) => id)),
        extraWrite?.write(),
      ])
      const kept = stored.map((row) => row?.provenAt && { provenAt: row.provenAt })
      await chatKeys.bulkPut(rows.map((row, at) => ({ ...kept[at], ...row })))
      return kept
    })

    const saved = records.map((record, at) => ({ ...proofs[at], ...record }))
    for (const row of rows) this.noteIdSecret(row)
    for (const { id, key } of saved) this.handles.set(id, key)
    const replaced = new Set(saved.map(({ id }) => id))
    const others = this.chain?.filter(({ id }) => !replaced.has(id))
    this.change(others && sortNewestFirst([...others, ...saved]))
  }

  async prove({ id, keyType }: ChatKeyRecord, provenAt: Date): Promise<void> {
    await this.db.chatKeys.update(id, { provenAt })
    this.change()
    this.lastUsedKeyIds.set(keyType, id)
  }

  /** Drops the cached key list, and the cached `CryptoKey` for `keyId` if given. */
  forgetChain(keyId?: string): void {
    if (keyId !== undefined) this.handles.delete(keyId)
    this.change()
  }

  /**
   * Invalidates the cached key list if any id is a new key of this chat, or a given one, which another tab may
   * have accepted. Without ids, always does.
   */
  noteStored(keyIds?: readonly string[]): void {
    const isNew = (id: string) => id.startsWith(`${this.chatId}-`) && !this.handles.has(id)
    const isGiven = (id: string) => this.chain?.some((key) => key.id === id && key.reason)
    if (!keyIds || keyIds.some((id) => isNew(id) || isGiven(id))) this.change()
  }

  forget(): void {
    this.handles = new Map()
    this.usedLinks = new Set()
    this.currentIdSecret = undefined
    this.change()
  }

  private change(chain?: readonly ChatKeyRecord[]): void {
    this.revision++
    this.cache(chain)
    // The current key may have changed, so the next decrypted envelope must be recorded again.
    this.lastUsedKeyIds.clear()
  }

  private cache(chain: readonly ChatKeyRecord[] | undefined): void {
    this.chain = chain
    const current = chain && chooseKey(encryptionKeys(chain, 'meta'))
    if (current) this.currentIdSecret = this.idSecrets.get(current.id)
  }

  private noteIdSecret({ id, key }: ChatKeyRow): void {
    this.idSecrets.set(id, sha256Hex(`event ids:${parseJwk(key).k}`))
  }

  private async load(): Promise<void> {
    const { revision, handles } = this
    try {
      const rows = await readRowsFrom(this.db)(this.chatId)
      const chain = await Promise.all(rows.map((row) => this.recordOf(row, handles)))
      if (revision === this.revision) this.cache(sortNewestFirst(chain))
    } finally {
      this.reading = undefined
    }
  }

  private async recordOf(row: ChatKeyRow, handles: Map<string, CryptoKey>): Promise<ChatKeyRecord> {
    const key = handles.get(row.id) ?? (await this.importHandle(row))
    if (handles.has(row.id)) this.stats.hits++
    handles.set(row.id, key)
    this.noteIdSecret(row)
    return { ...row, key, keyType: row.keyType ?? 'meta' }
  }

  private async importHandle({ key }: ChatKeyRow): Promise<CryptoKey> {
    const start = performance.now()
    const handle = await importJwk(parseJwk(key))
    this.stats.misses++
    this.stats.imports++
    this.stats.importTimeMs += performance.now() - start
    return handle
  }
}
