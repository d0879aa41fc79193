import type { PongPayload } from '@/relay/frames'
import type { Client, Hub } from './hub'
import { frame, textOf, type Members } from './message'

/** What a connection tells and asks about who is online. */
export interface Presence {
  /** The pool whose key makes the hashes; empty while there is no presence. */
  pool: string
  /** The own hash; empty while hidden. */
  own: string
  /** The watch list as it was sent: answers count positions in it. */
  list: unknown[] | undefined
  /** Where the next answer goes on. */
  next: number
}

export const HIDDEN: Presence = { pool: '', own: '', list: undefined, next: 0 }

/** What a ping makes of a connection's presence. */
export function told(before: Presence, ping: Members): Presence {
  const pool = textOf(ping.p)
  const own = pool && textOf(ping.h)
  return Array.isArray(ping.w) ? { pool, own, list: ping.w, next: 0 } : { ...before, pool, own }
}

/** Moves a connection between the groups of the hub, and tells the watchers. */
export function change(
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
    tellWatchers(hub, before, false, now)
  if (after.own && hub.online.add(keyOf(after.pool, after.own), client))
    tellWatchers(hub, after, true, now)
}

/** Who is online in the next piece of the watch list; nothing without a list. */
export function nextPiece(
  hub: Hub,
  presence: Presence,
  length: number,
): Pick<PongPayload, 'on' | 'c'> {
  const { pool, list, next } = presence
  if (!pool || !list) return {}
  const end = length > 0 ? Math.min(next + length, list.length) : list.length
  const on = list
    .slice(next, end)
    .map(textOf)
    .filter((hash) => hub.online.of(keyOf(pool, hash)).size > 0)
  presence.next = end < list.length ? end : 0
  return { on, c: presence.next }
}

const keyOf = (pool: string, hash: string): string => `${pool} ${hash}`

const watched = ({ pool, list }: Presence): string[] =>
  pool && list ? list.map((hash) => keyOf(pool, textOf(hash))) : []

function tellWatchers(hub: Hub, { pool, own }: Presence, on: boolean, now: number): void {
  const update = frame('presence_update', { h: own, on, ts: hub.updateTime(now) })
  for (const client of hub.watchers.of(keyOf(pool, own))) client.deliver(update)
}
