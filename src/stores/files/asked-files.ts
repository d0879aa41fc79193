import { shallowReactive } from 'vue'

// The files whose download the user has asked for. Reading a mark is reactive for that file alone.

/** A download that gets going within this time never shows that it is searching. */
const WAIT_MS = 400

const timers = shallowReactive(new Map<string, ReturnType<typeof setTimeout>>())
const waited = shallowReactive(new Set<string>())

export function markFileAsked(fileId: string): void {
  if (!fileId || timers.has(fileId)) return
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
