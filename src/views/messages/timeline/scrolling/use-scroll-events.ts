/*
 * Turns the scroller's DOM events into calls on the timeline's parts. Wheel, touch, scrolling keys
 * and presses on the scrollbar set `personScrolled`, a flag shared through the timeline that makes
 * the initial placement give way. The scroll handler reads that flag, passes the event on to the
 * parts, and leaves restarting the `seen` observer until scrolling has paused.
 */
import { useEventListener } from '@vueuse/core'
import { onScopeDispose, shallowRef } from 'vue'
import { useScrollbarVisibility } from '../../../scrollbar/use-scrollbar-visibility'
import type { FloatingLabelsState } from '../floating/use-floating-labels'
import type { useGlides } from './use-glides'
import type { useVirtualTimeline } from '../use-virtual-timeline'
import type { useScrollAnchor } from './use-scroll-anchor'
import type { Timeline } from '../use-timeline'
import type { useTimelineJumps } from './use-timeline-jumps'
import type { useScrollMemory } from './use-scroll-memory'
import type { useMarkRead } from '../use-mark-read'
import type { useSeenRows } from '../use-seen-rows'

/** Debounce delay after the last scroll event. */
const REST_MS = 150
const SCROLL_KEYS = new Set(['ArrowUp', 'ArrowDown', 'PageUp', 'PageDown', 'Home', 'End', ' '])

/** Forwards scroll events to the timeline's composables, and detects when the user scrolls. */
export function useScrollEvents(
  { scroller, personScrolled }: Timeline,
  parts: {
    anchor: ReturnType<typeof useScrollAnchor>
    virtual: ReturnType<typeof useVirtualTimeline>
    glides: ReturnType<typeof useGlides>
    labels: FloatingLabelsState
    jumps: ReturnType<typeof useTimelineJumps>
    reading: ReturnType<typeof useMarkRead>
    memory: ReturnType<typeof useScrollMemory>
    seen: ReturnType<typeof useSeenRows>
  },
) {
  const { anchor, virtual, glides, labels, jumps, reading, memory, seen } = parts
  const { scrollbarVisible, noteUserScroll } = useScrollbarVisibility()
  /** Whether the view is at least one viewport height above the newest row. */
  const isFar = shallowRef(false)
  let rest: ReturnType<typeof setTimeout> | undefined
  onScopeDispose(() => clearTimeout(rest))

  function onUserScroll(): void {
    personScrolled.value = true
    jumps.cancelForUserScroll()
  }

  // Unlike the scroll keys, these gestures also end a running glide, which would otherwise keep
  // moving the view against the hand. The distance a page glide has left is dropped, not jumped
  // to.
  function onPointerScroll(): void {
    onUserScroll()
    glides.stopGlides()
    noteUserScroll()
  }

  /** Only the scrollbar belongs to the scroller itself and lies to the right of its content. */
  const isOnScrollbar = ({ target, offsetX }: PointerEvent): boolean =>
    target === scroller.value && offsetX >= scroller.value!.clientWidth

  const passive = { passive: true }
  useEventListener(
    scroller,
    'scroll',
    () => {
      const isForeign = anchor.onScroll()
      if (isForeign && personScrolled.value) {
        labels.show()
        noteUserScroll()
      }
      labels.track()
      virtual.recalculate()
      // Offsets are 0 at the end and negative above it. In a viewport 600 pixels high, -600 counts
      // as far and -599 does not.
      isFar.value = anchor.offset() <= -(scroller.value?.clientHeight ?? 0)
      // Once the user has scrolled back to the newest row, the return positions are obsolete.
      if (isForeign && anchor.isAtNewest.value && !jumps.jumpsInProgress.value)
        jumps.returns.value = []
      reading.onScroll()
      memory.schedule()
      // Every scroll event restarts the wait: after events at 0 and 100 ms, the observer restarts
      // once, at 250 ms.
      clearTimeout(rest)
      rest = setTimeout(seen.restartObserver, REST_MS)
    },
    passive,
  )
  useEventListener(scroller, ['wheel', 'touchmove'], onPointerScroll, passive)
  useEventListener(scroller, 'keydown', ({ key }) => {
    if (SCROLL_KEYS.has(key)) onUserScroll()
  })
  useEventListener(scroller, 'pointerdown', (event) => isOnScrollbar(event) && onPointerScroll())
  // Hovering only notes activity for the scrollbar. Setting `personScrolled` here would cancel the
  // initial placement although nothing was scrolled.
  useEventListener(scroller, 'pointermove', (event) => isOnScrollbar(event) && noteUserScroll())
  // Capturing lets the anchor go before the row's own click handler can change its height.
  useEventListener(
    scroller,
    'click',
    ({ target }) => {
      if (target instanceof Element && target.closest('[aria-expanded]')) anchor.releaseForClick()
    },
    { capture: true },
  )

  return { isFar, scrollbarVisible }
}
