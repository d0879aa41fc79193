import { KeyedListeners } from '@/base/listeners'
import type { MessageSearchRow } from '../schema'

/** The search row of a timeline message that was written, or null if the message was deleted. */
type Change = MessageSearchRow | null

// Both maps are keyed by database name. Changes are collected only while there is a listener.
const pending = new Map<string, Map<string, Change>>()
const listeners = new KeyedListeners('[MessageFeed] A listener failed:')

export function noteFeedChange(database: string, id: string | undefined, row: Change): void {
  if (!id || !listeners.has(database)) return
  const changes = pending.get(database)
  if (changes) changes.set(id, row)
  else pending.set(database, new Map([[id, row]]))
  listeners.emit(database)
}

export function takeFeedChanges(database: string): { id: string; row: Change }[] {
  const changes = pending.get(database) ?? new Map<string, Change>()
  pending.delete(database)
  return Array.from(changes, ([id, row]) => ({ id, row }))
}

export const pendingFeedChanges = (database: string): number => pending.get(database)?.size ?? 0

export const dropFeedChanges = (database: string): void => void pending.delete(database)

export function subscribeFeedChanges(database: string, listener: () => void): () => void {
  return listeners.add(database, listener)
}
