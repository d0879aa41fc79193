import { useResizeObserver } from '@vueuse/core'
import { computed, type Ref, shallowRef, watch } from 'vue'
import { clampPan, FITTED, type Point, type ZoomBounds, type ZoomView, zoomTo } from './zoom-rules'

export interface ViewerZoom {
  /** Changes with each move. The zoomed element follows without being drawn again. */
  readonly view: Readonly<Ref<ZoomView>>
  readonly scale: Readonly<Ref<number>>
  readonly isZoomed: Readonly<Ref<boolean>>
  /**
   * Zooms and moves the element while the current effect scope lasts. A slide calls it, and returns
   * null whenever it is not the current one.
   */
  follow(element: () => HTMLElement | null | undefined): void
  /** Reads the layout, so a gesture calls it once, at its start. */
  measure(): ZoomBounds
  /** `isAnimated` is false for what follows a finger or the mouse. */
  set(view: ZoomView, isAnimated?: boolean): void
  /** Keeps the point, which is relative to the content's centre, where it is. */
  zoomBy(step: number, about?: Point): void
  reset(): void
}

export function useZoom(content: Readonly<Ref<HTMLElement | null>>): ViewerZoom {
  const view = shallowRef(FITTED)
  const target = shallowRef<HTMLElement | null>()
  const scale = computed(() => view.value.scale)
  const isZoomed = computed(() => scale.value > 1)

  function draw(element: HTMLElement, isAnimated: boolean): void {
    const { scale: size, x, y } = view.value
    element.style.transition = isAnimated ? '' : 'none'
    element.style.transform = size === 1 ? '' : `translate(${x}px, ${y}px) scale(${size})`
  }

  function measure(): ZoomBounds {
    const { offsetWidth: width = 0, offsetHeight: height = 0 } = target.value ?? {}
    const { clientWidth = 0, clientHeight = 0 } = content.value ?? {}
    return {
      picture: target.value ? { width, height } : undefined,
      content: { width: clientWidth, height: clientHeight },
    }
  }

  function set(next: ZoomView, isAnimated = true): void {
    view.value = next
    if (target.value) draw(target.value, isAnimated)
  }

  useResizeObserver(content, () => {
    if (isZoomed.value) set(clampPan(view.value, measure()), false)
  })

  return {
    view,
    scale,
    isZoomed,
    follow(element) {
      watch(
        element,
        (next, previous) => {
          if (previous) previous.style.transform = ''
          if (next) draw(next, false)
          if (next || target.value === previous) target.value = next ?? null
        },
        { immediate: true, flush: 'post' },
      )
    },
    measure,
    set,
    zoomBy: (step, about) => set(zoomTo(view.value, scale.value + step, measure(), about)),
    reset: () => set(FITTED),
  }
}
