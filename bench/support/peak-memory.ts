import { readFileSync } from 'node:fs'
import type { Page } from 'playwright'

const SAMPLE_MS = 100

/**
 * Starts sampling the resident size of the browser's renderers, on Linux. Returns a function that
 * stops and returns the peak in MiB. One reading at the end would not do: Chromium resets the
 * kernel's record of the peak from time to time.
 */
export async function watchPeakMemory(page: Page): Promise<() => number> {
  const session = await page.context().browser()!.newBrowserCDPSession()
  const { processInfo } = await session.send('SystemInfo.getProcessInfo')
  const renderers = processInfo.filter(({ type }) => type === 'renderer')
  let peak = 0
  const timer = setInterval(() => {
    peak = Math.max(peak, ...renderers.map(({ id }) => recentPeakOf(id)))
  }, SAMPLE_MS)
  return () => {
    clearInterval(timer)
    return peak
  }
}

function recentPeakOf(pid: number): number {
  try {
    return Number(/VmHWM:\s+(\d+)/.exec(readFileSync(`/proc/${pid}/status`, 'utf8'))![1]) / 1024
  } catch {
    // Chromium ends spare renderers whenever it likes.
    return 0
  }
}
