import { vi } from 'vitest'

/** Waits until the check holds, on a machine that may be busy. */
export const until = <Answer>(
  check: () => Answer | Promise<Answer>,
  timeout = 30_000,
): Promise<Answer> => vi.waitFor(check, { timeout, interval: 20 })
