import { computed, type ComputedRef, shallowRef, watch } from 'vue'
import { sharedObserver } from '@/media/shared-observer'
import { isFileAsked } from '@/stores/files/asked-files'
import { screenState } from '@/stores/screen-state'
import type { FileBody } from './shown-file'

const observe = sharedObserver({})

/**
 * A local node may describe a file just after its message. Rows that have moved for the message may
 * move on for that long.
 */
const ARRIVAL_MS = 500

interface SteadyBodyDeps {
  fileId: string
  chatId: string
  /** The body that suits the file as it is known now. */
  planned: () => FileBody
  isComplete: () => boolean
  isOwn: boolean
  element: () => Element | null
}

/**
 * Returns the body to draw. A card stays a card when its record, picture or video arrives while it
 * is in view, because growing would move the rows that the user reads. It changes at once if the user
 * is at the newest messages, where every new one moves the rows, or if its message is only just
 * arriving. Otherwise it changes once it or the whole page is out of view, or as soon as the user asks
 * for the file.
 */
export function useSteadyBody(deps: SteadyBodyDeps): ComputedRef<FileBody> {
  const { fileId, chatId, planned, isComplete, isOwn, element } = deps
  // A complete file needs nothing more to arrive. Its picture is only being decoded. A file that the
  // user sends appears at the end, where it moves nothing, before a local node has described it.
  const isCard = shallowRef(planned() === 'card' && !isComplete() && !isOwn)
  const isHeld = computed(() => isCard.value && ['picture', 'video', 'note'].includes(planned()))

  const drawnAt = Date.now()
  watch(
    isHeld,
    (isNowHeld) => {
      if (!isNowHeld) return
      const hasJustArrived = Date.now() - drawnAt <= ARRIVAL_MS
      const isAtNewest = screenState().chatViewLanes.isNearBottom(chatId)
      if (document.hidden || hasJustArrived || isAtNewest) isCard.value = false
    },
    { flush: 'sync' },
  )
  watch(
    () => (isHeld.value ? element() : undefined),
    (target, _, onCleanup) => {
      if (!target) return
      const stop = observe(target, ({ isIntersecting }) => {
        if (!isIntersecting) isCard.value = false
      })
      onCleanup(stop)
    },
    { flush: 'post' },
  )
  watch(
    // The observer does not notice that a phone's chat list covers the chat.
    () => isHeld.value && !screenState().chatViewLanes.isOnScreen(chatId),
    (isCovered) => {
      if (isCovered) isCard.value = false
    },
  )
  watch(
    () => isFileAsked(fileId),
    (isAsked) => {
      if (isAsked) isCard.value = false
    },
  )
  return computed(() => (isHeld.value ? 'card' : planned()))
}
