import { createSharedComposable, useIntervalFn, useThrottleFn } from '@vueuse/core'
import { computed, onScopeDispose, shallowRef, watch } from 'vue'
import type { MediaPreloader, PreloaderState } from '@/files/auto/media-preloader'
import type { PreloadQueueItem } from '@/files/auto/preload-queue'
import { useChatStore } from '../chat'
import { whenMediaPreloader } from './ports'

const IDLE: PreloaderState = {
  queueLength: 0,
  activeAutoDownloads: 0,
  activeManualDownloads: 0,
  bytesPerSecond: 0,
  saturated: false,
  paused: false,
  hasMissed: false,
  refusals: [],
}

/** Arriving history can announce thousands of files, and the preloader reports each of them. */
const THROTTLE_MS = 100
/** The preloader does not report changes of the speed. */
const SPEED_POLL_MS = 1000

/** Follows the automatic downloads. All callers share one subscription, which ends with the last. */
export const usePreloaderState = createSharedComposable(() => {
  const state = shallowRef(IDLE)
  const queueItems = shallowRef<readonly PreloadQueueItem[]>([])
  const activeFileIds = shallowRef<readonly string[]>([])
  const activityByChat = shallowRef<ReturnType<MediaPreloader['getActivityByChat']>>(new Map())
  const preloader = shallowRef<MediaPreloader>()

  function read(): void {
    if (!preloader.value) return
    state.value = preloader.value.getState()
    queueItems.value = preloader.value.getQueueItems()
    activeFileIds.value = preloader.value.getActiveFileIds()
    activityByChat.value = preloader.value.getActivityByChat()
  }

  const readSoon = useThrottleFn(read, THROTTLE_MS, true)
  watch(preloader, (ready, _, onCleanup) => {
    if (ready) onCleanup(ready.onStateChange(() => void readSoon()))
    read()
  })
  onScopeDispose(() => (preloader.value = undefined))
  whenMediaPreloader().then(
    (ready) => (preloader.value = ready),
    (error: unknown) => console.warn('[usePreloaderState] The preloader is unavailable:', error),
  )

  const poll = useIntervalFn(read, SPEED_POLL_MS, { immediate: false })
  watch(
    () => state.value.activeAutoDownloads > 0,
    (isActive) => (isActive ? poll.resume() : poll.pause()),
  )

  const store = useChatStore()
  /** While no relay can be reached, nothing arrives, although the preloader goes on trying. */
  const isPaused = computed(
    () => store.isDisconnected || (state.value.paused && state.value.queueLength > 0),
  )

  return { state, queueItems, activeFileIds, activityByChat, isPaused }
})
