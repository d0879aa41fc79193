// What a page was doing ends when it is closed. A note of it stays in localStorage, and the next page
// takes that over. A lock on each note tells other tabs that its page is still open.

import { readLocalStorageJson, writeLocalStorage } from '../local-storage'
import { acquireTabLock, tryTabLock } from './tab-locks'

/** Writes a note. Returns a function that removes it. */
export function keepPageNote(key: string, note: unknown): () => void {
  const locking = acquireTabLock(key)
  writeLocalStorage(key, JSON.stringify(note))
  return () => {
    writeLocalStorage(key, undefined)
    void locking.then((release) => release())
  }
}

/**
 * Removes a note and returns it, or returns undefined if its page is still open. The caller must
 * validate the note.
 */
export async function takePageNote(key: string): Promise<unknown> {
  const release = await tryTabLock(key)
  if (!release) return undefined
  const note = readLocalStorageJson(key)
  writeLocalStorage(key, undefined)
  release()
  return note
}
