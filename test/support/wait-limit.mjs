/**
 * How long a test waits for a condition. Only something that never happens may reach this limit,
 * even on a busy machine, where the history sync can postpone a request by 30 s more than once.
 */
export const WAIT_LIMIT_MS = 90_000
