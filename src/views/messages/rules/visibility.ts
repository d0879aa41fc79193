/** The fraction of a row that must be visible for it to count as seen. */
export const SEEN_SHARE = 0.6

/** Thresholds for the rows' IntersectionObserver. */
export const VIEW_THRESHOLDS = [0, 0.05, 0.1, 0.2, 0.3, 0.4, 0.5, 0.6, 0.75, 0.9, 1]

/**
 * The vertical range of the page that is visible given the on-screen keyboard and zoom, in pixels.
 */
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
  /** The height of the visible area. */
  rootHeight?: number | undefined
  intersectionHeight: number
}

/**
 * Returns the visible fraction of a row. For a row taller than the viewport, returns the fraction
 * of the viewport that it fills.
 */
export function rowVisibleShare(heights: RowHeights): number {
  const { elementHeight, rootHeight = 0, intersectionHeight } = heights
  if (!(elementHeight > 0 && intersectionHeight > 0)) return 0
  const whole = rootHeight > 0 ? Math.min(elementHeight, rootHeight) : elementHeight
  return Math.min(1, intersectionHeight / whole)
}

export type RowIntersection = Pick<
  IntersectionObserverEntry,
  'boundingClientRect' | 'intersectionRect' | 'rootBounds'
>

export function isRowInView(
  { boundingClientRect, intersectionRect, rootBounds }: RowIntersection,
  share = SEEN_SHARE,
  band = visualViewportBand(),
): boolean {
  const elementHeight = boundingClientRect.height
  const { top, bottom, height } = intersectionRect
  const intersectionHeight = band
    ? Math.max(0, Math.min(bottom, band.bottom) - Math.max(top, band.top))
    : height
  const heights = [elementHeight, rootBounds?.height ?? 0, band ? band.bottom - band.top : 0]
  const rootHeight = Math.min(...heights.filter((each) => each > 0))
  return rowVisibleShare({ elementHeight, rootHeight, intersectionHeight }) >= share
}

export interface UnreadHighlightInput {
  own: boolean
  /** The read position when the chat was opened, in microseconds. 0 if unknown. */
  snapshot: number
  orderKey: number
  /** When the chat was opened, in milliseconds since the Unix epoch. */
  openedAt: number
  createdAt: Date
  /** Whether the user is watching new messages arrive. */
  isLive: boolean
}

/**
 * Whether to highlight a row as unread. Messages that arrive while the user is watching are not
 * highlighted.
 */
export function qualifiesForUnreadHighlight(facts: UnreadHighlightInput): boolean {
  const { own, snapshot, orderKey, openedAt, createdAt, isLive } = facts
  if (own || !snapshot || orderKey <= snapshot) return false
  return !(openedAt && createdAt.getTime() > openedAt && isLive)
}
