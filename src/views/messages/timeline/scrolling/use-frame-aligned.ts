import { useEventListener, useRafFn, useTimeoutFn } from '@vueuse/core'
import { computed, type ComputedRef, type Ref, shallowRef } from 'vue'

/** A gesture, including its momentum, is over after this long without a scroll event. */
const REST_MS = 200

/**
 * Follows `source`, but takes its changes only at the start of a frame while the user scrolls.
 *
 * Browsers scroll on another thread, which reports its position as a distance from the top. If rows
 * are added above between two frames, that stale position wins and the view jumps by their height.
 */
export function useFrameAligned<Value extends object>(
  source: Readonly<Ref<Value>>,
  scroller: Readonly<Ref<HTMLElement | null>>,
): ComputedRef<Value> {
  const held = shallowRef<Value>()
  const frames = useRafFn(() => (held.value = source.value), { immediate: false })
  const rest = useTimeoutFn(release, REST_MS, { immediate: false })

  function hold(): void {
    held.value ??= source.value
    frames.resume()
    rest.start()
  }

  function release(): void {
    frames.pause()
    held.value = undefined
  }

  useEventListener(scroller, ['wheel', 'touchmove', 'pointerdown'], hold, { passive: true })
  useEventListener(scroller, 'scroll', () => held.value && hold(), { passive: true })
  return computed(() => held.value ?? source.value)
}
