import { useResizeObserver } from '@vueuse/core'
import { computed, shallowRef } from 'vue'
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

/**
 * Scroll anchoring: keeps the visible rows in place when rows around them are added, removed or
 * resized.
 */
export function useScrollAnchor({ scroller, content, hasNewer }: Timeline) {
  /** Whether the view is at the end of the loaded rows and sticks to it. */
  const isNearBottom = shallowRef(true)
  /** Whether the view shows the chat's newest messages, with none left to load below. */
  const isAtNewest = computed(() => isNearBottom.value && !hasNewer.value)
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
    const scrolled = hasScrolled ? offset() - anchor.offset : 0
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

  /** Recomputes `isNearBottom` and the anchor from the current scroll position. */
  function settle(): void {
    isNearBottom.value = offset() >= -NEAR_BOTTOM
    capture()
  }

  /** Call on every scroll event. Returns false if the scroll was our own correction. */
  function onScroll(): boolean {
    if (offset() === ownOffset) return false
    ownOffset = NaN
    restore()
    settle()
    return true
  }

  useResizeObserver([scroller, content], () => restore())

  return {
    isNearBottom,
    isAtNewest,
    isAtBottom: () => offset() >= -AT_BOTTOM,
    offset,
    /** Call before the rows change. Captures an anchor even when near the bottom. */
    hold(): void {
      restore()
      if (!anchor) capture({ evenNearBottom: true })
    },
    /**
     * Call after the rows changed, in the same tick, so that any change of offset is clamping and
     * not scrolling. Anchors by the bottom edge, because a row may have lost the name or date above
     * it.
     */
    restoreAfterChange: () => restore('bottom', false),
    drop: () => void (anchor = undefined),
    /**
     * Drops the anchor for a click that expands or collapses a row, which then positions itself.
     */
    releaseForClick(): void {
      anchor = undefined
      setTimeout(settle)
    },
    scrollBy,
    settle,
    onScroll,
  }
}

/** Whether rows were removed at the top and the browser clamped the scroll offset as a result. */
const wasClamped = ({ scrollHeight, clientHeight, scrollTop }: HTMLElement, { height }: Anchor) =>
  scrollHeight < height && scrollTop <= clientHeight - scrollHeight + 1
