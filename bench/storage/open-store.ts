/*
 * Times opening, reading and closing an existing database through `ChatTables`, against plain
 * Dexie with the same version and layout.
 */
import { Dexie } from 'dexie'
import { NEWEST_VERSION, TABLE_LAYOUT } from '@/storage/schema'
import { ChatTables } from '@/storage/db/tables'
import { bench } from '../bench'

const NAME = 'bench-open'
const TIMES = 20

const first = new ChatTables(NAME)
await first.searchMeta.bulkPut(Array.from({ length: 1000 }, (_, at) => ({ key: `row-${at}` })))
first.close()

async function openAndRead(make: () => Dexie): Promise<void> {
  for (let time = 0; time < TIMES; time++) {
    const db = make()
    // Dexie opens a database at its first query, so this read is what makes the opening happen.
    // Closing afterwards makes the next round open it again.
    await db.table('searchMeta').get('row-7')
    db.close()
  }
}

export default bench({
  in: 'chromium',
  measures: [
    {
      name: `opening an existing database ${TIMES} times`,
      atMost: 1.5,
      bare: () =>
        openAndRead(() => {
          const library = new Dexie(NAME, { cache: 'disabled' })
          library.version(NEWEST_VERSION).stores(TABLE_LAYOUT)
          return library
        }),
      ours: () => openAndRead(() => new ChatTables(NAME)),
    },
  ],
})
