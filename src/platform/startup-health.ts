import { shallowReactive } from 'vue'

/** The key under which a failed sync with the key-vault extension is noted. */
export const LOCKHOLD_SYNC = 'lockholdAccount'

const problems = shallowReactive(new Map<string, string>())

/** Problems of the page's start that a settings page shows. Reading a reason is reactive. */
export const startupHealth = {
  note: (key: string, text: string): void => void problems.set(key, text),
  clear: (key: string): void => void problems.delete(key),
  /** Returns an empty string if there is no problem. */
  reason: (key: string): string => problems.get(key) ?? '',
}
