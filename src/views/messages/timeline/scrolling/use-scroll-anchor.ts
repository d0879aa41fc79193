import { useEventListener, useResizeObserver } from '@vueuse/core'
import { computed, type Ref, shallowRef } from 'vue'
import { Listeners } from '@/base/listeners'
import { rowsInView } from '../row-elements'
import type { Timeline } from '../use-timeline'

/** Distances from the bottom of the timeline, in pixels. */
export const NEAR_BOTTOM = 80
const AT_BOTTOM = 4

type Edge = 'top' | 'bottom'

interface Anchor {
  rows: { row: Element; top: number; bottom: number }[]
  /** The scroll offset and scroll height when the anchor was captured. */
  offset: number
  height: number
}

export interface ScrollAnchor {
  /** Whether the view is at the end of the loaded rows and sticks to it. */
  isNearBottom: Readonly<Ref<boolean>>
  /** Whether the view shows the chat's newest messages, with none left to load below. */
  isAtNewest: Readonly<Ref<boolean>>
  isAtBottom: () => boolean
  /** Whether the view is at least one viewport height above the end of the loaded rows. */
  isFar: Readonly<Ref<boolean>>
  /** Whether new rows have come in below the view, which has not been at the bottom since. */
  isBehind: Readonly<Ref<boolean>>
  /** The scroll offset: 0 at the end of the loaded rows, and negative above it. */
  offset: () => number
  scrollBy: (distance: number) => void
  /** Recomputes `isNearBottom` and the anchor from the current scroll position. */
  settle: () => void
  /** Lets new rows come in below the view, until it is scrolled to the bottom again. */
  leaveBottom: () => void
  /** The same for rows that are coming in now. */
  fallBehind: () => void
  /** Call before the rows change. Captures an anchor even when near the bottom. */
  hold: () => void
  /**
   * Call after the rows changed, in the same tick, so that any change of offset is clamping and not
   * scrolling. Anchors by the bottom edge, because a row may have lost the name or date above it.
   */
  restoreAfterChange: () => void
  drop: () => void
  /** Drops the anchor for a click that expands or collapses a row, which then positions itself. */
  releaseForClick: () => void
  /**
   * Calls the listener after each scroll event, once the anchor has been updated. `isForeign` is
   * false if the anchor itself has scrolled.
   */
  onScroll: (listener: (isForeign: boolean) => void) => void
}

/**
 * Scroll anchoring: keeps the visible rows in place when rows around them are added, removed or
 * resized.
 */
export function useScrollAnchor({ scroller, content, hasNewer }: Timeline): ScrollAnchor {
  const isNearBottom = shallowRef(true)
  const isFar = shallowRef(false)
  const isBehind = shallowRef(false)
  const isAtNewest = computed(() => isNearBottom.value && !hasNewer.value)
  const scrolls = new Listeners<[isForeign: boolean]>('[MessageList] Scroll listener:')
  let anchor: Anchor | undefined
  /** The last scroll offset that we set ourselves. */
  let ownOffset = 0

  const offset = (): number => scroller.value?.scrollTop ?? 0

  /** Records the positions of the visible rows. */
  function capture({ evenNearBottom = false, drift = 0 } = {}): void {
    anchor = undefined
    if (!scroller.value || !content.value) return
    if (isNearBottom.value && !evenNearBottom) return
    const rows = rowsInView(scroller.value, content.value).map((row) => {
      const { top, bottom } = row.getBoundingClientRect()
      return { row, top: top - drift, bottom: bottom - drift }
    })
    anchor = { rows, offset: offset(), height: scroller.value.scrollHeight }
  }

  /** Scrolls to cancel any shift of the recorded rows that was not caused by scrolling. */
  function restore(edge: Edge = 'top', hasScrolled = true): void {
    // A collapsed viewport has no visible rows to anchor on, so the earlier anchor is kept.
    if (!anchor || !scroller.value?.clientHeight) return
    const place = anchor.rows.find(({ row }) => row.isConnected)
    if (!place || (hasScrolled && wasClamped(scroller.value, anchor))) return capture()
    const scrolled = hasScrolled ? offset() - offsetInRange(scroller.value, anchor) : 0
    const shift = place.row.getBoundingClientRect()[edge] - place[edge] + scrolled
    if (Math.abs(shift) >= 0.5) scrollBy(shift)
    // Scroll offsets are rounded to device pixels. Carry the remainder so that it doesn't
    // accumulate.
    const drift = place.row.getBoundingClientRect()[edge] - place[edge] + scrolled
    if (offset() < -NEAR_BOTTOM) isNearBottom.value = false
    capture({ evenNearBottom: true, drift: Math.abs(drift) < 1 ? drift : 0 })
  }

  function scrollBy(distance: number): void {
    if (!scroller.value) return
    scroller.value.scrollTop += distance
    ownOffset = offset()
  }

  function settle(): void {
    isNearBottom.value = offset() >= -NEAR_BOTTOM
    if (isNearBottom.value) isBehind.value = false
    capture()
  }

  function onScroll(): void {
    const isForeign = offset() !== ownOffset
    if (isForeign) {
      ownOffset = NaN
      restore()
      settle()
    }
    isFar.value = offset() <= -(scroller.value?.clientHeight ?? 0)
    scrolls.emit(isForeign)
  }

  const isAnchoredAboveBottom = (): boolean => anchor !== undefined && anchor.offset < -AT_BOTTOM

  function onResize(): void {
    const wasAbove = isAnchoredAboveBottom()
    restore()
    // No foreign scroll tells that the viewport has grown down to the newest row.
    if (wasAbove && !isAnchoredAboveBottom()) settle()
  }

  useEventListener(scroller, 'scroll', onScroll, { passive: true })
  useResizeObserver([scroller, content], onResize)

  return {
    isNearBottom,
    isAtNewest,
    isAtBottom: () => offset() >= -AT_BOTTOM,
    isFar,
    isBehind,
    offset,
    scrollBy,
    settle,
    leaveBottom: () => void (isNearBottom.value = false),
    fallBehind(): void {
      isNearBottom.value = false
      isBehind.value = true
    },
    hold(): void {
      restore()
      if (!anchor) capture({ evenNearBottom: true })
    },
    restoreAfterChange: () => restore('bottom', false),
    drop: () => void (anchor = undefined),
    releaseForClick(): void {
      anchor = undefined
      setTimeout(settle)
    },
    onScroll: (listener) => void scrolls.add(listener),
  }
}

/** Whether rows were removed at the top and the browser clamped the scroll offset as a result. */
const wasClamped = ({ scrollHeight, clientHeight, scrollTop }: HTMLElement, { height }: Anchor) =>
  scrollHeight < height && scrollTop <= clientHeight - scrollHeight + 1

/**
 * Returns the anchor's scroll offset, limited to what can still be reached. Near the oldest row, the
 * browser clamps the offset when the viewport grows, which must not count as scrolling.
 */
function offsetInRange({ scrollHeight, clientHeight }: HTMLElement, { offset }: Anchor): number {
  const lowest = clientHeight - scrollHeight
  // Both heights are rounded.
  return offset < lowest - 1 ? lowest : offset
}
