// localStorage helpers that never throw. If storage is blocked or full, writes are silently
// dropped.

export function readLocalStorage(key: string): string | undefined {
  try {
    return localStorage.getItem(key) ?? undefined
  } catch {
    return undefined
  }
}

/** Stores a string. Passing undefined removes the key. */
export function writeLocalStorage(key: string, text: string | undefined): void {
  try {
    if (text === undefined) localStorage.removeItem(key)
    else localStorage.setItem(key, text)
  } catch {}
}

/** Calls back when another tab has changed the key, or has cleared the storage. */
export function onStoredElsewhere(key: string, callback: () => void): void {
  globalThis.addEventListener?.('storage', (event) => {
    if (event.key === key || event.key === null) callback()
  })
}

/**
 * Returns the stored JSON value, or null if it is missing or malformed. The caller must validate
 * it.
 */
export function readLocalStorageJson(key: string): unknown {
  try {
    return JSON.parse(readLocalStorage(key) ?? 'null')
  } catch {
    return null
  }
}

/** Returns the stored keys that start with the prefix. */
export function localStorageKeys(prefix: string): string[] {
  try {
    const keys = Array.from(localStorage, (_, index) => localStorage.key(index) ?? '')
    return keys.filter((key) => key.startsWith(prefix))
  } catch {
    return []
  }
}
