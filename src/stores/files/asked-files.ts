import { shallowReactive } from 'vue'

// The files whose download the user has asked for. Reading a mark is reactive for that file alone.

/** A download that gets going within this time never shows that it is searching. */
const WAIT_MS = 400

/** Begins the key of the note that names the files which "Download all" has still to fetch. */
export const DOWNLOAD_ALL_PREFIX = 'kiv-download-all:'

/** A file that waits for its turn has no timer yet. */
const timers = shallowReactive(new Map<string, ReturnType<typeof setTimeout> | undefined>())
const waited = shallowReactive(new Set<string>())

/** Marks a file whose download begins after those of other files. */
export function markFileQueued(fileId: string): void {
  if (fileId && !timers.has(fileId)) timers.set(fileId, undefined)
}

export function markFileAsked(fileId: string): void {
  if (!fileId || timers.get(fileId)) return
  const timer = setTimeout(() => waited.add(fileId), WAIT_MS)
  timers.set(fileId, timer)
}

export function clearFileAsked(fileId: string): void {
  clearTimeout(timers.get(fileId))
  timers.delete(fileId)
  waited.delete(fileId)
}

export const isFileAsked = (fileId: string): boolean => timers.has(fileId)

export const hasAskedFileWaited = (fileId: string): boolean => waited.has(fileId)
