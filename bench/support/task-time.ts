import type { Page } from 'playwright'
import { sleep } from '@/base/sleep'

/** Returns a function that measures how long the page's main thread works in the next `ms`. */
export async function taskTimeOf(page: Page): Promise<(ms: number) => Promise<number>> {
  const session = await page.context().newCDPSession(page)
  await session.send('Performance.enable', { timeDomain: 'threadTicks' })
  const soFar = async () => {
    const { metrics } = await session.send('Performance.getMetrics')
    return 1000 * (metrics.find(({ name }) => name === 'TaskDuration')?.value ?? 0)
  }
  return async (ms) => {
    const before = await soFar()
    await sleep(ms)
    return (await soFar()) - before
  }
}
