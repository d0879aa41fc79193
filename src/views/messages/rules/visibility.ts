/** The part of a row that must be in view for it to count as seen. */
export const SEEN_SHARE = 0.6

/** The shares at which observers report. */
export const VIEW_THRESHOLDS = [0, 0.05, 0.1, 0.2, 0.3, 0.4, 0.5, 0.6, 0.75, 0.9, 1]

/** Part of the page that the screen shows, keyboard and zoom considered. Pixels. */
export interface ViewportBand {
  top: number
  bottom: number
}

export function visualViewportBand(): ViewportBand | undefined {
  const viewport = globalThis.visualViewport
  if (!viewport || !(viewport.height > 0)) return undefined
  return { top: viewport.offsetTop, bottom: viewport.offsetTop + viewport.height }
}

export interface RowHeights {
  elementHeight: number
  /** The room that there is. */
  rootHeight?: number | undefined
  intersectionHeight: number
}

/** How much of a row is in view; of one that is taller than the room, how much of the room it fills. */
export function rowVisibleShare(heights: RowHeights): number {
  const { elementHeight, rootHeight = 0, intersectionHeight } = heights
  if (!(elementHeight > 0 && intersectionHeight > 0)) return 0
  const whole = rootHeight > 0 ? Math.min(elementHeight, rootHeight) : elementHeight
  return Math.min(1, intersectionHeight / whole)
}

export type RowReport = Pick<
  IntersectionObserverEntry,
  'boundingClientRect' | 'intersectionRect' | 'rootBounds'
>

export function isRowInView(
  { boundingClientRect, intersectionRect, rootBounds }: RowReport,
  share = SEEN_SHARE,
  band = visualViewportBand(),
): boolean {
  const elementHeight = boundingClientRect.height
  const { top, bottom, height } = intersectionRect
  const intersectionHeight = band
    ? Math.max(0, Math.min(bottom, band.bottom) - Math.max(top, band.top))
    : height
  const rooms = [elementHeight, rootBounds?.height ?? 0, band ? band.bottom - band.top : 0]
  const rootHeight = Math.min(...rooms.filter((room) => room > 0))
  return rowVisibleShare({ elementHeight, rootHeight, intersectionHeight }) >= share
}

export interface UnreadFacts {
  own: boolean
  /** How far the chat was read as it was opened (microseconds); 0: not known. */
  snapshot: number
  orderKey: number
  /** When it was opened (ms). */
  openedAt: number
  createdAt: Date
  /** Somebody watches new messages come in. */
  isLive: boolean
}

/** Whether a row is new to the person who opened the chat. */
export function qualifiesForUnreadHighlight(facts: UnreadFacts): boolean {
  const { own, snapshot, orderKey, openedAt, createdAt, isLive } = facts
  if (own || !snapshot || orderKey <= snapshot) return false
  return !(openedAt && createdAt.getTime() > openedAt && isLive)
}
