import { computed, type MaybeRefOrGetter, shallowRef, toValue } from 'vue'

export const SIDEBAR_MIN_WIDTH = 240
export const SIDEBAR_MAX_WIDTH = 640

/** Limits the chat list's width to the allowed range, and to half of the window. */
export const clampSidebarWidth = (width: number, viewport: number): number =>
  Math.round(
    Math.min(Math.max(width, SIDEBAR_MIN_WIDTH), SIDEBAR_MAX_WIDTH, Math.floor(viewport / 2)),
  )

export interface SidebarWidthOptions {
  /** The saved width in pixels, or undefined for the default width. */
  saved: MaybeRefOrGetter<number | undefined>
  /** Saves a width. Undefined removes the saved one. */
  persist: (width: number | undefined) => Promise<void>
  viewportWidth: () => number
}

/** Holds the chat list's width while it is dragged, and saves it when the drag ends. */
export function useSidebarWidth({ saved, persist, viewportWidth }: SidebarWidthOptions) {
  const dragged = shallowRef<number>()
  let start = { width: 0, x: 0 }

  const width = computed(() => {
    const wanted = dragged.value ?? toValue(saved)
    return wanted === undefined ? undefined : clampSidebarWidth(wanted, viewportWidth())
  })

  const styleVars = computed(() => {
    if (width.value === undefined) return {}
    const px = `${width.value}px`
    return { '--side-width': px, '--side-min-width': px, '--side-max-width': px }
  })

  function beginDrag(startWidth: number, x: number): void {
    start = { width: startWidth, x }
    dragged.value = startWidth
  }

  function dragTo(x: number): void {
    if (dragged.value !== undefined) dragged.value = start.width + x - start.x
  }

  async function endDrag(): Promise<void> {
    if (dragged.value === undefined) return
    const ended = start
    try {
      if (width.value !== toValue(saved)) await persist(width.value)
    } finally {
      // Another drag may have begun while the width was being saved.
      if (start === ended) dragged.value = undefined
    }
  }

  async function reset(): Promise<void> {
    dragged.value = undefined
    if (toValue(saved) !== undefined) await persist(undefined)
  }

  const dragging = computed(() => dragged.value !== undefined)
  return { width, styleVars, dragging, beginDrag, dragTo, endDrag, reset }
}
