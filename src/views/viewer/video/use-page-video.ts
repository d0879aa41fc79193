import { useEventListener } from '@vueuse/core'
import { onBeforeUnmount, onMounted, onScopeDispose, type Ref, watch } from 'vue'
import { CallAudio } from '@/calls/call-audio'
import { onSourceLost } from '@/media/on-source-lost'
import { releaseShellPlayer, takeShellPlayer } from '@/media/shell/shell-player-owner'
import {
  applyElementVolume,
  applyPlayerSink,
  closeElementGain,
  wakeElementGain,
} from '@/media/sound/element-gain'
import { mediaVolume } from '@/media/sound/media-volume'
import { onPauseDue, pauseOtherTabs } from '@/media/sound/other-tabs'
import type { PageVideoShowing, ViewerContext } from '../types'

const POSITION_SAVE_STEP_S = 5

interface PageVideoDeps {
  element: Readonly<Ref<HTMLVideoElement | null>>
  showing: PageVideoShowing
  savePosition: ViewerContext['inputs']['savePosition']
  /** The page cannot show the video, although its sound may play. */
  onUnsupported: () => void
  /** The page cannot play the video any further. */
  onError: () => void
  /** The bytes no longer arrive from the video's URL. */
  onBytesLost: (atSeconds: number) => void
}

/** Plays a video from its remembered position, and remembers where it stops. */
export function usePageVideo({ element, showing, ...deps }: PageVideoDeps) {
  let wantsPlay = false
  /** Until the video has been moved to its remembered position, saving would overwrite that. */
  let hasResumed = false
  let savedAt = showing.startAt

  const on = (event: keyof HTMLMediaElementEventMap, react: (video: HTMLVideoElement) => void) =>
    useEventListener(element, event, () => element.value && react(element.value))

  function play(video: HTMLVideoElement): void {
    wantsPlay = true
    wakeElementGain(video)
    video.play().catch(() => (showing.isPaused = video.paused))
  }

  function savePosition({ currentTime }: HTMLVideoElement): void {
    if (!hasResumed) return
    savedAt = currentTime
    deps.savePosition?.(showing.fileId, currentTime, showing.duration ?? 0)
  }

  function readDuration({ duration }: HTMLVideoElement): void {
    if (Number.isFinite(duration) && duration > 0) showing.duration = duration
  }

  function loseBytes({ currentTime }: HTMLVideoElement): void {
    deps.onBytesLost(hasResumed ? currentTime : showing.startAt)
  }

  function onPause(video: HTMLVideoElement): void {
    savePosition(video)
    showing.isPaused = true
    wantsPlay = false
    // The system's media controls can start a song now, and the next "play" has to pause it.
    releaseShellPlayer('video')
  }

  on('loadedmetadata', (video) => {
    readDuration(video)
    if (!video.videoWidth) deps.onUnsupported()
  })
  on('durationchange', readDuration)
  on('canplay', (video) => {
    const { startAt, duration = Infinity } = showing
    if (!hasResumed && startAt > 0 && startAt < duration) video.currentTime = startAt
    hasResumed = true
    if (wantsPlay && video.paused) play(video)
  })
  on('play', (video) => {
    takeShellPlayer('video')
    pauseOtherTabs()
    wantsPlay = true
    showing.isPaused = false
    wakeElementGain(video)
  })
  on('pause', onPause)
  on('ended', onPause)
  on('timeupdate', (video) => {
    if (Math.abs(video.currentTime - savedAt) >= POSITION_SAVE_STEP_S) savePosition(video)
  })
  on('error', (video) => {
    if (video.error?.code === MediaError.MEDIA_ERR_NETWORK) loseBytes(video)
    else deps.onError()
  })
  onScopeDispose(onPauseDue(() => element.value?.pause()))

  onMounted(() => {
    const video = element.value!
    applyElementVolume(video, mediaVolume.value)
    onSourceLost(video, () => loseBytes(video))
    play(video)
  })
  CallAudio.watchDevices()
  watch(
    CallAudio.effectivePlayerOutput,
    () => element.value && void applyPlayerSink(element.value),
    { immediate: true, flush: 'post' },
  )
  onBeforeUnmount(() => {
    const video = element.value!
    savePosition(video)
    // An element that has left the page would play on, and keep its data.
    video.pause()
    video.removeAttribute('src')
    video.load()
    closeElementGain(video)
  })

  return {
    toggle(): void {
      const video = element.value
      if (video?.paused) play(video)
      else video?.pause()
    },
  }
}
