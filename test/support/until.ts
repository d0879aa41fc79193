import { expect, vi } from 'vitest'
import { WAIT_LIMIT_MS } from './wait-limit.mjs'

/** Retries `check` until it stops throwing. Pass `timeout` only to wait longer than usual. */
export const until = <Result>(
  check: () => Result | Promise<Result>,
  timeout = WAIT_LIMIT_MS,
): Promise<Result> => vi.waitFor(check, { timeout, interval: 20 })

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
