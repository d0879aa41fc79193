import { computed, type Ref, shallowRef, watch } from 'vue'
import { animationSettings } from '@/media/pictures/animation-settings'
import { sharedObserver } from '@/media/shared-observer'
import { trackWindowFocus, windowFocused } from './window-focus'

const FULLY_VISIBLE = 0.99

const observe = sharedObserver({ threshold: [0, FULLY_VISIBLE, 1] })

/** Reports whether the whole element is in view, until the returned function is called. */
export const observeFullVisibility = (element: Element, report: (isVisible: boolean) => void) =>
  observe(element, ({ intersectionRatio }) => report(intersectionRatio >= FULLY_VISIBLE))

/** Decides whether an element's animation may play, by the settings, the focus and its visibility. */
export function useAnimationPlayback(
  element: Readonly<Ref<Element | null | undefined>>,
  { observeVisibility = observeFullVisibility } = {},
) {
  trackWindowFocus()
  const isVisible = shallowRef(false)
  const isCycleDone = shallowRef(false)
  /** Increases whenever the animation should start again from its first frame. */
  const playToken = shallowRef(0)

  const isAllowed = computed(() => {
    const { mode, pauseOnBlur } = animationSettings
    if (mode === 'once') return windowFocused.value && isVisible.value
    return mode === 'always' && (windowFocused.value || !pauseOnBlur)
  })

  watch(isAllowed, (allowed) => allowed && playToken.value++)
  watch([isAllowed, () => animationSettings.mode], () => (isCycleDone.value = false))
  watch(
    element,
    (target, _, onCleanup) => {
      isVisible.value = false
      if (target) onCleanup(observeVisibility(target, (visible) => (isVisible.value = visible)))
    },
    { immediate: true },
  )

  return {
    playing: computed(() => isAllowed.value && !isCycleDone.value),
    loop: computed(() => animationSettings.mode === 'always'),
    playToken,
    /** In the mode "once", stops the animation until it comes into view or focus again. */
    noteCycleComplete: (): void => void (isCycleDone.value = animationSettings.mode === 'once'),
  }
}
