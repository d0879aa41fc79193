import { expect, vi } from 'vitest'
import { sleep } from '@/base/sleep'
import { WAIT_LIMIT_MS } from './wait-limit.mjs'

/** Whether the test's clock stands still until something waits for it, see `useVirtualTime`. */
export const clock = { isVirtual: false }

/** Retries `check` until it stops throwing. Pass `timeout` only to wait longer than usual. */
export const until = <Result>(
  check: () => Result | Promise<Result>,
  timeout = WAIT_LIMIT_MS,
): Promise<Result> =>
  clock.isVirtual ? retryByClock(check, timeout) : vi.waitFor(check, { timeout, interval: 20 })

/** Pauses on the test's clock. During real pauses, a virtual one would run hours ahead. */
async function retryByClock<Result>(
  check: () => Result | Promise<Result>,
  timeout: number,
): Promise<Result> {
  for (const end = Date.now() + timeout; ;) {
    try {
      return await check()
    } catch (error) {
      if (Date.now() >= end) throw error
    }
    await sleep(100)
  }
}

/** Waits until a count has not changed for `quietMs`, and returns it. */
export function untilStable(count: () => number | Promise<number>, quietMs: number) {
  let last = { value: NaN, since: 0 }
  return until(async () => {
    const value = await count()
    if (value !== last.value) last = { value, since: performance.now() }
    expect(performance.now() - last.since, `time at ${value}`).toBeGreaterThanOrEqual(quietMs)
    return value
  })
}
