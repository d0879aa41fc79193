import type { Page } from 'playwright'

/** A page rests once it has neither sent nor read anything for this long. */
const QUIET_MS = 5000

declare global {
  /**
   * What the page has sent and read since it was opened. `at` is the time of the last of it, and
   * `askedAt` that of the last request for history.
   */
  var work: { bytes: number; rows: number; at: number; askedAt: number }
}

/**
 * Waits until the page has reached the relay and rests again. `bytesBefore` is what it had sent earlier.
 * Returns all that it has done since it was opened, and when it had asked for history in the last
 * chat. With nobody there to answer, it has then caught up: what follows are pings, and saved settings
 * that leave after fixed pauses.
 */
export async function caughtUp(
  page: Page,
  bytesBefore: number,
): Promise<{ ms: number; bytes: number; rows: number }> {
  const isDone = ([quietMs, bytes]: readonly [number, number]) =>
    work.bytes > bytes && performance.now() - work.at > quietMs
  await page.waitForFunction(isDone, [QUIET_MS, bytesBefore] as const, { polling: 500 })
  const { askedAt: ms, bytes, rows } = await page.evaluate(() => work)
  return { ms, bytes, rows }
}

/** Counts what the page sends to relays, and the rows that it reads from IndexedDB. */
export function countWork(): void {
  const REQUEST = /"(cl|sy)":"q"/
  globalThis.work = { bytes: 0, rows: 0, at: performance.now(), askedAt: 0 }
  globalThis.WebSocket = class extends WebSocket {
    override send(frame: string) {
      work.bytes += frame.length
      work.at = performance.now()
      if (REQUEST.test(frame)) work.askedAt = work.at
      super.send(frame)
    }
  }
  const reads = ['get', 'getKey', 'getAll', 'getAllKeys', 'openCursor', 'openKeyCursor'] as const
  for (const source of [IDBObjectStore.prototype, IDBIndex.prototype])
    for (const name of reads) {
      const read = source[name] as (...args: unknown[]) => IDBRequest<unknown>
      Object.assign(source, {
        [name](...args: unknown[]) {
          const request = read.apply(this, args)
          request.addEventListener('success', () => {
            const { result } = request
            work.rows += Array.isArray(result) ? result.length : Number(Boolean(result))
            work.at = performance.now()
          })
          return request
        },
      })
    }
}
