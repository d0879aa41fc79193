// What a page was doing ends when it is closed. A note of it stays in localStorage, and the next page
// takes that over. A lock on each note tells other tabs that its page is still open.

import { sleep } from '@/base/sleep'
import { readLocalStorageJson, writeLocalStorage } from '../local-storage'
import { acquireTabLock, type ReleaseLock, tryTabLock } from './tab-locks'

/** A tab may see that a note was removed only some 20 ms after it could get the note's lock. */
const REMOVAL_DELAY_MS = 500

/** Writes a note. Returns a function that replaces it, or removes it if called without a new one. */
export function keepPageNote(key: string, first: unknown): (note?: unknown) => void {
  const locking = acquireTabLock(key)
  const write = (note?: unknown) => writeLocalStorage(key, JSON.stringify(note))
  write(first)
  return (note) => {
    write(note)
    if (note === undefined) void locking.then((release) => release())
  }
}

/**
 * Removes a note and returns it, or returns undefined if its page is still open. The caller must
 * validate the note.
 */
export async function takePageNote(key: string): Promise<unknown> {
  const release = await tryTabLock(key)
  return release && takeLocked(key, release)
}

/** Like `takePageNote`, but waits until the page has closed or has removed its note. */
export async function awaitPageNote(key: string): Promise<unknown> {
  const release = await acquireTabLock(key)
  await sleep(REMOVAL_DELAY_MS)
  return takeLocked(key, release)
}

function takeLocked(key: string, release: ReleaseLock): unknown {
  const note = readLocalStorageJson(key)
  writeLocalStorage(key, undefined)
  release()
  return note
}
