import { Dexie, type Table } from 'dexie'
import type { ChatDatabase } from '@/storage/database'
import { type CollectionFold, foldDeclarations } from '../rules/fold'
import type { ChatRoles, CollectionPlace } from './deps'

const BY_PLACE = '[chatId+owner+name]'
export const CHUNK_INDEX_NAME = '[chatId+owner+name+chunk]'

export const rowsOf = <Row>(table: Table<Row, string>, { chatId, owner, name }: CollectionPlace) =>
  table.where(BY_PLACE).equals([chatId, owner, name])

/** Reads all rows of a chat. */
export const rowsIn = <Row>(table: Table<Row, string>, chatId: string): Promise<Row[]> =>
  table.where(BY_PLACE).between([chatId], [chatId, Dexie.maxKey]).toArray()

export const recordsOfKey = (
  db: ChatDatabase,
  { chatId, owner, name }: CollectionPlace,
  key: string,
) =>
  db.collectionRecords.where('[chatId+owner+name+key]').equals([chatId, owner, name, key]).toArray()

/** Looks up waiting records by id. The table is nearly always empty, which one count shows. */
export const pendingByIds = ({ collectionPending }: ChatDatabase, ids: string[]) =>
  collectionPending.count((count) => (count ? collectionPending.bulkGet(ids) : []))

/** Runs `work` in one transaction, so that tabs take turns and records and values always agree. */
export const changeCollections = <Result>(db: ChatDatabase, work: () => Promise<Result>) =>
  db.transaction(
    'rw',
    [db.collectionRecords, db.collectionValues, db.collectionDeclarations, db.collectionPending],
    // Dexie follows native awaits only if this function itself is async.
    async () => await work(),
  )

export const readDeclarations = async (db: ChatDatabase, place: CollectionPlace) =>
  (await rowsOf(db.collectionDeclarations, place).toArray()).map(({ declaration }) => declaration)

export async function readFold(
  db: ChatDatabase,
  place: CollectionPlace,
  { levelAt }: ChatRoles,
  now: number,
): Promise<CollectionFold> {
  const declarations = await readDeclarations(db, place)
  return foldDeclarations(place.owner, place.name, declarations, levelAt, now)
}

/** Returns the distinct keys of an index that starts with the chat id, without loading any row. */
export const indexKeysIn = async <Key>(table: Table, index: string, chatId: string) =>
  // The caller names the key type of the index it asks for.
  (await table.where(index).between([chatId], [chatId, Dexie.maxKey]).uniqueKeys()) as Key[]

type PlaceKey = [chatId: string, owner: string, name: string]

/** Lists the collections that have records, declarations or waiting records in a chat. */
export const collectionsOf = async (
  db: ChatDatabase,
  chatId: string,
): Promise<[owner: string, name: string][]> => {
  const places = await distinctPlaces(db, (table) => indexKeysIn(table, BY_PLACE, chatId))
  return places.map(([, owner, name]) => [owner, name])
}

/** Lists the collections of all chats. With many chats, this is far quicker than asking for each. */
export const allCollections = (db: ChatDatabase): Promise<PlaceKey[]> =>
  distinctPlaces(db, async (table) => (await table.orderBy(BY_PLACE).uniqueKeys()) as never)

async function distinctPlaces(
  db: ChatDatabase,
  keysOf: (table: Table) => Promise<PlaceKey[]>,
): Promise<PlaceKey[]> {
  const tables = [db.collectionRecords, db.collectionDeclarations, db.collectionPending]
  const keys = await Promise.all(tables.map(keysOf))
  return [...new Map(keys.flat().map((key) => [key.join('\0'), key])).values()]
}
