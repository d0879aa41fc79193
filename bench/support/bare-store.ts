/*
 * Copies the shape of real rows from the host's page and writes many variants of them in another
 * profile through raw IndexedDB. Index definitions and search terms are prepared out here and
 * passed in, because a function evaluated in a page cannot reach this module's variables. Only the
 * write transactions are timed.
 */
import { TABLE_LAYOUT } from '@/storage/schema'
import { indexTerms } from '@/text/terms'
import type { Host, Stage } from './stage'

const TABLES = ['rawEvents', 'messagesView', 'messageSearch'] as const

/**
 * Returns the milliseconds that plain IndexedDB needs, in a new profile, to store `count` messages:
 * a log row, a timeline row and a search row for each, 100 messages per transaction, with the app's
 * indexes and no reads. The rows are modelled on one of the host's messages.
 */
export async function bareStore(stage: Stage, host: Host, count: number): Promise<number> {
  // The host needs a text message whose log row has the same id, or this throws.
  const sample = await host.page.evaluate(async () => {
    const shown = (await engine.db.messagesView.where({ type: 'text' }).first())!
    return { shown, logged: (await engine.db.rawEvents.get(shown.id))! }
  })
  // The first entry of a layout is the primary key, which the stores below declare as `id`.
  const layout = TABLES.map((table) => [table, TABLE_LAYOUT[table].split(', ').slice(1)] as const)
  const terms = Array.from({ length: count }, (_, at) => indexTerms(`message ${at}`).join(' '))

  const page = await stage.newProfile('bare')
  await page.goto('/config.js')
  const taken = await page.evaluate(
    async ({ shown, logged, layout, terms }) => {
      const opening = indexedDB.open('bare')
      opening.onupgradeneeded = () => {
        for (const [table, indexes] of layout) {
          const store = opening.result.createObjectStore(table, { keyPath: 'id' })
          for (const index of indexes) {
            const fields = index.match(/\w+/g)!
            const multiEntry = index.startsWith('*')
            // `[a+b]` becomes a compound index on two fields. A single field must be passed as a
            // string, since IndexedDB rejects `multiEntry` with an array of fields.
            store.createIndex(index, fields.length > 1 ? fields : fields[0], { multiEntry })
          }
        }
      }
      await new Promise((opened) => (opening.onsuccess = opened))

      const start = performance.now()
      for (let first = 0; first < terms.length; first += 100) {
        const transaction = opening.result.transaction(opening.result.objectStoreNames, 'readwrite')
        const put = (table: string, row: object) => transaction.objectStore(table).put(row)
        for (const [at, words] of terms.slice(first, first + 100).entries()) {
          const id = crypto.randomUUID().slice(-logged.id.length)
          // Timestamps are in microseconds, so messages are 1 ms apart: number 250 (`first` 200,
          // `at` 50) is 250,000 later than the sample.
          const ts = logged.timestamp + (first + at) * 1000
          const date = new Date(ts / 1000)
          put('rawEvents', { ...logged, id, timestamp: ts, wallClockTime: date })
          put('messagesView', {
            ...shown,
            id,
            ts,
            pos: ts,
            createdAt: date,
            terms: words.split(' '),
          })
          put('messageSearch', { id, chatId: shown.chatId, ts })
        }
        // Waiting for the commit, not just the requests, keeps batches sequential and counts their
        // full cost.
        await new Promise((committed) => (transaction.oncomplete = committed))
      }
      return performance.now() - start
    },
    { ...sample, layout, terms },
  )
  await page.context().close()
  return taken
}
