import { useResizeObserver } from '@vueuse/core'
import { computed, nextTick, onScopeDispose, shallowRef, watch } from 'vue'
import { isDeepEqual } from '@/base/is-deep-equal'
import type { MessageRow } from '@/chat/lists/chat-message-cache'
import { orderKeyOf } from '@/storage/messages/order'
import { BUFFER_ROWS, estimateRowHeight, rangeToDraw, type RowRange } from '../rules/row-heights'
import { offsetFromTop, slotMessageId } from './row-elements'
import type { ScrollAnchor } from './scrolling/use-scroll-anchor'
import { useKeptRows } from './use-kept-rows'
import type { Timeline } from './use-timeline'

/** A list of at most this many rows is drawn in full. */
const DRAW_ALL_ROWS = 100
/** The range is only redrawn once it is off by more rows than this. */
const SLACK_ROWS = 3
const MAX_CACHED_HEIGHTS = 2000

/** The drawn range, held by its rows so that it stays on them when others are added or dropped. */
interface HeldRange {
  first: MessageRow
  last: MessageRow
  /** Whether `last` was the newest row. Rows that are then appended are drawn at once. */
  reachesEnd: boolean
}

/**
 * Decides which rows are in the document: those around the viewport, and those that the user is
 * working with. Empty space of their measured or estimated height stands in for the others.
 */
export function useVirtualTimeline(timeline: Timeline, anchor: Pick<ScrollAnchor, 'onScroll'>) {
  const { scroller, content, rows, indexOf } = timeline
  const heights = new Map<string, number>()
  const held = shallowRef<HeldRange>()
  const keptRanges = useKeptRows(timeline)
  /** The target of the last jump. */
  const revealedId = shallowRef<string>()

  const heightOf = (row: MessageRow): number => heights.get(row.id) ?? estimateRowHeight(row)

  /** Returns a row's index or, if the row is gone, that of the first row after it. */
  function positionOf(row: MessageRow): number {
    const own = indexOf(row.id)
    const at = own >= 0 ? own : rows.value.findIndex((each) => orderKeyOf(each) >= orderKeyOf(row))
    return at < 0 ? rows.value.length : at
  }

  const range = computed<RowRange>(() => {
    const count = rows.value.length
    if (!held.value) return { start: Math.max(0, count - 2 * BUFFER_ROWS), end: count }
    const { first, last, reachesEnd } = held.value
    const end = positionOf(last) + 1 + (reachesEnd ? BUFFER_ROWS : 0)
    return { start: positionOf(first), end: Math.min(count, end) }
  })

  /** The indices of the rows to draw, in order. */
  const drawn = computed<readonly number[]>((before) => {
    const all = [...rows.value.keys()]
    const revealed = indexOf(revealedId.value)
    const ranges = [range.value, ...keptRanges.value, { start: revealed, end: revealed + 1 }]
    const isDrawn = (at: number) => ranges.some(({ start, end }) => at >= start && at < end)
    const next = all.length > DRAW_ALL_ROWS ? all.filter(isDrawn) : all
    return before && isDeepEqual(before, next) ? before : next
  })

  /** The empty space above each drawn row, followed by that below the last one, in pixels. */
  const spacers = computed<readonly number[]>(() => {
    let next = 0
    return [...drawn.value, rows.value.length].map((index) => {
      let space = 0
      for (; next < index; next++) space += heightOf(rows.value[next]!)
      next++
      return space
    })
  })

  function measure(slots: HTMLCollection): void {
    if (heights.size > MAX_CACHED_HEIGHTS)
      for (const id of heights.keys()) if (indexOf(id) < 0) heights.delete(id)
    for (const slot of slots) {
      const { height } = slot.getBoundingClientRect()
      if (height > 0) heights.set(slotMessageId(slot), height)
    }
  }

  /** Moves the drawn range to the viewport. Returns whether other rows will be drawn. */
  function recalculate(): boolean {
    const all = rows.value
    if (!scroller.value?.clientHeight || !content.value || !all.length) return false
    measure(content.value.children)
    const top = -offsetFromTop(scroller.value, content.value)
    const { start, end } = rangeToDraw(all.map(heightOf), top, scroller.value.clientHeight)
    const drift = Math.max(Math.abs(start - range.value.start), Math.abs(end - range.value.end))
    // The slack is hidden by the buffer beyond the viewport, which the ends of the list do not have.
    const lacksEnd =
      (start === 0 && range.value.start > 0) || (end === all.length && range.value.end < end)
    if (held.value && drift <= SLACK_ROWS && !lacksEnd) return false
    const before = drawn.value
    held.value = { first: all[start]!, last: all[end - 1]!, reachesEnd: end === all.length }
    return drawn.value !== before
  }

  anchor.onScroll(recalculate)
  // Runs after the whole update, so that the scroll anchor has been restored by then.
  watch([rows, drawn], () => nextTick(recalculate), { flush: 'post' })

  // Deferred by a frame, because changing the layout from a resize observer is reported as an error.
  let frame = 0
  useResizeObserver([scroller, content], () => {
    cancelAnimationFrame(frame)
    frame = requestAnimationFrame(recalculate)
  })
  onScopeDispose(() => cancelAnimationFrame(frame))

  return {
    drawn,
    spacers,
    recalculate,
    /** Draws a row wherever it is, so that it can be scrolled to. Undefined releases that row. */
    reveal: (messageId: string | undefined): void => void (revealedId.value = messageId),
  }
}
