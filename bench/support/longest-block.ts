import type { Page } from 'playwright'

/**
 * Watches a page's main thread from now on. The returned function gives the longest task so far (ms),
 * or 0 if none took 50 ms, because the browser does not report shorter ones.
 */
export async function watchBlocks(page: Page): Promise<() => Promise<number>> {
  const tasks = await page.evaluateHandle(() => {
    const durations: number[] = []
    new PerformanceObserver((list) => {
      for (const { duration } of list.getEntries()) durations.push(duration)
    }).observe({ type: 'longtask' })
    return durations
  })
  return async () => Math.max(0, ...(await tasks.jsonValue()))
}
