import type { PlaybackMode } from './types'

export interface PlaylistItem {
  id: string
  /** "unreachable" if the file did not arrive in time when it was last waited for. */
  state: 'here' | 'coming' | 'unreachable'
}

export interface PlaylistPick {
  id: string
  /** Whether the file has to arrive first. */
  wait: boolean
}

export const PREFETCH_AHEAD = 2

/** Returns the item that a mode chooses after the current one, or undefined if there is none. */
export function nextPlaylistItem(
  items: readonly PlaylistItem[],
  currentId: string,
  mode: PlaybackMode,
  isOffline: boolean,
): PlaylistPick | undefined {
  const current = items.findIndex(({ id }) => id === currentId)
  if (current < 0 || mode === 'stop') return undefined
  if (mode === 'one') return toPick(items[current])
  const isReachable = ({ state }: PlaylistItem) =>
    state === 'here' || (state === 'coming' && !isOffline)
  if (mode !== 'shuffle') return toPick(itemsFrom(items, current, mode).find(isReachable))
  const others = items.toSpliced(current, 1).filter(isReachable)
  return toPick(others[Math.floor(Math.random() * others.length)])
}

/** Returns the files to fetch while the chosen one plays. */
export const prefetchAhead = (
  items: readonly PlaylistItem[],
  fromId: string,
  mode: PlaybackMode,
): string[] =>
  mode === 'down' || mode === 'up'
    ? itemsFrom(
        items,
        items.findIndex(({ id }) => id === fromId),
        mode,
      )
        .filter(({ state }) => state === 'coming')
        .slice(0, PREFETCH_AHEAD)
        .map(({ id }) => id)
    : []

/** The items behind a position, in the direction of the mode. */
const itemsFrom = (items: readonly PlaylistItem[], position: number, mode: 'down' | 'up') =>
  mode === 'up' ? items.slice(0, Math.max(0, position)).toReversed() : items.slice(position + 1)

const toPick = (item: PlaylistItem | undefined): PlaylistPick | undefined =>
  item && { id: item.id, wait: item.state !== 'here' }
