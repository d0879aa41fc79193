import { Dexie, type Table } from 'dexie'
import { DATABASE_NAME, NEWEST_VERSION, TABLE_LAYOUT, type TableRows } from './schema'

/* eslint-disable typescript/no-unsafe-declaration-merging -- the library adds the tables */

type TablesByName = {
  readonly [Name in keyof TableRows]: Table<TableRows[Name][0], TableRows[Name][1]>
}

export interface ChatTables extends TablesByName {}

/** The 47 tables of the local database, open and closed as one. */
export class ChatTables extends Dexie {
  constructor(name = DATABASE_NAME) {
    // The library's own cache would show results ahead of the commit.
    super(name, { cache: 'disabled' })
    this.version(NEWEST_VERSION).stores(TABLE_LAYOUT)
  }
}
