import { Dexie, type PromiseExtended, type Table } from 'dexie'
import { Listeners } from '@/base/listeners'
import { sleep } from '@/base/sleep'
import { KivDerivedFields } from './derived-fields'
import { freshRowsMiddleware } from './fresh-rows'
import { KivIdCache, skipTransactionsForCachedRows } from './row-cache'
import { DATABASE_NAME, NEWEST_VERSION, TABLE_LAYOUT, type TableRows } from '../schema'
import { ArrivingEvents } from '../log/arriving-events'
import { UnverifiedEvents } from '../log/unverified-events'
import { UpgradingIdbFactory } from './upgrading-idb-factory'
import { writesBesideQueries } from './writes-beside-queries'

/** Number of rows per page when reading the event log. */
export const EVENT_PAGE = 2000

type TablesByName = {
  readonly [Name in keyof TableRows]: Table<TableRows[Name][0], TableRows[Name][1]>
}

// Dexie creates a property for each declared table, which its types do not show.
const TypedDexie = Dexie as unknown as new (
  ...how: ConstructorParameters<typeof Dexie>
) => Dexie & TablesByName

const REOPEN_DELAYS_MS = [0, 50, 200, 600, 1500]

/** The local database's tables and the lifecycle of its connection. */
export class ChatTables extends TypedDexie {
  readonly eventPageSize = EVENT_PAGE
  readonly unverifiedEvents = new UnverifiedEvents()
  readonly arrivingEvents = new ArrivingEvents()
  /**
   * The DIDs that the current identity has blocked. Their messages are kept, but neither count as
   * unread nor appear in previews.
   */
  readonly blockedPeople = new Set<string>()

  /**
   * Returns the time (ms) before which a chat's history is not kept. Null or 0 keeps everything.
   */
  horizonMsOfChat: ((chatId: string) => number | null) | undefined

  /**
   * True if the app closed the database on purpose, in which case it is not reopened automatically.
   */
  intentionalClose = false
  reopening = false
  private readonly stores: UpgradingIdbFactory

  constructor(name = DATABASE_NAME) {
    const stores = new UpgradingIdbFactory()
    // Dexie's query cache is disabled because it would show results before they are committed.
    super(name, { cache: 'disabled', indexedDB: stores })
    this.stores = stores
    liveDatabases.add(this)
    // Even disabled, the query cache follows every write transaction to its end.
    this.unuse({ stack: 'dbcore', name: 'Cache' })
    this.version(NEWEST_VERSION).stores(TABLE_LAYOUT)
    this.use(freshRowsMiddleware)
    this.use(writesBesideQueries)
    this.use(KivDerivedFields(() => this.name))
    this.use(KivIdCache(() => this.name))
    skipTransactionsForCachedRows(this, [this.chats, this.hotKeys])
    this.on('ready', () => this.connected(), true)
    this.on('versionchange', (event) => this.deletedElsewhere(event))
  }

  /**
   * Whether the browser has no database of this name yet. Returns false if it cannot list its
   * databases.
   */
  async isNew(): Promise<boolean> {
    try {
      return !(await this.stores.databases()).some(({ name }) => name === this.name)
    } catch {
      return false
    }
  }

  override open(): PromiseExtended<Dexie> {
    this.stores.shouldBeOpen = true
    return super.open()
  }

  /**
   * Closes without triggering the automatic reopen. If `disableAutoOpen` is false, the next request
   * reopens it.
   */
  closeIntentionally(options = { disableAutoOpen: true }): void {
    this.intentionalClose = true
    this.stores.shouldBeOpen = !options.disableAutoOpen
    this.close(options)
  }

  override delete(...options: Parameters<Dexie['delete']>): PromiseExtended<void> {
    this.intentionalClose = true
    ownDeletions++
    return super.delete(...options).finally(() => {
      ownDeletions--
      this.intentionalClose = false
    })
  }

  private connected(): void {
    this.intentionalClose = false
    // Use IndexedDB's "close" event, because Dexie's also fires when the connection was not lost.
    this.backendDB().addEventListener('close', () => {
      if (this.intentionalClose) return
      console.warn('[ChatDatabase] Connection lost, opening it again')
      void this.reopenAfterLoss()
    })
  }

  async reopenAfterLoss(): Promise<void> {
    if (this.reopening) return
    this.reopening = true
    try {
      let failure: unknown
      for (const delay of REOPEN_DELAYS_MS) {
        await sleep(delay)
        if (this.intentionalClose || this.isOpen()) return
        this.close({ disableAutoOpen: false })
        try {
          await this.open()
          return
        } catch (error) {
          failure = error
        }
      }
      this.close({ disableAutoOpen: false })
      console.error('[ChatDatabase] Failed to reopen after close:', failure)
    } finally {
      this.reopening = false
    }
  }

  /**
   * Handles deletion by another window. Returns false to skip Dexie's default close, which would
   * let the next request recreate the database.
   */
  private deletedElsewhere({ newVersion }: IDBVersionChangeEvent): false | undefined {
    if (newVersion || deletingHere || ownDeletions) return undefined
    this.closeIntentionally()
    deletionListeners.emit(this.name)
    return false
  }
}

// Every database instance in the page, so that a device reset can close them all.

const liveDatabases = new Set<ChatTables>()
const deletionListeners = new Listeners<[name: string]>(
  '[ChatDatabase] A deletion listener failed:',
)
let deletingHere = false
let ownDeletions = 0

/** Closes every database in the page until `reacquireAllDatabases` is called. */
export function releaseAllDatabases(): void {
  for (const db of liveDatabases) db.closeIntentionally()
}

export async function reacquireAllDatabases(): Promise<void> {
  for (const db of liveDatabases) if (!db.isOpen()) await db.open()
}

/**
 * While set, database deletions count as started by this window and do not fire
 * `onDatabaseDeleted`.
 */
export function setDeletingHere(flag: boolean): void {
  deletingHere = flag
}

/**
 * Calls the listener when another window deletes a database, once per open instance in this page.
 */
export function onDatabaseDeleted(listener: (name: string) => void): () => void {
  return deletionListeners.add(listener)
}
