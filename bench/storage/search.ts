/*
 * Compares the search engine and the rebuilding of its index with plain Dexie doing just the reads
 * and writes. Both handles point to one database of 100,000 messages, stored once at import. The
 * baselines neither combine words nor derive terms, so the ratios show what the engine and the
 * index add.
 */
import { Dexie, type Table } from 'dexie'
import type { MessageView } from '@/protocol/types'
import {
  NEWEST_VERSION,
  TABLE_LAYOUT,
  type MessageSearchRow,
  type TableName,
} from '@/storage/schema'
import { bench } from '../bench'
import { LARGE_CHAT_ID, storeSearchableMessages } from '../support/searchable-messages'

const { db, index, engine } = await storeSearchableMessages(100_000)

/** The same database opened with plain Dexie, for the baselines. */
const plain = new Dexie(db.name, { cache: 'disabled' }) as Dexie & {
  messagesView: Table<MessageView, string>
  messageSearch: Table<MessageSearchRow, string>
} & { [Name in TableName]: Table }
plain.version(NEWEST_VERSION).stores(TABLE_LAYOUT)

/** Baseline search: does only the index and row reads, and returns the number of rows read. */
async function readWords(words: readonly string[]): Promise<number> {
  const lists = []
  for (const word of words) {
    // Messages and files are both queried by term, but only the message ids are used. The second
    // query is there for its cost.
    const terms = [plain.messagesView, plain.fileMetadata].map((table) => table.where('terms'))
    const [ids] = await Promise.all(
      terms.map((rows) => rows.equals(word).limit(20_001).primaryKeys()),
    )
    lists.push(ids as string[])
  }
  // The rarest word limits the result, so the shortest list is taken. The lists are not
  // intersected.
  const fewest = lists.sort((a, b) => a.length - b.length)[0]!.slice(0, 20_000)
  // Sorts the places newest first, so that the 2,000 rows read next are the most recent ones.
  const places = (await plain.messageSearch.bulkGet(fewest)).sort((a, b) => b!.ts - a!.ts)
  const rows = await plain.messagesView.bulkGet(places.slice(0, 2000).map((place) => place!.id))
  return rows.length
}

const searching = (words: string[], times: number) => ({
  name: `searching "${words.join(' ')}" in 100,000 messages, ${times} times`,
  atMost: 1.5,
  async bare() {
    for (let turn = 0; turn < times; turn++) await readWords(words)
  },
  async ours() {
    for (let turn = 0; turn < times; turn++) {
      const { total } = await engine.search(words.join(' '))
      // A search that finds nothing would be quick and look like a good result, so it fails
      // instead.
      if (!total) throw new Error('Nothing was found')
    }
  },
})

export default bench({
  in: 'chromium',
  measures: [
    searching(['самовар'], 20),
    searching(['чай'], 2),
    searching(['самовар', 'чай'], 10),
    {
      name: 'rebuilding a chat of 50,000 messages',
      atMost: 1.5,
      async bare() {
        // This removes the search rows of all chats, and the rebuild brings back one chat only.
        // The searches need the others too and therefore stand earlier in the list.
        await db.messageSearch.clear()
        const start = performance.now()
        const ids = await plain.messagesView.where({ chatId: LARGE_CHAT_ID }).primaryKeys()
        // Each batch of 200 has its own transaction, which makes 250 for the 50,000 messages.
        for (let at = 0; at < ids.length; at += 200)
          await plain.transaction('rw', plain.messagesView, plain.messageSearch, async () => {
            const rows = await plain.messagesView.bulkGet(ids.slice(at, at + 200))
            await plain.messageSearch.bulkPut(
              rows.map((row) => ({ id: row!.id, chatId: row!.chatId, ts: row!.pos! })),
            )
          })
        return performance.now() - start
      },
      async ours() {
        await db.messageSearch.clear()
        const start = performance.now()
        await index.rebuildChat(LARGE_CHAT_ID)
        return performance.now() - start
      },
    },
  ],
})
