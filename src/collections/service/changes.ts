import type { Table } from 'dexie'
import { logError } from '@/base/errors'
import { Listeners } from '@/base/listeners'
import type { ChatDatabase } from '@/storage/database'
import { watchTable } from '@/storage/db/watch-table'
import type { CollectionValue } from '@/storage/schema'
import type { CollectionPlace } from './deps'

export interface ValueChange extends CollectionPlace {
  key: string
  /** Undefined after a removal. */
  value: CollectionValue | undefined
}

/** Tells listeners what changed in the collection tables, whichever tab wrote it. */
export class CollectionChanges {
  /** An omitted field means that any chat, owner or name may be affected. */
  readonly collections = new Listeners<[Partial<CollectionPlace>]>('[Collections] Listener failed:')
  readonly values = new Listeners<[ValueChange]>('[Collections] Value listener failed:')

  constructor(private readonly db: ChatDatabase) {}

  /** Starts following the tables, and returns the functions that stop it. */
  follow(): (() => void)[] {
    const { name } = this.db
    const anyChanged = () => this.collections.emit({})
    return [
      watchTable(
        'collectionValues',
        (ids) => (ids ? this.#valuesChanged(ids) : anyChanged()),
        name,
      ),
      ...[this.db.collectionDeclarations, this.db.collectionPending].map((table) =>
        watchTable(
          table.name,
          (ids) => (ids ? void this.#rowsChanged(table, ids).catch(anyChanged) : anyChanged()),
          name,
        ),
      ),
    ]
  }

  /** Names the collections of the changed rows. A deleted row can be of any collection. */
  async #rowsChanged(table: Table<CollectionPlace, string>, ids: string[]): Promise<void> {
    const rows = await table.bulkGet(ids)
    if (rows.every((row) => row !== undefined)) this.#emitPlaces(rows)
    else this.collections.emit({})
  }

  /** Tells the listeners of each collection once. */
  #emitPlaces(places: readonly CollectionPlace[]): void {
    const distinct = new Map(
      places.map(({ chatId, owner, name }) => [
        [chatId, owner, name].join('\0'),
        { chatId, owner, name },
      ]),
    )
    for (const place of distinct.values()) this.collections.emit(place)
  }

  #valuesChanged(ids: string[]): void {
    const keys = ids.map(parseValueId)
    this.#emitPlaces(keys.map(({ place }) => place))
    if (!this.values.size) return
    this.db.collectionValues
      .bulkGet(ids)
      .then((rows) => {
        for (const [at, { place, key }] of keys.entries())
          this.values.emit({ ...place, key, value: rows[at] })
      })
      .catch(logError('[Collections] Changed values were not read:'))
  }
}

function parseValueId(id: string): { place: CollectionPlace; key: string } {
  const [chatId = '', owner = '', name = '', ...key] = id.split('\0')
  return { place: { chatId, owner, name }, key: key.join('\0') }
}
