/*
 * Runs one video at a time through a chain of steps: `start` checks the item and takes the player,
 * `show` fetches the URL and the position, and the video ends up either in the shell or as
 * `onPage`. While that goes on, `pending` holds the `Start` object, and its identity is the token
 * of the attempt: after each await, a different value there means that the attempt is over. `stop`
 * ends any of these states, and also runs when the item changes, the viewer closes or the scope
 * ends.
 */
import { useTimeoutFn } from '@vueuse/core'
import { onScopeDispose, shallowReactive, shallowRef, watch } from 'vue'
import { logError } from '@/base/errors'
import {
  canPlayMp4,
  type PlaybackEnvironment,
  videoPlaybackRoad,
  videoProbe,
} from '@/files/describe/playback-support'
import { mayAskForBytesAgain } from '@/media/on-source-lost'
import { shellPlaysVideo } from '@/media/shell/shell-player'
import { releaseShellPlayer, takeShellPlayer } from '@/media/shell/shell-player-owner'
import type {
  PageVideoShowing,
  VideoRefusal,
  ViewerContext,
  ViewerItem,
  ViewerVideo,
} from '../types'
import type { ShellVideo } from './shell/shell-video'

const PLAY_SPINNER_DELAY_MS = 2000

const LOST = 'The bytes of the video no longer arrive'

interface Start {
  isAutoplay: boolean
  /** The seconds at which the bytes were lost, if they have to be borrowed again. */
  retriedAt?: number | undefined
  /** Set while the shell opens the video. */
  inShell?: ShellVideo
}

/** Plays the current video in the shell's player, or else in an element of the page. */
export function useViewerVideo(viewer: ViewerContext): ViewerVideo {
  const { inputs, current } = viewer
  /** The start that waits for the video's bytes. */
  const pending = shallowRef<Start>()
  const onPage = shallowRef<PageVideoShowing>()
  const inShell = shallowRef<ShellVideo>()
  const isStartSlow = shallowRef(false)
  const spinnerDelay = useTimeoutFn(() => (isStartSlow.value = true), PLAY_SPINNER_DELAY_MS, {
    immediate: false,
  })

  function start(isAutoplay = false, retriedAt?: number): void {
    const item = current.value
    // A second call during a start or a showing does nothing, so a caller that wants to restart
    // has to call `stop` first, as `startAgain` does.
    const isBusy = pending.value || onPage.value || inShell.value
    if (!item || !inputs.resolveUrl || isBusy) return
    const road = roadOf(item, { hasShellPlayer: shellPlaysVideo() })
    if (road.road === 'refuse') return viewer.emit('cannot-play', road.why)
    // This pauses the audio player.
    takeShellPlayer('video')
    const own: Start = { isAutoplay, retriedAt }
    pending.value = own
    spinnerDelay.start()
    show(item, own, inputs.resolveUrl).catch((error: unknown) => {
      console.warn('[Кино] показ не начался', error)
      // An attempt that has been replaced must not stop its successor.
      if (pending.value === own) stop()
    })
  }

  function startAgain(atSeconds: number): void {
    // Both values have to be read before `stop`, which clears `onPage`.
    const { retriedAt, isPaused } = onPage.value ?? {}
    stop()
    // A paused video is only closed: nothing is fetched again and no failure is emitted.
    if (isPaused) return
    if (mayAskForBytesAgain(atSeconds, retriedAt)) start(true, atSeconds)
    else viewer.emit('fetch-failed', new Error(LOST))
  }

  async function show(
    item: ViewerItem,
    own: Start,
    resolveUrl: NonNullable<typeof inputs.resolveUrl>,
  ): Promise<void> {
    const { fileId } = item
    // Returns nothing, so a failed request leaves `url` undefined and the start ends below. An
    // attempt that is over fails without a word.
    const reportFailure = (error: unknown): void => {
      if (pending.value === own) viewer.emit('fetch-failed', error)
    }
    const [url, startAt = 0] = await Promise.all([
      resolveUrl(fileId)
        .then((url) => {
          // On a first start, an empty answer just ends the attempt. When the bytes were already
          // lost once, it counts as a failure and is emitted.
          if (!url && own.retriedAt !== undefined) throw new Error(LOST)
          return url
        })
        .catch(reportFailure),
      own.retriedAt ?? inputs.loadPosition?.(fileId).catch(logError('[Кино] место не прочитано:')),
    ])
    // The user may have gone on to another item, or closed the viewer.
    if (pending.value !== own) {
      if (url) inputs.releaseUrl?.(fileId)
      return
    }
    if (!url) return stop()
    // Asked again with the URL, because the first answer in `start` was given without one and can
    // differ.
    const road = roadOf(item, { hasShellPlayer: shellPlaysVideo(), url })
    if (road.road === 'refuse') return refuse(fileId, road.why)
    if (road.road === 'shell') {
      if (await showInShell(item, own, url, startAt)) return
      // `false` from the shell means either that it could not play or that the user has left. Only
      // in the first case may the page try.
      if (pending.value !== own) return
      const { road: other } = roadOf(item, { hasShellPlayer: false, url })
      if (other !== 'page' || !canPlayMp4(videoProbe())) return refuse(fileId, 'shell-refused')
      console.warn('[Кино] площадка не показала, показывает страница', item.fileName)
    }
    endStart()
    const parts = shallowReactive<PageVideoShowing['parts']>({})
    const state = { isPaused: false, duration: undefined }
    const { retriedAt } = own
    onPage.value = shallowReactive({ fileId, url, startAt, retriedAt, parts, ...state })
  }

  /** If the user leaves meanwhile, the URL is released. */
  async function showInShell(
    item: ViewerItem,
    own: Start,
    url: string,
    startAt: number,
  ): Promise<boolean> {
    const { ShellVideo } = await import('./shell/shell-video')
    if (pending.value !== own) {
      inputs.releaseUrl?.(item.fileId)
      return false
    }
    // Stored before the shell has opened the video, so that `stop` can reach it through `pending`
    // in the meantime.
    own.inShell = new ShellVideo({ viewer, item, leave: stop })
    if (!(await own.inShell.start(url, startAt))) return false
    endStart()
    inShell.value = own.inShell
    return true
  }

  function refuse(fileId: string, why: VideoRefusal): void {
    // Released here, because `stop` releases only the URL of a video that is already on the page.
    inputs.releaseUrl?.(fileId)
    stop()
    viewer.emit('cannot-play', why)
  }

  function endStart(): void {
    pending.value = undefined
    spinnerDelay.stop()
    isStartSlow.value = false
  }

  function stop(): void {
    // Has to come before `endStart`, which clears the `pending` that may hold the only reference
    // to a shell video still opening.
    const shell = pending.value?.inShell ?? inShell.value
    endStart()
    shell?.stop()
    inShell.value = undefined
    if (onPage.value) inputs.releaseUrl?.(onPage.value.fileId)
    onPage.value = undefined
    releaseShellPlayer('video')
  }

  // Synchronous, because paging on can start the next video at once.
  watch(() => inputs.isOpen && current.value?.fileId, stop, { flush: 'sync' })
  onScopeDispose(stop)

  return {
    get shownIn() {
      if (inShell.value) return 'shell'
      return onPage.value && 'page'
    },
    get isPaused() {
      return inShell.value ? !inShell.value.state.value.playing : (onPage.value?.isPaused ?? false)
    },
    get isAutoStarting() {
      return pending.value?.isAutoplay ?? false
    },
    get isStartSlow() {
      return isStartSlow.value
    },
    get duration() {
      // A length of 0 or none counts as unknown. 90500 ms gives 90.5 seconds.
      const shellMs = inShell.value?.state.value.durationMs
      return shellMs ? shellMs / 1000 : onPage.value?.duration
    },
    get onPage() {
      return onPage.value
    },
    get inShell() {
      return inShell.value
    },
    get isBehindPage() {
      return inShell.value?.isBehindPage.value ?? false
    },
    start,
    startAgain,
    stop,
  }
}

const roadOf = (
  { mime, fileName: name }: ViewerItem,
  environment: Omit<PlaybackEnvironment, 'probe'>,
) => videoPlaybackRoad({ mime, name }, { ...environment, probe: videoProbe() })
