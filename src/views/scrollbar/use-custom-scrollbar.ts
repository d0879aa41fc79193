/*
 * Connects a scrolling element with a thumb drawn for it. Scrolling, or resizing the scroller or
 * its content, runs `measure`, which derives the thumb from the scroller. A drag works the other
 * way, by setting `scrollTop` and then measuring, so the thumb's place still follows from the
 * scroll position.
 */
import { useEventListener, useResizeObserver } from '@vueuse/core'
import { shallowRef } from 'vue'
import { dragScrollTop, NO_THUMB, scrollThumb } from './scroll-thumb'

/** Tracks the thumb of a scrollbar that the app draws itself, and lets the user drag it. */
export function useCustomScrollbar() {
  const scroller = shallowRef<HTMLElement | null>()
  const content = shallowRef<HTMLElement | null>()
  const thumb = shallowRef(NO_THUMB)
  const dragging = shallowRef(false)

  function measure(): void {
    // Without a scroller the last thumb is kept, so detaching does not reset it.
    if (scroller.value) thumb.value = scrollThumb(scroller.value)
  }
  useEventListener(scroller, 'scroll', measure, { passive: true })
  // The observer also reports the initial size, which gives the first measurement.
  useResizeObserver([scroller, content], measure)

  function attach(newScroller?: HTMLElement | null, newContent?: HTMLElement | null): void {
    scroller.value = newScroller
    // Without a scroller the content is dropped too, which lets `attach()` without arguments
    // detach both.
    content.value = newScroller && newContent
  }

  function startDrag(press: PointerEvent): void {
    const element = scroller.value
    const handle = press.target
    if (!element || !(handle instanceof HTMLElement)) return
    press.preventDefault()
    // Capturing keeps pointer events coming to the handle when the pointer leaves it, so listeners
    // on the handle are enough.
    handle.setPointerCapture(press.pointerId)
    dragging.value = true

    // Moves are computed from the position at the press, so rounding does not add up.
    const start = element.scrollTop
    const drag = new AbortController()
    const move = ({ clientY }: PointerEvent): void => {
      element.scrollTop = dragScrollTop(start, clientY - press.clientY, element)
      measure()
    }
    const end = (): void => {
      dragging.value = false
      drag.abort()
    }
    handle.addEventListener('pointermove', move, { signal: drag.signal })
    handle.addEventListener('pointerup', end, { signal: drag.signal })
    handle.addEventListener('pointercancel', end, { signal: drag.signal })
  }

  return { thumb, dragging, attach, detach: () => attach(), measure, startDrag }
}
