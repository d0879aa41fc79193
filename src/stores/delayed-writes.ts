import { writeLocalStorage } from '@/platform/local-storage'

/**
 * Longer texts are saved only when typing pauses, because the cost of a write grows with its
 * length.
 */
const LONG_TEXT = 16 * 1024
const PAUSE_MS = 300

export type DelayedWrites = ReturnType<typeof createDelayedWrites>

/** Writes short texts to localStorage at once, and long ones after a pause or when the page is left. */
export function createDelayedWrites() {
  const waiting = new Map<string, { text: () => string | undefined; timer: Timer }>()

  function write(key: string): void {
    const long = waiting.get(key)
    forget(key)
    if (long) writeLocalStorage(key, long.text())
  }

  function forget(key: string): void {
    clearTimeout(waiting.get(key)?.timer)
    waiting.delete(key)
  }

  const flush = (): void => {
    for (const key of waiting.keys()) write(key)
  }
  globalThis.addEventListener?.('pagehide', flush)

  return {
    /** Saves a text of about this length. `text` is a callback because serializing is slow too. */
    keep(key: string, length: number, text: () => string | undefined): void {
      forget(key)
      if (length <= LONG_TEXT) return writeLocalStorage(key, text())
      waiting.set(key, { text, timer: setTimeout(() => write(key), PAUSE_MS) })
    },
    remove(key: string): void {
      forget(key)
      writeLocalStorage(key, undefined)
    },
    flush,
  }
}

type Timer = ReturnType<typeof setTimeout>
