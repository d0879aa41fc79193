export const FEED_SNAPSHOT_MISSING_MS = 10_000
export const FEED_SNAPSHOT_SLOW_MS = 3000

export interface FeedWatch {
  /** The first rows are here. `filling`: more of them are still being read. */
  snapshot(filling: boolean): void
  stop(): void
}

/** Reports a chat whose first rows come late or not at all. */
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
