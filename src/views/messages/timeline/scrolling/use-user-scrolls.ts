import { useEventListener } from '@vueuse/core'
import { useScrollbarVisibility } from '../../../scrollbar/use-scrollbar-visibility'
import type { Timeline } from '../use-timeline'
import type { useGlides } from './use-glides'
import type { ScrollAnchor } from './use-scroll-anchor'
import type { useTimelineJumps } from './use-timeline-jumps'

const SCROLL_KEYS = new Set(['ArrowUp', 'ArrowDown', 'PageUp', 'PageDown', 'Home', 'End', ' '])

/** Detects when the user scrolls, which ends the timeline's own movements and shows the scrollbar. */
export function useUserScrolls(
  { scroller, personScrolled }: Timeline,
  anchor: Pick<ScrollAnchor, 'onScroll' | 'releaseForClick'>,
  jumps: Pick<ReturnType<typeof useTimelineJumps>, 'yieldToUser'>,
  glides: Pick<ReturnType<typeof useGlides>, 'stopGlides'>,
) {
  const { scrollbarVisible, noteUserScroll } = useScrollbarVisibility()

  function onPointerScroll(): void {
    jumps.yieldToUser()
    glides.stopGlides()
    noteUserScroll()
  }

  /** Only the scrollbar belongs to the scroller itself and lies to the right of its content. */
  const isOnScrollbar = ({ target, offsetX }: PointerEvent): boolean =>
    target === scroller.value && offsetX >= scroller.value!.clientWidth

  anchor.onScroll((isForeign) => {
    if (isForeign && personScrolled.value) noteUserScroll()
  })
  useEventListener(scroller, ['wheel', 'touchmove'], onPointerScroll, { passive: true })
  useEventListener(scroller, 'keydown', ({ key }) => {
    if (SCROLL_KEYS.has(key)) jumps.yieldToUser()
  })
  useEventListener(scroller, 'pointerdown', (event) => isOnScrollbar(event) && onPointerScroll())
  useEventListener(scroller, 'pointermove', (event) => isOnScrollbar(event) && noteUserScroll())
  useEventListener(
    scroller,
    'click',
    ({ target }) => {
      if (target instanceof Element && target.closest('[aria-expanded]')) anchor.releaseForClick()
    },
    { capture: true },
  )

  return { scrollbarVisible }
}
