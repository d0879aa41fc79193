const DATABASE = 'kiv-page-journal'
const LINES = 'lines'
const META = 'meta'
const TOTAL = 'total'
const KEPT_AFTER_TRIM = 0.9

export interface JournalLine {
  /** When the line was logged, in milliseconds since 1970. */
  ts: number
  text: string
  /** Size in UTF-8 bytes, including the line break. */
  bytes: number
}

export interface JournalSlice {
  text: string
  bytes: number
  lines: number
  /** Time of the oldest line, or 0 if there are no lines. */
  first: number
}

/**
 * Appends lines to the stored journal. If it exceeds `limit` bytes, the oldest lines are dropped
 * down to 90% of that.
 */
export const writeJournalLines = (lines: readonly JournalLine[], limit: number): Promise<void> =>
  inRing('readwrite', async (rows, meta) => {
    let total = (await requestResult<number | undefined>(meta.get(TOTAL))) ?? 0
    for (const line of lines) {
      rows.add(line)
      total += line.bytes
    }
    if (total > limit) total = await trimmed(rows, total, Math.floor(limit * KEPT_AFTER_TRIM))
    meta.put(total, TOTAL)
  })

/** Returns the stored lines logged at or after `since` as one string. Pass 0 for all of them. */
export const readPageJournalSlice = (since: number): Promise<JournalSlice> =>
  inRing('readonly', async (rows) => {
    const found = rows.index('ts').getAll(IDBKeyRange.lowerBound(since))
    const lines = await requestResult<(JournalLine & { seq: number })[]>(found)
    const first = lines[0]?.ts ?? 0
    lines.sort((a, b) => a.seq - b.seq)
    return {
      text: lines.map((line) => `${line.text}\n`).join(''),
      bytes: lines.reduce((sum, line) => sum + line.bytes, 0),
      lines: lines.length,
      first,
    }
  })

/**
 * Runs one transaction on a short-lived connection, so that an open journal never blocks a device
 * reset.
 */
async function inRing<Result>(
  mode: IDBTransactionMode,
  work: (rows: IDBObjectStore, meta: IDBObjectStore) => Promise<Result>,
): Promise<Result> {
  const database = await openRing()
  try {
    const transaction = database.transaction([LINES, META], mode)
    const stores = [transaction.objectStore(LINES), transaction.objectStore(META)] as const
    const done = completed(transaction)
    const [, result] = await Promise.all([done, work(...stores)])
    return result
  } finally {
    database.close()
  }
}

function openRing(): Promise<IDBDatabase> {
  return new Promise((resolve, reject) => {
    const request = indexedDB.open(DATABASE, 1)
    let refused = false
    request.onupgradeneeded = () => {
      const options = { keyPath: 'seq', autoIncrement: true }
      request.result.createObjectStore(LINES, options).createIndex('ts', 'ts')
      request.result.createObjectStore(META)
    }
    request.onblocked = () => {
      refused = true
      reject(new Error('журнал страницы занят удалением'))
    }
    request.onerror = () => reject(request.error ?? new Error('журнал страницы не открылся'))
    request.onsuccess = () => {
      const database = request.result
      database.onversionchange = () => database.close()
      if (refused) database.close()
      else resolve(database)
    }
  })
}

const completed = (transaction: IDBTransaction): Promise<void> =>
  new Promise((resolve, reject) => {
    transaction.oncomplete = () => resolve()
    transaction.onerror = (event) => {
      const cause = (event.target as IDBRequest).error // bubbles up from the request that failed
      reject(new Error('запись журнала страницы не прошла', { cause }))
    }
    transaction.onabort = () => {
      reject(new Error('запись журнала страницы прервана', { cause: transaction.error }))
    }
  })

const requestResult = <Result>(request: IDBRequest<Result>): Promise<Result> =>
  new Promise((resolve, reject) => {
    request.onsuccess = () => resolve(request.result)
    request.onerror = () => reject(request.error ?? new Error('запись журнала страницы не прошла'))
  })

function trimmed(rows: IDBObjectStore, total: number, target: number): Promise<number> {
  return new Promise((resolve, reject) => {
    let left = total
    const oldest = rows.openCursor()
    oldest.onerror = () => reject(oldest.error ?? new Error('запись журнала страницы не прошла'))
    oldest.onsuccess = () => {
      const line = oldest.result
      if (!line || left <= target) return resolve(left)
      left -= (line.value as JournalLine).bytes
      line.delete()
      line.continue()
    }
  })
}
