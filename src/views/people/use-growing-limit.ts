import { type Ref, shallowRef, watchPostEffect } from 'vue'

/** More rows than fit into a dialog. */
const FIRST_ROWS = 30
const ROWS_PER_STEP = 60
const STEP_MS = 60

/**
 * Returns how many rows of a long list to render. The first screenful comes at once and the rest in
 * steps, so that a dialog with hundreds of members opens without blocking the page.
 */
export function useGrowingLimit(total: () => number): Readonly<Ref<number>> {
  const limit = shallowRef(FIRST_ROWS)
  watchPostEffect((onCleanup) => {
    if (limit.value >= total()) return
    let timer: ReturnType<typeof setTimeout> | undefined
    // Waiting for a frame lets the previous step appear first, however busy the device is.
    const frame = requestAnimationFrame(() => {
      timer = setTimeout(() => (limit.value += ROWS_PER_STEP), STEP_MS)
    })
    onCleanup(() => {
      cancelAnimationFrame(frame)
      clearTimeout(timer)
    })
  })
  return limit
}
