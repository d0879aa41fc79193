import { Dexie, type Table } from 'dexie'
import { KivDerivedFields } from './derived-fields'
import { KivIdCache } from './row-cache'
import { DATABASE_NAME, NEWEST_VERSION, TABLE_LAYOUT, type TableRows } from './schema'

/** Rows in one page of the event log. */
export const EVENT_PAGE = 2000

type TablesByName = {
  readonly [Name in keyof TableRows]: Table<TableRows[Name][0], TableRows[Name][1]>
}

// The library makes a property of each declared table.
const Library = Dexie as unknown as new (
  ...how: ConstructorParameters<typeof Dexie>
) => Dexie & TablesByName

/** The 47 tables of the local database, open and closed as one. */
export class ChatTables extends Library {
  readonly eventPageSize = EVENT_PAGE

  /** Up to when (ms) a chat's history is no longer kept; null or 0 keeps all. */
  horizonMsOfChat: ((chatId: string) => number | null) | undefined

  constructor(name = DATABASE_NAME) {
    // The library's own cache would show results ahead of the commit.
    super(name, { cache: 'disabled' })
    this.version(NEWEST_VERSION).stores(TABLE_LAYOUT)
    this.use(KivDerivedFields(() => this.name))
    this.use(KivIdCache(() => this.name))
  }
}
