import { onScopeDispose, type Ref, watch } from 'vue'

const strips = new Set<HTMLElement>()
let observer: ResizeObserver | undefined

/**
 * Counts an element among the strips at the top of the window. Their total height is published as
 * the CSS variable "--kiv-top-strip". Returns a function that takes the element out again.
 */
export function registerTopStrip(element: HTMLElement): () => void {
  if (typeof ResizeObserver === 'function') observer ??= new ResizeObserver(publishHeight)
  strips.add(element)
  // The strip that becomes the topmost one gets padding, which the content box does not include.
  observer?.observe(element, { box: 'border-box' })
  publishHeight()
  return () => {
    observer?.unobserve(element)
    strips.delete(element)
    publishHeight()
  }
}

function publishHeight(): void {
  const { style } = document.documentElement
  let total = 0
  for (const strip of strips) total += strip.getBoundingClientRect().height
  if (total > 0) style.setProperty('--kiv-top-strip', `${Math.round(total)}px`)
  else style.removeProperty('--kiv-top-strip')
}

/** Counts a component's root element as a strip for as long as it is rendered. */
export function useTopStrip(element: Readonly<Ref<HTMLElement | null>>): void {
  let unregister = (): void => {}
  watch(
    element,
    (strip) => {
      unregister()
      unregister = strip ? registerTopStrip(strip) : () => {}
    },
    { flush: 'post' },
  )
  onScopeDispose(() => unregister())
}
