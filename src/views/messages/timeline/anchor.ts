import { useResizeObserver } from '@vueuse/core'
import { computed, shallowRef } from 'vue'
import { rowsInView } from './places'
import type { Timeline } from './context'

/** Pixels from the newest end. */
const NEAR_BOTTOM = 80
const AT_BOTTOM = 4

type Edge = 'top' | 'bottom'

interface Anchor {
  rows: { row: Element; top: number; bottom: number }[]
  /** The scroll offset, and the height of all rows, at that time. */
  offset: number
  height: number
}

/** Keeps what is in view where it is, whatever comes, goes or changes its size around it. */
export function useAnchor({ scroller, content, hasNewer }: Timeline) {
  /** The view stands at the end of the rows, and stays there. */
  const isNearBottom = shallowRef(true)
  /** The person reads the chat's newest messages. */
  const isAtNewest = computed(() => isNearBottom.value && !hasNewer.value)
  let anchor: Anchor | undefined
  /** The offset that was last set here. */
  let ownOffset = 0
  /** Movements under way: until they end, nothing is kept in place. */
  let movements = 0

  const offset = (): number => scroller.value?.scrollTop ?? 0

  /** Notes where the rows in view stand. */
  function capture({ evenNearBottom = false, drift = 0 } = {}): void {
    anchor = undefined
    if (!scroller.value || !content.value || movements) return
    if (isNearBottom.value && !evenNearBottom) return
    const rows = rowsInView(scroller.value, content.value).map((row) => {
      const { top, bottom } = row.getBoundingClientRect()
      return { row, top: top - drift, bottom: bottom - drift }
    })
    anchor = { rows, offset: offset(), height: scroller.value.scrollHeight }
  }

  /** Undoes every movement of the noted rows that was not a scroll. */
  function restore(edge: Edge = 'top', hasScrolled = true): void {
    if (!anchor || !scroller.value || movements) return
    const place = anchor.rows.find(({ row }) => row.isConnected)
    if (!place || (hasScrolled && isCut(scroller.value, anchor))) return capture()
    const scrolled = hasScrolled ? offset() - anchor.offset : 0
    const shift = place.row.getBoundingClientRect()[edge] - place[edge] + scrolled
    if (Math.abs(shift) >= 0.5) scrollBy(shift)
    // Offsets are whole device pixels. What is left over must not add up.
    const drift = place.row.getBoundingClientRect()[edge] - place[edge] + scrolled
    if (offset() < -NEAR_BOTTOM) isNearBottom.value = false
    capture({ evenNearBottom: true, drift: Math.abs(drift) < 1 ? drift : 0 })
  }

  function scrollBy(distance: number): void {
    if (!scroller.value) return
    scroller.value.scrollTop += distance
    ownOffset = offset()
  }

  /** Looks anew at where the view stands. */
  function settle(): void {
    isNearBottom.value = offset() >= -NEAR_BOTTOM
    capture()
  }

  /** To be called at each scroll. Answers whether somebody else than this made it. */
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
    /** Before the rows change: notes where even the newest ones stand. */
    hold(): void {
      restore()
      if (!anchor) capture({ evenNearBottom: true })
    },
    /**
     * After they changed, in the same turn. Nobody can have scrolled, but the view may have been cut.
     * Rows that lost the name or the date above them stand by their bottom edge.
     */
    holdOn: () => restore('bottom', false),
    drop: () => void (anchor = undefined),
    /** A pressed row may change its size, and then finds its place itself. */
    yieldToPress(): void {
      anchor = undefined
      setTimeout(settle)
    },
    scrollBy,
    settle,
    onScroll,
    /** Whatever happens now moves the view on purpose. Ends with the answer. */
    move(): () => void {
      movements++
      anchor = undefined
      return () => {
        movements--
        settle()
      }
    },
  }
}

/** At the oldest end, rows that went have taken the view with them. */
const isCut = ({ scrollHeight, clientHeight, scrollTop }: HTMLElement, { height }: Anchor) =>
  scrollHeight < height && scrollTop <= clientHeight - scrollHeight + 1
