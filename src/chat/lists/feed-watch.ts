export const FEED_SNAPSHOT_MISSING_MS = 10_000
export const FEED_SNAPSHOT_SLOW_MS = 3000

export interface FeedWatch {
  /** Call when the first rows arrive. `filling` is true if more are still being read. */
  snapshot(filling: boolean): void
  stop(): void
}

/** Logs a warning if a chat's first rows are slow to arrive or never do. */
export function watchFeedSnapshot(
  chat: string,
  report: (line: string) => void = console.warn,
): FeedWatch {
  const start = Date.now()
  let isWaiting = true
  const missing = setTimeout(() => {
    report(`[Лента] ${chat}: снимка ленты нет ${FEED_SNAPSHOT_MISSING_MS} мс с подписки`)
  }, FEED_SNAPSHOT_MISSING_MS)
  const stop = () => {
    isWaiting = false
    clearTimeout(missing)
  }
  return {
    snapshot(filling) {
      if (!isWaiting) return
      stop()
      const taken = Date.now() - start
      if (taken < FEED_SNAPSHOT_SLOW_MS) return
      const more = filling ? ', лента ещё заполняется' : ''
      report(`[Лента] ${chat}: первый снимок через ${taken} мс${more}`)
    },
    stop,
  }
}
