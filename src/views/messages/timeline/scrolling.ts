import { useEventListener } from '@vueuse/core'
import { onScopeDispose, shallowRef } from 'vue'
import type { useAnchor } from './anchor'
import type { Timeline } from './context'
import type { useJumps } from './jumps'
import type { useScrollMemory } from './memory'
import type { useReading } from './reading'
import type { useSeenRows } from './seen'

/** After the last scroll (ms). */
const REST_MS = 150
const SCROLL_KEYS = new Set(['ArrowUp', 'ArrowDown', 'PageUp', 'PageDown', 'Home', 'End', ' '])

/** Tells the parts of a timeline that it was scrolled, and whether a person did it. */
export function useScrolling(
  { scroller, personScrolled }: Timeline,
  parts: {
    anchor: ReturnType<typeof useAnchor>
    jumps: ReturnType<typeof useJumps>
    reading: ReturnType<typeof useReading>
    memory: ReturnType<typeof useScrollMemory>
    seen: ReturnType<typeof useSeenRows>
  },
) {
  const { anchor, jumps, reading, memory, seen } = parts
  /** A screen or more above the newest row. */
  const isFar = shallowRef(false)
  let rest: ReturnType<typeof setTimeout> | undefined
  onScopeDispose(() => clearTimeout(rest))

  function onPersonScroll(): void {
    personScrolled.value = true
    jumps.yieldToPerson()
  }

  const passive = { passive: true }
  useEventListener(
    scroller,
    'scroll',
    () => {
      const isForeign = anchor.onScroll()
      isFar.value = anchor.offset() <= -(scroller.value?.clientHeight ?? 0)
      // Whoever is back at the newest row needs no way back.
      if (isForeign && anchor.isAtNewest.value && !jumps.jumpsInProgress.value)
        jumps.returns.value = []
      reading.onScroll()
      memory.schedule()
      clearTimeout(rest)
      rest = setTimeout(seen.observeAnew, REST_MS)
    },
    passive,
  )
  useEventListener(scroller, ['wheel', 'touchmove'], onPersonScroll, passive)
  useEventListener(scroller, 'keydown', ({ key }) => {
    if (SCROLL_KEYS.has(key)) onPersonScroll()
  })
  useEventListener(scroller, 'pointerdown', ({ offsetX, target }) => {
    // The scrollbar lies beside the rows.
    if (target === scroller.value && offsetX >= scroller.value!.clientWidth) onPersonScroll()
  })
  useEventListener(scroller, 'click', () => anchor.yieldToPress(), { capture: true })

  return { isFar }
}
