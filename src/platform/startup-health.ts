import { shallowReactive } from 'vue'

/** The key under which a failed sync with the key-vault extension is noted. */
export const LOCKHOLD_SYNC = 'lockholdAccount'

const problems = shallowReactive(new Map<string, unknown>())

/** Problems of the page's start that a settings page shows. Reading one is reactive. */
export const startupHealth = {
  note: (key: string, error: unknown): void => void problems.set(key, error),
  clear: (key: string): void => void problems.delete(key),
  /** Returns the error that was noted, or undefined if there is no problem. */
  problem: (key: string): unknown => problems.get(key),
}
