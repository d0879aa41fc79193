import { useEventListener } from '@vueuse/core'
import { onScopeDispose, shallowRef } from 'vue'
import type { useScrollAnchor } from './use-scroll-anchor'
import type { Timeline } from './use-timeline'
import type { useTimelineJumps } from './use-timeline-jumps'
import type { useScrollMemory } from './use-scroll-memory'
import type { useMarkRead } from './use-mark-read'
import type { useSeenRows } from './use-seen-rows'

/** Debounce delay after the last scroll event. */
const REST_MS = 150
const SCROLL_KEYS = new Set(['ArrowUp', 'ArrowDown', 'PageUp', 'PageDown', 'Home', 'End', ' '])

/** Forwards scroll events to the timeline's composables, and detects when the user scrolls. */
export function useScrollEvents(
  { scroller, personScrolled }: Timeline,
  parts: {
    anchor: ReturnType<typeof useScrollAnchor>
    jumps: ReturnType<typeof useTimelineJumps>
    reading: ReturnType<typeof useMarkRead>
    memory: ReturnType<typeof useScrollMemory>
    seen: ReturnType<typeof useSeenRows>
  },
) {
  const { anchor, jumps, reading, memory, seen } = parts
  /** Whether the view is at least one viewport height above the newest row. */
  const isFar = shallowRef(false)
  let rest: ReturnType<typeof setTimeout> | undefined
  onScopeDispose(() => clearTimeout(rest))

  function onUserScroll(): void {
    personScrolled.value = true
    jumps.cancelForUserScroll()
  }

  const passive = { passive: true }
  useEventListener(
    scroller,
    'scroll',
    () => {
      const isForeign = anchor.onScroll()
      isFar.value = anchor.offset() <= -(scroller.value?.clientHeight ?? 0)
      // Once the user has scrolled back to the newest row, the return positions are obsolete.
      if (isForeign && anchor.isAtNewest.value && !jumps.jumpsInProgress.value)
        jumps.returns.value = []
      reading.onScroll()
      memory.schedule()
      clearTimeout(rest)
      rest = setTimeout(seen.restartObserver, REST_MS)
    },
    passive,
  )
  useEventListener(scroller, ['wheel', 'touchmove'], onUserScroll, passive)
  useEventListener(scroller, 'keydown', ({ key }) => {
    if (SCROLL_KEYS.has(key)) onUserScroll()
  })
  useEventListener(scroller, 'pointerdown', ({ offsetX, target }) => {
    // A press to the right of the content is on the scrollbar.
    if (target === scroller.value && offsetX >= scroller.value!.clientWidth) onUserScroll()
  })
  useEventListener(scroller, 'click', () => anchor.releaseForClick(), { capture: true })

  return { isFar }
}
