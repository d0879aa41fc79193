import { useTimeoutFn } from '@vueuse/core'
import { onScopeDispose, shallowReactive, shallowRef, watch } from 'vue'
import { logError } from '@/base/errors'
import { videoMimeOf } from '@/files/describe/media-types'
import { pageCanPlayVideo, videoProbe } from '@/files/describe/playback-support'
import { releaseShellPlayer, takeShellPlayer } from '@/media/shell/shell-player-owner'
import type {
  PageVideoShowing,
  VideoRefusal,
  ViewerContext,
  ViewerItem,
  ViewerVideo,
} from '../types'

const PLAY_SPINNER_DELAY_MS = 2000

/** Plays the current video in an element of the page. */
export function useViewerVideo(viewer: ViewerContext): ViewerVideo {
  const { inputs, current } = viewer
  /** The start that waits for the video's bytes. */
  const pending = shallowRef<{ isAutoplay: boolean }>()
  const onPage = shallowRef<PageVideoShowing>()
  const isStartSlow = shallowRef(false)
  const spinnerDelay = useTimeoutFn(() => (isStartSlow.value = true), PLAY_SPINNER_DELAY_MS, {
    immediate: false,
  })

  function start(isAutoplay = false): void {
    const item = current.value
    if (!item || !inputs.resolveUrl || pending.value || onPage.value) return
    const refusal = refusalOf(item)
    if (refusal) return viewer.emit('cannot-play', refusal)
    // This pauses the audio player.
    takeShellPlayer('video')
    pending.value = { isAutoplay }
    spinnerDelay.start()
    void show(item.fileId, inputs.resolveUrl)
  }

  async function show(
    fileId: string,
    resolveUrl: NonNullable<typeof inputs.resolveUrl>,
  ): Promise<void> {
    const own = pending.value
    const reportFailure = (error: unknown): void => {
      if (pending.value === own) viewer.emit('fetch-failed', error)
    }
    const [url, startAt = 0] = await Promise.all([
      resolveUrl(fileId).catch(reportFailure),
      inputs.loadPosition?.(fileId).catch(logError('[Кино] место не прочитано:')),
    ])
    // The user may have gone on to another item, or closed the viewer.
    if (pending.value !== own) {
      if (url) inputs.releaseUrl?.(fileId)
      return
    }
    if (!url) return stop()
    endStart()
    const parts = shallowReactive<PageVideoShowing['parts']>({})
    const state = { isPaused: false, duration: undefined }
    onPage.value = shallowReactive({ fileId, url, startAt, parts, ...state })
  }

  function endStart(): void {
    pending.value = undefined
    spinnerDelay.stop()
    isStartSlow.value = false
  }

  function stop(): void {
    endStart()
    if (onPage.value) inputs.releaseUrl?.(onPage.value.fileId)
    onPage.value = undefined
    releaseShellPlayer('video')
  }

  // Synchronous, because paging on can start the next video at once.
  watch(() => inputs.isOpen && current.value?.fileId, stop, { flush: 'sync' })
  onScopeDispose(stop)

  return {
    get shownIn() {
      return onPage.value && 'page'
    },
    get isPaused() {
      return onPage.value?.isPaused ?? false
    },
    get isAutoStarting() {
      return pending.value?.isAutoplay ?? false
    },
    get isStartSlow() {
      return isStartSlow.value
    },
    get duration() {
      return onPage.value?.duration
    },
    get onPage() {
      return onPage.value
    },
    isBehindPage: false,
    start,
    stop,
  }
}

function refusalOf({ mime, fileName: name }: ViewerItem): VideoRefusal | undefined {
  if (!videoMimeOf(mime, name).startsWith('video/')) return 'not-video'
  const canPlay = pageCanPlayVideo({ mime, name }, { probe: videoProbe() })
  return canPlay ? undefined : 'container-not-supported'
}
