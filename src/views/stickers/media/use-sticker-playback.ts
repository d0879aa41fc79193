/*
 * Narrows the playback state of an animation by whether its element is on screen. The spread keeps
 * the other members as they are.
 */
import { computed, type Ref, shallowRef, watch } from 'vue'
import { sharedObserver } from '@/media/shared-observer'
import { useAnimationPlayback } from '../../messages/animation/use-animation-playback'

const observe = sharedObserver({})

/** Like `useAnimationPlayback`, but an animation out of view never plays. */
export function useStickerPlayback(element: Readonly<Ref<Element | null>>) {
  const playback = useAnimationPlayback(element)
  const isInView = shallowRef(false)
  watch(
    element,
    (target, _, onCleanup) => {
      // A new element counts as out of view until the observer first reports on it.
      isInView.value = false
      if (target) onCleanup(observe(target, (entry) => (isInView.value = entry.isIntersecting)))
    },
    { immediate: true },
  )
  return {
    ...playback,
    isInView,
    isPlaying: computed(() => playback.playing.value && isInView.value),
  }
}
