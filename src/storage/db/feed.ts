/*
 * Holds the latest change of each timeline row, by database name, until someone collects them.
 * `noteFeedChange` stores a change and then calls the listeners, which receive no data;
 * `takeFeedChanges` returns the batch and empties it.
 */
import type { MessageSearchRow } from '../schema'

/** A timeline row that was written, or null when it was deleted. */
type Change = MessageSearchRow | null

// By database name. Changes are only kept while somebody listens.
const pending = new Map<string, Map<string, Change>>()
const listeners = new Map<string, Set<() => void>>()

export function noteFeedChange(database: string, id: string | undefined, row: Change): void {
  const heard = listeners.get(database)
  if (!id || !heard) return
  const changes = pending.get(database)
  // A later change replaces the earlier one but keeps its place, so writing b and then deleting it
  // leaves one entry with null.
  if (changes) changes.set(id, row)
  else pending.set(database, new Map([[id, row]]))
  for (const listener of heard) {
    try {
      listener()
    } catch (error) {
      console.warn('[MessageFeed] A listener failed:', error)
    }
  }
}

export function takeFeedChanges(database: string): { id: string; row: Change }[] {
  const changes = pending.get(database) ?? new Map<string, Change>()
  pending.delete(database)
  return Array.from(changes, ([id, row]) => ({ id, row }))
}

export const pendingFeedChanges = (database: string): number => pending.get(database)?.size ?? 0

export const dropFeedChanges = (database: string): void => void pending.delete(database)

export function subscribeFeedChanges(database: string, listener: () => void): () => void {
  const heard = listeners.get(database) ?? new Set()
  listeners.set(database, heard.add(listener))
  return () => {
    heard.delete(listener)
    // If this runs twice, the name may by then belong to a newer set of listeners, which must
    // stay.
    if (!heard.size && listeners.get(database) === heard) listeners.delete(database)
  }
}
