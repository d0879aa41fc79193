import { computed, nextTick, onScopeDispose, type Ref, shallowRef, watch } from 'vue'
import { getMediaBlobCache } from '@/files/cache/get-media-blob-cache'
import type { PlaybackLease } from '@/files/cache/media-streams'
import { onSourceLost } from '@/media/on-source-lost'
import { animationSettings } from '@/media/pictures/animation-settings'
import { useAudioPlayer } from '@/media/player/use-audio-player'
import { onPauseDue, pauseOtherTabs } from '@/media/sound/other-tabs'
import { whenMicrophoneOpens } from '@/media/sound/when-microphone-opens'
import { whenFilesReadable } from '@/stores/files/ports'
import { claimVideoNotePlayback, releaseVideoNotePlayback } from './playing-note'

export type NoteError = 'missing' | 'network' | 'decode' | 'blocked' | 'broken'

interface NotePlaybackDeps {
  fileId: string
  video: Readonly<Ref<HTMLVideoElement | null>>
  isComplete: () => boolean
  /** Whether at least half of the note is on screen. */
  isVisible: () => boolean
  /** The declared length in seconds. */
  duration: () => number | undefined
}

/** Loops a video note silently while it is in view, and plays it with sound on request. */
export function useNotePlayback(deps: NotePlaybackDeps) {
  const { fileId, video, isVisible } = deps
  const player = useAudioPlayer()
  const sound = shallowRef<'off' | 'playing' | 'paused'>('off')
  const elapsed = shallowRef(0)
  /** From 0 to 100. */
  const progress = shallowRef(0)
  const error = shallowRef<NoteError>()
  const lease = shallowRef<PlaybackLease>()
  let borrowing: Promise<void> | undefined
  let presses = 0
  let isRemoved = false
  const holder = { silence: () => stop() }

  const mayLoop = computed(() => deps.isComplete() && animationSettings.mode !== 'off')
  const state = computed(() => {
    if (sound.value !== 'off') return sound.value
    return mayLoop.value ? 'muted' : 'idle'
  })

  async function borrow(): Promise<void> {
    try {
      // After a reload the rows are drawn before the services that read the bytes have started.
      await whenFilesReadable()
      const borrowed = await getMediaBlobCache().acquireForPlayback(fileId)
      if (isRemoved) borrowed?.release()
      else lease.value = borrowed
    } catch (cause) {
      console.warn('[VideoNote]', cause)
      error.value = 'missing'
    }
  }

  /** Returns the URL if a local node has restarted since, and no longer answers there. */
  async function returnLostUrl(): Promise<void> {
    const held = lease.value
    if (!held || !(await getMediaBlobCache().isStreamLost(held.url)) || lease.value !== held) return
    held.release()
    lease.value = undefined
  }

  /** Returns the video once it has its source. Concurrent calls wait for the same bytes. */
  async function loadedVideo(): Promise<HTMLVideoElement | null> {
    await returnLostUrl()
    if (!lease.value && deps.isComplete()) {
      borrowing ??= borrow().finally(() => (borrowing = undefined))
      await borrowing
    }
    await nextTick()
    return lease.value ? video.value : null
  }

  async function loop(): Promise<void> {
    const mayPlay = () => sound.value === 'off' && mayLoop.value && isVisible()
    if (sound.value !== 'off') return
    if (!mayPlay()) return video.value?.pause()
    const element = await loadedVideo()
    if (!element || !mayPlay()) return
    element.muted = true
    element.loop = true
    await element.play().catch((cause: unknown) => console.log('[VideoNote]', cause))
  }
  watch([mayLoop, isVisible], loop, { immediate: true })

  async function toggle(): Promise<void> {
    if (sound.value !== 'playing') return play()
    // The video may be waiting for its bytes.
    presses++
    sound.value = 'paused'
    video.value?.pause()
  }

  /** Plays with sound, from the start or from where it was paused. */
  async function play(): Promise<void> {
    const press = ++presses
    error.value = undefined
    const element = await loadedVideo()
    if (!element || press !== presses) return
    // After an error, a video does nothing more until it is loaded again.
    if (element.error) element.load()
    claimVideoNotePlayback(holder)
    if (player.isPlaying) player.pause()
    pauseOtherTabs()
    if (sound.value === 'off') elapsed.value = progress.value = 0
    element.loop = false
    element.muted = false
    if (element.currentTime !== elapsed.value) element.currentTime = elapsed.value
    sound.value = 'playing'
    await element.play().catch((cause: unknown) => {
      // Something else has paused or restarted the video meanwhile.
      if (press !== presses || nameOf(cause) === 'AbortError') return
      fail(START_ERRORS.get(nameOf(cause)) ?? 'broken')
    })
  }

  /** Ends the sound, and goes back to the silent loop. */
  function stop(): void {
    // A press that still waits for its bytes ends here too.
    presses++
    if (sound.value === 'off') return
    sound.value = 'off'
    elapsed.value = progress.value = 0
    releaseVideoNotePlayback(holder)
    video.value?.pause()
    void loop()
  }

  function fail(kind: NoteError): void {
    error.value = kind
    stop()
  }

  const playOn = () => (sound.value === 'playing' ? play() : loop())
  watch(video, (element) => element && onSourceLost(element, () => void playOn()))

  watch(
    () => player.isPlaying,
    (isPlaying) => isPlaying && stop(),
  )
  watch(isVisible, (visible) => visible || stop())
  whenMicrophoneOpens(stop)
  onScopeDispose(onPauseDue(stop))
  onScopeDispose(() => {
    isRemoved = true
    releaseVideoNotePlayback(holder)
    video.value?.pause()
    lease.value?.release()
  })

  return {
    url: computed(() => lease.value?.url),
    state,
    elapsed,
    progress,
    error,
    toggle,
    /** Listeners for the video element. */
    events: {
      ended: stop,
      timeupdate({ currentTarget }: Event): void {
        if (sound.value === 'off' || !(currentTarget instanceof HTMLVideoElement)) return
        const { currentTime, duration } = currentTarget
        const length = Number.isFinite(duration) && duration > 0 ? duration : deps.duration()
        elapsed.value = currentTime
        progress.value = length ? Math.min(100, (currentTime / length) * 100) : 0
      },
      error({ currentTarget }: Event): void {
        const code = currentTarget instanceof HTMLVideoElement && currentTarget.error?.code
        console.warn('[VideoNote] The video failed:', fileId, code)
        fail(MEDIA_ERRORS.get(code) ?? 'broken')
      },
    },
  }
}

const nameOf = (cause: unknown): string => (cause instanceof Error ? cause.name : '')

const START_ERRORS = new Map<string, NoteError>([
  ['NotAllowedError', 'blocked'],
  ['NotSupportedError', 'decode'],
])

/** By the code of a media element's error. */
const MEDIA_ERRORS = new Map<unknown, NoteError>([
  [2, 'network'],
  [3, 'decode'],
  [4, 'decode'],
])
