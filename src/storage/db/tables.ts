import { Dexie, type PromiseExtended, type Table } from 'dexie'
import { KivDerivedFields } from './derived-fields'
import { freshRows } from './fresh-rows'
import { KivIdCache } from './row-cache'
import { DATABASE_NAME, NEWEST_VERSION, TABLE_LAYOUT, type TableRows } from '../schema'
import { StoreFactory } from './store-factory'

/** Rows in one page of the event log. */
export const EVENT_PAGE = 2000

type TablesByName = {
  readonly [Name in keyof TableRows]: Table<TableRows[Name][0], TableRows[Name][1]>
}

// The library makes a property of each declared table.
const Library = Dexie as unknown as new (
  ...how: ConstructorParameters<typeof Dexie>
) => Dexie & TablesByName

const REOPEN_DELAYS_MS = [0, 50, 200, 600, 1500]

/** The 47 tables of the local database, open and closed as one. */
export class ChatTables extends Library {
  readonly eventPageSize = EVENT_PAGE

  /** Up to when (ms) a chat's history is no longer kept; null or 0 keeps all. */
  horizonMsOfChat: ((chatId: string) => number | null) | undefined

  /** The app closed it: it stays closed until the app opens it again. */
  intentionalClose = false
  reopening = false
  private readonly stores: StoreFactory

  constructor(name = DATABASE_NAME) {
    const stores = new StoreFactory()
    // The library's own cache would show results ahead of the commit.
    super(name, { cache: 'disabled', indexedDB: stores })
    this.stores = stores
    liveDatabases.add(this)
    this.version(NEWEST_VERSION).stores(TABLE_LAYOUT)
    this.use(freshRows)
    this.use(KivDerivedFields(() => this.name))
    this.use(KivIdCache(() => this.name))
    this.on('ready', () => this.connected(), true)
    this.on('versionchange', (event) => this.deletedElsewhere(event))
  }

  /** Whether the browser has none of this name yet. Where it does not tell, there may be one. */
  async isNew(): Promise<boolean> {
    try {
      return !(await this.stores.databases()).some(({ name }) => name === this.name)
    } catch {
      return false
    }
  }

  override open(): PromiseExtended<Dexie> {
    this.stores.wanted = true
    return super.open()
  }

  /** Without "disableAutoOpen", the next request opens it again. */
  closeIntentionally(options = { disableAutoOpen: true }): void {
    this.intentionalClose = true
    this.stores.wanted = !options.disableAutoOpen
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
    // The library's own "close" event also comes when nothing was lost.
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
        await new Promise((resolve) => setTimeout(resolve, delay))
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

  /** False keeps the library from closing in its own way, after which any request would open anew. */
  private deletedElsewhere({ newVersion }: IDBVersionChangeEvent): false | undefined {
    if (newVersion || deletingHere || ownDeletions) return undefined
    this.closeIntentionally()
    for (const listener of deletionListeners) {
      try {
        listener(this.name)
      } catch (error) {
        console.error('[ChatDatabase] A deletion listener failed:', error)
      }
    }
    return false
  }
}

// A device reset takes hold of every database of the page

const liveDatabases = new Set<ChatTables>()
const deletionListeners = new Set<(name: string) => void>()
let deletingHere = false
let ownDeletions = 0

/** Closes every database until it is opened again. */
export function releaseAllDatabases(): void {
  for (const db of liveDatabases) db.closeIntentionally()
}

export async function reacquireAllDatabases(): Promise<void> {
  for (const db of liveDatabases) if (!db.isOpen()) await db.open()
}

/** While it is set, a deletion that reaches this window counts as its own. */
export function setDeletingHere(flag: boolean): void {
  deletingHere = flag
}

/** Hears the name of a database that another window deletes, once for each instance here. */
export function onDatabaseDeleted(listener: (name: string) => void): () => void {
  deletionListeners.add(listener)
  return () => void deletionListeners.delete(listener)
}
