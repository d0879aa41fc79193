import { type Ref, shallowRef, watch } from 'vue'
import { sharedObserver } from './shared-observer'

// `rootMargin` does not reach into scroll containers. Browsers without `scrollMargin` report an
// element only once it is visible.
const observe = sharedObserver({ scrollMargin: '400px' })

/** Whether an element is in view or a short scroll away from it. */
export function useNearView(element: () => Element | null | undefined): Readonly<Ref<boolean>> {
  const isNear = shallowRef(false)
  watch(
    element,
    (target, _, onCleanup) => {
      isNear.value = false
      if (target) onCleanup(observe(target, (entry) => (isNear.value = entry.isIntersecting)))
    },
    { immediate: true, flush: 'post' },
  )
  return isNear
}
