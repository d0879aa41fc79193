import type { PongPayload } from '@/relay/frames'
import type { Client, Hub } from './hub'
import { frame, stringOrEmpty, type Fields } from './message'

/** A connection's presence state in one pool: what it announces and whom it watches. */
export interface Presence {
  /** The pool whose key the presence hashes derive from. Empty while presence is off. */
  pool: string
  /** The client's presence hash. Empty while the client is hidden. */
  own: string
  /** The watch list exactly as received, because pongs refer to positions in it. */
  list: unknown[] | undefined
  /** The position in the watch list at which the next pong continues. */
  next: number
}

export const HIDDEN: Presence = { pool: '', own: '', list: undefined, next: 0 }

/** Returns a connection's presence state in the ping's pool. */
export function presenceAfterPing(before: Presence, ping: Fields): Presence {
  const pool = stringOrEmpty(ping.p)
  const own = pool && stringOrEmpty(ping.h)
  return Array.isArray(ping.w) ? { pool, own, list: ping.w, next: 0 } : { ...before, pool, own }
}

/** Updates the hub for a change in a connection's presence, and notifies the watchers. */
export function applyPresenceChange(
  hub: Hub,
  client: Client,
  before: Presence,
  after: Presence,
  now: number,
): void {
  if (before.list !== after.list || before.pool !== after.pool) {
    for (const key of watched(before)) hub.watchers.remove(key, client)
    for (const key of watched(after)) hub.watchers.add(key, client)
  }
  if (before.own === after.own && before.pool === after.pool) return
  if (before.own && hub.online.remove(keyOf(before.pool, before.own), client))
    notifyWatchers(hub, before, false, now)
  if (after.own && hub.online.add(keyOf(after.pool, after.own), client))
    notifyWatchers(hub, after, true, now)
}

/**
 * Returns the online hashes in the next page of the watch list and advances the cursor. Returns an
 * empty object if there is no list.
 */
export function nextOnlinePage(
  hub: Hub,
  presence: Presence,
  length: number,
): Pick<PongPayload, 'on' | 'c'> {
  const { pool, list, next } = presence
  if (!pool || !list) return {}
  const end = length > 0 ? Math.min(next + length, list.length) : list.length
  const on = list
    .slice(next, end)
    .map(stringOrEmpty)
    .filter((hash) => hub.online.of(keyOf(pool, hash)).size > 0)
  presence.next = end < list.length ? end : 0
  return { on, c: presence.next }
}

const keyOf = (pool: string, hash: string): string => `${pool} ${hash}`

const watched = ({ pool, list }: Presence): string[] =>
  pool && list ? list.map((hash) => keyOf(pool, stringOrEmpty(hash))) : []

function notifyWatchers(hub: Hub, { pool, own }: Presence, on: boolean, now: number): void {
  const update = frame('presence_update', { h: own, on, ts: hub.nextUpdateTime(now) })
  for (const client of hub.watchers.of(keyOf(pool, own))) client.deliver(update)
}
