import { clamp, useEventListener, useResizeObserver } from '@vueuse/core'
import { computed, type Ref, shallowRef } from 'vue'

export const ROW_HEIGHT_REM = 4.5
/** Rows rendered beyond each edge of the screen, so that fast scrolling shows no gaps. */
const OVERSCAN = 8

type ElementRef = Readonly<Ref<HTMLElement | null>>

/**
 * Picks the rows of the chat list that are near the screen. `box` holds the rows and takes the
 * returned style, which reserves the space of those that are not rendered.
 */
export function useRowWindow<Row>(
  rows: () => readonly Row[],
  scroller: ElementRef,
  box: ElementRef,
) {
  const topRow = shallowRef(0)
  const size = shallowRef(0)

  function measure(): void {
    const rowHeight =
      ROW_HEIGHT_REM * parseFloat(getComputedStyle(document.documentElement).fontSize)
    const scrolled =
      scroller.value && box.value ? scroller.value.scrollTop - box.value.offsetTop : 0
    topRow.value = Math.floor(scrolled / rowHeight)
    size.value = Math.ceil(innerHeight / rowHeight) + 2 * OVERSCAN
  }
  measure()
  useEventListener(scroller, 'scroll', measure, { passive: true })
  useResizeObserver(scroller, measure)

  const first = computed(() =>
    clamp(topRow.value - OVERSCAN, 0, Math.max(0, rows().length - size.value)),
  )
  return {
    rendered: computed(() => rows().slice(first.value, first.value + size.value)),
    boxStyle: computed(() => ({
      '--row-height': `${ROW_HEIGHT_REM}rem`,
      height: `${rows().length * ROW_HEIGHT_REM}rem`,
      paddingTop: `${first.value * ROW_HEIGHT_REM}rem`,
    })),
  }
}
