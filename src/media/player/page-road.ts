import { watch } from 'vue'
import { CallAudio } from '@/calls/call-audio'
import { isHttpUrl } from '@/files/describe/playback-support'
import { onSourceLost } from '../on-source-lost'
import { applyElementVolume, applyPlayerSink, wakeElementGain } from '../sound/element-gain'
import type { LoadedTrack, Road, RoadEvents } from './loaded-track'
import { playerState } from './player-state'
import type { PlaybackFailure, PlayRefusal } from './types'

/** Plays tracks in the page's one audio element. */
export class PageRoad implements Road {
  #track: LoadedTrack | undefined
  /** The seconds at which to start once the length is known. */
  #pendingStart = 0
  #frame = 0
  #element: HTMLAudioElement | undefined
  #volume = 1

  constructor(private readonly events: RoadEvents) {}

  start(track: LoadedTrack): void {
    const element = this.#audioElement()
    this.#track = track
    this.#pendingStart = track.startAt
    // Behind a gain, sound of another origin is silent unless it was fetched with CORS.
    element.crossOrigin = isHttpUrl(track.url) ? 'anonymous' : null
    element.src = track.url
    this.setRate(playerState.playbackRate)
    this.resume(track)
  }

  resume(track: LoadedTrack): void {
    const element = this.#audioElement()
    wakeElementGain(element)
    element.play().catch((error: unknown) => {
      // A pause or another start ends a start that is under way, which is no failure.
      const name = error instanceof Error ? error.name : ''
      if (name === 'AbortError' || this.#track !== track || track.hasFailed) return
      const why = pageRefusalReason(name, element.error?.code)
      console.warn('[AudioPlayer] Запись не включилась:', why, element.error?.code, error)
      Object.assign(playerState, { isPlaying: false, isLoading: false })
      track.hasFailed = why !== 'needs-gesture'
      this.events.refused(track, why)
    })
  }

  pause(): void {
    this.#element?.pause()
  }

  seek(seconds: number): void {
    const element = this.#element
    if (!element || !this.#track) return
    const { duration } = element
    const end = Number.isFinite(duration) && duration > 0 ? duration : Infinity
    element.currentTime = Math.min(Math.max(seconds, 0), end)
    playerState.currentTime = element.currentTime
    this.#pendingStart = 0
  }

  setRate(rate: number): void {
    // Loading a source resets the rate to the default one.
    if (this.#element)
      Object.assign(this.#element, { defaultPlaybackRate: rate, playbackRate: rate })
  }

  setVolume(level: number): void {
    this.#volume = level
    if (this.#element) applyElementVolume(this.#element, level)
  }

  stop(): void {
    this.#track = undefined
    this.#pendingStart = 0
    this.#stopTimeLoop()
    if (!this.#element?.hasAttribute('src')) return
    this.#element.pause()
    this.#element.removeAttribute('src')
    this.#element.load()
  }

  #audioElement(): HTMLAudioElement {
    if (this.#element) return this.#element
    const element = new Audio()
    element.preload = 'auto'
    this.#element = element
    applyElementVolume(element, this.#volume)
    // The devices are listed only after a while, and the chosen one can come and go.
    CallAudio.watchDevices()
    watch(CallAudio.effectivePlayerOutput, () => void applyPlayerSink(element), { immediate: true })
    this.#listen(element)
    return element
  }

  #listen(element: HTMLAudioElement): void {
    const on = (event: string, react: (track: LoadedTrack) => void) =>
      element.addEventListener(event, () => this.#track && react(this.#track))
    on('loadedmetadata', () => this.#applyPendingStart(element))
    on('durationchange', () => (playerState.duration = finiteDuration(element)))
    on('timeupdate', () => this.#showTime(element))
    on('playing', (track) => {
      track.hasPlayed = true
      Object.assign(playerState, { isPlaying: true, isLoading: false })
      this.#startTimeLoop(element)
    })
    on('pause', () => {
      // The event of an earlier track can arrive when the next one already plays.
      if (!element.paused || element.ended) return
      this.#stopTimeLoop()
      this.events.paused()
    })
    on('ended', (track) => {
      this.#stopTimeLoop()
      this.events.ended(track)
    })
    on('error', (track) => {
      this.#stopTimeLoop()
      // A start that fails is told by `play()`.
      if (!track.hasPlayed || track.hasFailed || !element.error) return
      // A paused track stays silent, and the next press borrows its bytes anew.
      if (element.paused) return void (track.hasFailed = true)
      const isLost = element.error.code === MediaError.MEDIA_ERR_NETWORK
      this.#fail(track, isLost ? 'bytes' : 'decode')
    })
    onSourceLost(element, () => this.#track && this.#fail(this.#track, 'bytes'))
  }

  #fail(track: LoadedTrack, code: PlaybackFailure): void {
    this.#stopTimeLoop()
    Object.assign(playerState, { isPlaying: false, isLoading: false })
    this.events.failed(track, code)
  }

  #applyPendingStart(element: HTMLAudioElement): void {
    const start = this.#pendingStart
    this.#pendingStart = 0
    playerState.isLoading = false
    if (start > 0 && start < finiteDuration(element)) element.currentTime = start
    playerState.currentTime = element.currentTime
  }

  /** Shows the position at every frame. A hidden page has none, and "timeupdate" stands in. */
  #startTimeLoop(element: HTMLAudioElement): void {
    cancelAnimationFrame(this.#frame)
    const show = () => {
      this.#showTime(element)
      this.#frame = requestAnimationFrame(show)
    }
    show()
  }

  #stopTimeLoop(): void {
    cancelAnimationFrame(this.#frame)
  }

  #showTime(element: HTMLAudioElement): void {
    const isSettled = element.readyState > 0 && !this.#pendingStart && !element.ended
    if (isSettled) playerState.currentTime = element.currentTime
  }
}

/** A length that is not known yet, or that a recording never stated, counts as 0. */
const finiteDuration = ({ duration }: HTMLMediaElement): number =>
  Number.isFinite(duration) ? duration : 0

/** Words the error of `play()` and the element's media error code. */
export function pageRefusalReason(errorName: string, mediaErrorCode?: number): PlayRefusal {
  if (mediaErrorCode === 3 || mediaErrorCode === 4) return 'container-not-supported'
  if (errorName === 'NotSupportedError') return 'container-not-supported'
  return errorName === 'NotAllowedError' ? 'needs-gesture' : 'player-refused'
}
