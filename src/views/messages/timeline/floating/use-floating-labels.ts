import { computed, nextTick, onScopeDispose, shallowRef, watch } from 'vue'
import { rowMessageId, rowsInView } from '../row-elements'
import type { ScrollAnchor } from '../scrolling/use-scroll-anchor'
import type { Timeline } from '../use-timeline'
import type { useVirtualTimeline } from '../use-virtual-timeline'

/** The space that the floating author and date take at the top of the list, in pixels. */
export const LABELS_HEIGHT = 40
const SHOW_MS = 1200
/** Within this many pixels of the oldest end, the first row shows its own date. */
const AT_TOP = 4

export type FloatingLabelsState = ReturnType<typeof useFloatingLabels>

/** Tracks the top and centre rows, and shows the top row's author and date while scrolling. */
export function useFloatingLabels(
  timeline: Timeline,
  anchor: Pick<ScrollAnchor, 'onScroll'>,
  { drawn }: ReturnType<typeof useVirtualTimeline>,
) {
  const { scroller, content, rows, indexOf, topInset, personScrolled } = timeline
  const topVisibleRowId = shallowRef<string>()
  /** The row nearest to the centre of the viewport, on which Space and Enter act. */
  const timelineCursor = shallowRef<string>()
  const isShown = shallowRef(false)
  const isAtOldest = shallowRef(false)
  let heldUntil = 0
  let timer: ReturnType<typeof setTimeout> | undefined
  onScopeDispose(() => clearTimeout(timer))

  /** Measures the rows in view. Call it after scrolling, if the next scroll event is too late. */
  function track(): void {
    if (!scroller.value || !content.value) return
    const { scrollTop, scrollHeight, clientHeight } = scroller.value
    isAtOldest.value = scrollTop <= clientHeight - scrollHeight + AT_TOP
    const { top } = scroller.value.getBoundingClientRect()
    const boxes = rowsInView(scroller.value, content.value).map((row) => ({
      id: rowMessageId(row),
      bottom: row.getBoundingClientRect().bottom - top,
    }))
    const rowAt = (line: number) => (boxes.find(({ bottom }) => bottom > line) ?? boxes.at(-1))?.id
    topVisibleRowId.value = rowAt(topInset.value + (isVisible.value ? LABELS_HEIGHT : 1))
    timelineCursor.value = rowAt(clientHeight / 2)
  }

  /** Shows the labels for a moment, or for at least `holdMs`. */
  function show(holdMs = 0): void {
    heldUntil = Math.max(heldUntil, Date.now() + holdMs)
    isShown.value = true
    clearTimeout(timer)
    timer = setTimeout(hide, Math.max(SHOW_MS, heldUntil - Date.now()))
  }

  function hide(): void {
    heldUntil = 0
    isShown.value = false
  }

  anchor.onScroll((isForeign) => {
    if (isForeign && personScrolled.value) show()
    track()
  })
  watch([rows, drawn], () => nextTick(track), { flush: 'post' })

  const isVisible = computed(() => isShown.value && !isAtOldest.value)
  const topIndex = computed(() => indexOf(topVisibleRowId.value))
  const topRow = computed(() => rows.value[topIndex.value])
  return { topIndex, topRow, timelineCursor, isVisible, track, show, hide }
}
