import type { TimelineRow, TimelineValue } from '@/client/contract/types'
import { orderKeyOf } from '@/storage/messages/order'
import type { TimelineWindow } from './context'

export const DEFAULT_WINDOW = 20
export const WINDOW_STEP = 50
export const WINDOW_MAX = 500

/** How the reader stands to the rows. */
export interface FeedView {
  nearBottom: boolean
  /** All up to this order key is read; 0 when nobody knows. */
  mark: number
  /** Id of the first message in view. */
  place?: () => string | undefined
}

/** Whether a value is shown, and which window is asked for next. */
export interface WindowVerdict {
  show: boolean
  next?: TimelineWindow
}

const isAnchored = ({ around, aroundTs }: TimelineWindow): boolean =>
  around !== undefined || aroundTs !== undefined

export const isSameWindow = (a: TimelineWindow, b: TimelineWindow): boolean =>
  a.limit === b.limit && a.around === b.around && a.aroundTs === b.aroundTs

/**
 * What becomes of a value. Somebody asked for this very window: it is shown as it is. Otherwise it
 * must skip nothing that the reader has not seen. `shown` are the rows of the value before; without
 * them, it must reach the read mark.
 */
export function judgeValue(
  value: Pick<TimelineValue, 'messages' | 'hasOlder' | 'hasNewer'>,
  window: TimelineWindow,
  wanted: 'as it is' | { shown: readonly TimelineRow[]; view: FeedView },
): WindowVerdict {
  const { limit } = window
  // Once it reaches the newest row, new ones are to come in.
  if (isAnchored(window)) return { show: true, ...(!value.hasNewer && { next: { limit } }) }
  if (wanted === 'as it is') return { show: true }

  const { shown, view } = wanted
  const [oldest] = value.messages
  const from = neededFrom(shown, view)
  if (!oldest || !value.hasOlder || orderKeyOf(oldest) <= from) return { show: true }
  if (limit < WINDOW_MAX) return { show: false, next: grown(window) }
  // No window holds all of it. At the bottom, one goes on from the last read row.
  if (view.nearBottom && view.mark >= from) return { show: false, next: { limit, aroundTs: from } }
  // What is in view has to stay. Rows above it come back when somebody scrolls there.
  const place = view.place?.() ?? shown[Math.floor(shown.length / 2)]!.id
  if (value.messages.some(({ id }) => id === place)) return { show: true }
  return { show: false, next: { limit, around: place } }
}

/** The order key that a window has to reach back to. */
function neededFrom(shown: readonly TimelineRow[], { nearBottom, mark }: FeedView): number {
  const oldest = shown[0] && orderKeyOf(shown[0])
  // Whoever reads higher up must not lose a row; at the bottom, only what is unread counts.
  if (!nearBottom) return oldest ?? Infinity
  return mark > 0 ? Math.max(mark, oldest ?? 0) : Infinity
}

export const grown = (window: TimelineWindow, step = WINDOW_STEP): TimelineWindow => ({
  ...window,
  limit: Math.min(window.limit + step, WINDOW_MAX),
})

/**
 * The window in which a chat opens. Nothing when everything is read: the newest rows are right then.
 * `readAt` comes from a node, `cursor` from this device.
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
