import type { TimelineRow, TimelineValue } from '@/client/contract/types'
import { orderKeyOf } from '@/storage/messages/order'
import type { TimelineWindow } from '../types'

export const DEFAULT_WINDOW = 20
export const WINDOW_STEP = 50
export const WINDOW_MAX = 500

/** The user's scroll and read position in the timeline. */
export interface TimelineViewport {
  nearBottom: boolean
  /** Order key up to which everything is read; 0 if unknown. */
  mark: number
  /** Returns the id of the first visible message. */
  place?: () => string | undefined
}

interface OnScreen {
  shown: readonly TimelineRow[]
  view: TimelineViewport
}

/** Whether to show a delivered window, and which window to request next. */
export interface WindowVerdict {
  show: boolean
  next?: TimelineWindow
}

export const isAnchored = ({ around, aroundTs }: TimelineWindow): boolean =>
  around !== undefined || aroundTs !== undefined

export const isSameWindow = (a: TimelineWindow, b: TimelineWindow): boolean =>
  a.limit === b.limit && a.around === b.around && a.aroundTs === b.aroundTs

/**
 * Decides whether to show a delivered window. An explicitly requested one ("as it is") is always
 * shown. Any other must not skip rows that the user has not seen. `shown` holds the rows displayed
 * before; if it is empty, the window must reach back to the read mark.
 */
export function evaluateWindow(
  value: Pick<TimelineValue, 'messages' | 'hasOlder' | 'hasNewer'>,
  window: TimelineWindow,
  wanted: 'as it is' | OnScreen,
): WindowVerdict {
  const { limit } = window
  if (isAnchored(window)) {
    const isLeft = window.around && wanted !== 'as it is' && wanted.view.nearBottom
    // The user has gone to the newest row since the window was to move around another one.
    if (isLeft && value.hasNewer) return { show: false, next: { limit } }
    // History that arrives between the anchor and the visible row can push that row out.
    const dropped = wanted === 'as it is' ? undefined : droppedPlace(value.messages, wanted)
    if (dropped && dropped !== window.around)
      return { show: false, next: { limit, around: dropped } }
    // Once the window reaches the newest row, drop the anchor so that new messages appear.
    return { show: true, ...(!value.hasNewer && { next: { limit } }) }
  }
  if (wanted === 'as it is') return { show: true }

  const { shown, view } = wanted
  const [oldest] = value.messages
  const from = neededFrom(shown, view)
  if (!oldest || !value.hasOlder || orderKeyOf(oldest) <= from) return { show: true }
  // Every step reads the whole window again, so a long burst must not take many.
  if (limit < WINDOW_MAX)
    return { show: false, next: growWindow(window, Math.max(WINDOW_STEP, Math.ceil(limit / 2))) }
  // The range exceeds the largest window. If the user is at the bottom, continue from the last read
  // row.
  if (view.nearBottom && view.mark >= from) return { show: false, next: { limit, aroundTs: from } }
  // Keep the visible row in the window. Rows above it are reloaded when the user scrolls up.
  const place = view.place?.() ?? shown[Math.floor(shown.length / 2)]!.id
  if (value.messages.some(({ id }) => id === place)) return { show: true }
  return { show: false, next: { limit, around: place } }
}

/** Returns the id of the first visible row if it is not among `rows`. */
function droppedPlace(rows: readonly TimelineRow[], { shown, view }: OnScreen): string | undefined {
  const place = view.nearBottom ? undefined : view.place?.()
  const isPlace = ({ id }: TimelineRow) => id === place
  return shown.some(isPlace) && !rows.some(isPlace) ? place : undefined
}

/** Returns the oldest order key that the window must include. */
function neededFrom(shown: readonly TimelineRow[], { nearBottom, mark }: TimelineViewport): number {
  const oldest = shown[0] && orderKeyOf(shown[0])
  // A user who has scrolled up must not lose any row; at the bottom, only unread rows matter.
  if (!nearBottom) return oldest ?? Infinity
  return mark > 0 ? Math.max(mark, oldest ?? 0) : Infinity
}

export const growWindow = (window: TimelineWindow, step = WINDOW_STEP): TimelineWindow => ({
  ...window,
  limit: Math.min(window.limit + step, WINDOW_MAX),
})

/**
 * Returns the window to open a chat with, or undefined if nothing is unread and the newest rows
 * will do. `readAt` comes from a local node, `cursor` from this device.
 */
export function openingWindow(
  unread: number,
  readAt: number | undefined,
  cursor: number,
): TimelineWindow | undefined {
  if (unread <= 0) return undefined
  if (readAt && readAt > 0) return { limit: DEFAULT_WINDOW, aroundTs: readAt }
  const limit = unread + DEFAULT_WINDOW
  if (limit > WINDOW_MAX && cursor > 0) return { limit: DEFAULT_WINDOW, aroundTs: cursor }
  return { limit: Math.min(limit, WINDOW_MAX) }
}
