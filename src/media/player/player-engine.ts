import { watch } from 'vue'
import { audioPlaybackRoad, audioProbe, probeKnowsMp3 } from '@/files/describe/playback-support'
import { nodeFiles } from '@/stores/files/ports'
import { hasShellPlayer } from '../shell/shell-player'
import { onShellPlayerOwnerChange } from '../shell/shell-player-owner'
import type { ShellPlayerEvents } from '../shell/types'
import { mediaVolume } from '../sound/media-volume'
import type { LoadedTrack, Road, TrackTicket } from './loaded-track'
import { nextTrack, refreshHasNeighbours } from './neighbours'
import { PageRoad } from './page-road'
import { playbackMode } from './playback-mode'
import { isRecordingKind, playbackRatesFor, playerState } from './player-state'
import {
  loadPlayerPosition,
  savePlayerEndPosition,
  savePlayerPosition,
  startPositionSaves,
  stopPositionSaves,
} from './positions'
import { nextRecording } from './recordings'
import { reportPlaybackFailure, showPlayRefusal } from './report-failure'
import { ShellRoad } from './shell-road'
import type {
  AcquireTrack,
  AudioPlayOptions,
  PlaybackFailure,
  PlaybackMode,
  PlaybackRoad,
  PlayRefusal,
  StartOptions,
} from './types'

/** The share of the volume that is left while a call lowers it. */
export const DUCK_FACTOR = 0.2

/** How far a track must get beyond the place where its bytes were lost before they count as well. */
const RETRY_MARGIN_S = 1

/** A start or a stop. Whatever an earlier one still waits for is dropped when it arrives. */
interface Wish {
  /** Whether the track follows another one by itself. */
  isFollowOn: boolean
  /** Set if the player chose the track, by this mode. If it does not play, the next one is tried. */
  mode?: PlaybackMode
}

/** Plays one track at a time, in the page or in the shell. Screens use it through `useAudioPlayer`. */
export class PlayerEngine {
  #track: LoadedTrack | undefined
  #latestWish: Wish | undefined
  /** The recording that the player itself starts next, through the function of its row. */
  #expected: { fileId: string; wish: Wish } | undefined
  /** The tracks that were passed over since one played. */
  readonly #passedOver = new Set<string>()
  #isDucked = false
  readonly #page: Road
  readonly #shell: ShellRoad
  #road: Road

  constructor() {
    const events = {
      refused: (track: LoadedTrack, why: PlayRefusal) => this.#refuse(track, why),
      failed: (track: LoadedTrack, code: PlaybackFailure) => this.#fail(track, code),
      ended: (track: LoadedTrack, options?: { isQueueOver: boolean }) => this.#end(track, options),
      paused: () => this.#markPaused(),
    }
    this.#page = new PageRoad(events)
    this.#shell = new ShellRoad({
      ...events,
      declined: (track, why) => this.#fallBackToPage(track, why),
      advanced: (next) => this.#followNodeQueue(next),
    })
    this.#road = this.#page
    watch(mediaVolume, () => this.applyPlayerVolume(), { immediate: true, flush: 'sync' })
    watch(() => playerState.currentFileId, refreshHasNeighbours)
    onShellPlayerOwnerChange((owner) => {
      if (owner === 'video') this.pause()
    })
    // A page that closes or falls asleep may never reach the next timed save.
    globalThis.document?.addEventListener('visibilitychange', () => {
      if (document.hidden) this.remember()
    })
  }

  // --- Starting ---

  async play(fileId: string, url: string, options: AudioPlayOptions): Promise<PlaybackRoad> {
    return this.#start(fileId, url, options, this.#makeWish(fileId))
  }

  async startFile(
    fileId: string,
    acquire: AcquireTrack,
    duration?: number,
    onRefused?: (why: PlayRefusal) => void,
    { kind = 'file', title }: StartOptions = {},
  ): Promise<PlaybackRoad | undefined> {
    if (this.#isPlaying(fileId)) return undefined
    const wish = this.#makeWish(fileId)
    return this.#borrowAndStart(fileId, { acquire, duration, onRefused, kind, title }, wish)
  }

  async toggleFile(
    ...[fileId, ...rest]: Parameters<PlayerEngine['startFile']>
  ): Promise<PlaybackRoad | undefined> {
    if (!this.#isPlaying(fileId)) return this.startFile(fileId, ...rest)
    this.pause()
    return undefined
  }

  /** Stops everything before a new start, and gives the bytes of the last track back. */
  stopAllPlayback(): void {
    this.#letGo(this.#track)
    this.#track = undefined
  }

  #letGo(track: LoadedTrack | undefined): void {
    this.#road.stop()
    stopPositionSaves()
    track?.release?.()
    if (track) track.release = undefined
  }

  /** Empties the player. The place is not saved, because the file may have been deleted. */
  stop(): void {
    this.#makeWish()
    this.stopAllPlayback()
    this.resetPlayerState()
  }

  resetPlayerState(): void {
    Object.assign(playerState, {
      currentFileId: undefined,
      endedFileId: undefined,
      title: '',
      isPlaying: false,
      isLoading: false,
      currentTime: 0,
      duration: 0,
    })
  }

  // --- The current track ---

  pause(): void {
    // A track that is still on its way would otherwise sound after the pause.
    this.#makeWish()
    this.#road.pause()
    this.#markPaused()
  }

  resume(): void {
    const track = this.#track
    if (!track || playerState.isPlaying) return
    const wish = this.#makeWish()
    if (track.hasFailed && track.ticket) void this.#startAgain(track, track.ticket, wish)
    else this.#resume(track, wish)
  }

  #resume(track: LoadedTrack, { isFollowOn }: Wish): void {
    if (!isFollowOn) playerState.playStarts++
    // The road has to know whether the track has ended.
    this.#road.resume(track)
    track.hasEnded = false
    startPositionSaves(() => this.#track)
  }

  playFrom(ms: number): void {
    this.seek(Math.max(0, Math.round(ms)) / 1000)
    this.resume()
  }

  seek(seconds: number): void {
    if (this.#track) this.#road.seek(seconds)
  }

  skip(seconds: number): void {
    this.seek(playerState.currentTime + seconds)
  }

  toggleSpeed(): void {
    const rates = playbackRatesFor(playerState.currentKind)
    const next = rates.indexOf(playerState.playbackRate) + 1
    playerState.playbackRate = rates[next % rates.length]!
    this.#road.setRate(playerState.playbackRate)
  }

  remember(): void {
    savePlayerPosition(this.#track, true)
  }

  // --- Volume ---

  /** Whether there is a player whose volume a call can lower. */
  canDuck = (): boolean => this.#track !== undefined

  duck(isDucked: boolean): void {
    this.#isDucked = isDucked
    this.applyPlayerVolume()
  }

  applyPlayerVolume(): void {
    const level = mediaVolume.value * (this.#isDucked ? DUCK_FACTOR : 1)
    this.#page.setVolume(level)
    this.#shell.setVolume(level)
  }

  // --- Going on to another track ---

  async playNeighbour(mode: PlaybackMode): Promise<boolean> {
    this.#passedOver.clear()
    return this.#goToNeighbour(mode, false)
  }

  async playNextRecordingAfter(fileId: string): Promise<boolean> {
    const next = playbackMode.value === 'stop' ? undefined : nextRecording(fileId, 'down')
    if (!next) return false
    this.#expected = { fileId: next.fileId, wish: { isFollowOn: true, mode: 'down' } }
    await next.play()
    return true
  }

  advanceAfterEnd(): void {
    if (playbackMode.value !== 'stop') void this.#goToNeighbour(playbackMode.value, true)
  }

  async #goToNeighbour(mode: PlaybackMode, isFollowOn: boolean): Promise<boolean> {
    const fileId = playerState.currentFileId
    if (!fileId) return false
    const wish = { isFollowOn, mode }
    try {
      if (!isRecordingKind(playerState.currentKind)) return await this.#playFileAfter(fileId, wish)
      const next = nextRecording(fileId, mode)
      if (!next) return false
      this.#expected = { fileId: next.fileId, wish }
      await next.play()
      return true
    } catch (error) {
      console.warn('[AudioPlayer] переход к соседней записи не состоялся:', error)
      return false
    }
  }

  /**
   * Plays what follows a file, and passes over the tracks that cannot be played. Returns false if
   * nothing plays in the end.
   */
  async #playFileAfter(fileId: string, wish: Wish & { mode: PlaybackMode }): Promise<boolean> {
    this.#setWish(wish)
    const next = await nextTrack(fileId, wish.mode)
    if (!next || wish !== this.#latestWish) return false
    playerState.preparingFileId = next.fileId
    const ticket: TrackTicket = { acquire: next.acquire, duration: next.duration, kind: 'file' }
    const result = await this.#borrowAndStart(next.fileId, ticket, wish)
    if (result?.road !== 'refuse') return result !== undefined
    showPlayRefusal(result.why)
    return this.#markPassedOver(next.fileId, wish.mode) && this.#playFileAfter(next.fileId, wish)
  }

  /**
   * Marks a track that does not play, and returns whether to try the one after it. Each is passed over
   * only once, or a list without a playable track would go round for ever.
   */
  #markPassedOver(fileId: string, mode: PlaybackMode): boolean {
    if (mode === 'one' || this.#passedOver.has(fileId)) return false
    this.#passedOver.add(fileId)
    return true
  }

  // --- Steps of a start ---

  #makeWish(fileId?: string): Wish {
    const expected = this.#expected?.fileId === fileId ? this.#expected?.wish : undefined
    if (!expected) this.#passedOver.clear()
    return this.#setWish(expected ?? { isFollowOn: false }, fileId)
  }

  #setWish(wish: Wish, fileId?: string): Wish {
    this.#expected = undefined
    this.#latestWish = wish
    playerState.preparingFileId = fileId
    return wish
  }

  async #borrowAndStart(
    fileId: string,
    ticket: TrackTicket,
    wish: Wish,
  ): Promise<PlaybackRoad | undefined> {
    const held = this.#track
    if (held?.fileId === fileId && !held.hasFailed) {
      playerState.preparingFileId = undefined
      this.#resume(held, wish)
      return { road: this.#road === this.#page ? 'page' : 'shell' }
    }
    const [lease, startAt] = await Promise.all([
      ticket.acquire().catch((error: unknown) => {
        console.warn('[AudioPlayer] байты записи не получены:', error)
      }),
      loadPlayerPosition(fileId),
    ])
    if (wish !== this.#latestWish) {
      lease?.release()
      return undefined
    }
    playerState.preparingFileId = undefined
    if (!lease) return { road: 'refuse', why: 'no-bytes' }
    const { url, release, mime, name } = lease
    const { kind, title, onRefused } = ticket
    const options = { kind, title, onRefused, release, mime, name, startAt }
    return this.#start(fileId, url, options, wish, ticket)
  }

  #start(
    fileId: string,
    url: string,
    options: AudioPlayOptions,
    { isFollowOn, mode }: Wish,
    ticket?: TrackTicket,
  ): PlaybackRoad {
    playerState.preparingFileId = undefined
    const { mime, name, kind, title, startAt = 0 } = options
    const road: PlaybackRoad =
      mime || name
        ? audioPlaybackRoad(
            { mime, name },
            { url, hasShellPlayer: hasShellPlayer(), probe: audioProbe() },
          )
        : { road: 'page' }
    if (road.road === 'refuse') {
      options.release?.()
      return road
    }
    savePlayerPosition(this.#track)
    this.stopAllPlayback()
    const track = loadTrack(fileId, url, options, ticket, mode)
    this.#track = track
    Object.assign(playerState, {
      currentFileId: fileId,
      currentKind: kind,
      title: title ?? name ?? '',
      currentTime: startAt,
      duration: 0,
      isPlaying: false,
      isLoading: true,
      endedFileId: undefined,
    })
    if (!isFollowOn) playerState.playStarts++
    this.#road = road.road === 'shell' ? this.#shell : this.#page
    this.#road.start(track)
    startPositionSaves(() => this.#track)
    return road
  }

  #isPlaying = (fileId: string): boolean =>
    playerState.currentFileId === fileId && playerState.isPlaying

  // --- What the roads tell ---

  #markPaused(): void {
    if (!playerState.isPlaying) return
    playerState.isPlaying = false
    savePlayerPosition(this.#track, true)
  }

  #end(track: LoadedTrack, { isQueueOver = false } = {}): void {
    this.#finish(track)
    stopPositionSaves()
    Object.assign(playerState, { isPlaying: false, currentTime: 0 })
    if (!isQueueOver) this.advanceAfterEnd()
  }

  #finish(track: LoadedTrack): void {
    savePlayerEndPosition(track)
    track.hasEnded = true
    this.#passedOver.clear()
    playerState.endedFileId = track.fileId
  }

  #refuse(track: LoadedTrack, why: PlayRefusal): void {
    const { onRefused = showPlayRefusal } = track.options
    onRefused(why)
    this.#passOver(track)
  }

  #fail(track: LoadedTrack, code: PlaybackFailure): void {
    // A shell can report one failure several times.
    if (track.hasFailed) return
    track.hasFailed = true
    const at = playerState.currentTime
    const { ticket } = track
    // A damaged spot would otherwise be tried for ever.
    const isRetried = ticket?.retriedAt !== undefined && at <= ticket.retriedAt + RETRY_MARGIN_S
    if (code === 'bytes' && ticket && !isRetried) {
      console.warn('[AudioPlayer] байты не дошли, берём их заново:', track.fileId)
      return void this.#startAgain(track, { ...ticket, retriedAt: at }, { isFollowOn: true })
    }
    console.warn('[AudioPlayer] запись прервалась:', code, track.fileId)
    reportPlaybackFailure(code, track.fileId)
    if (code === 'decode') this.#passOver({ ...track, mode: playbackMode.value })
  }

  /** Goes on to the next track if the player chose this one itself. */
  #passOver({ fileId, mode }: LoadedTrack): void {
    if (!mode || mode === 'stop' || fileId !== playerState.currentFileId) return
    if (this.#markPassedOver(fileId, mode)) void this.#goToNeighbour(mode, true)
  }

  /** Borrows the bytes of a track anew and plays on where it stopped. */
  async #startAgain(track: LoadedTrack, ticket: TrackTicket, wish: Wish): Promise<void> {
    savePlayerPosition(track, true)
    // The old lease must go first, or the cache would lend out the same URL again.
    this.#letGo(track)
    this.#setWish(wish, track.fileId)
    const result = await this.#borrowAndStart(track.fileId, ticket, wish)
    if (result?.road === 'refuse') reportPlaybackFailure('bytes', track.fileId)
  }

  #fallBackToPage(track: LoadedTrack, reason: string): void {
    const { url, options } = track
    const probe = audioProbe()
    const { road } = audioPlaybackRoad(options, { url, probe, hasShellPlayer: false })
    this.#shell.stop()
    console.warn('[AudioPlayer]', reason, track.fileId)
    if (road === 'page' && probeKnowsMp3(probe)) {
      Object.assign(playerState, { isPlaying: false, isLoading: true })
      this.#road = this.#page
      return this.#page.start(track)
    }
    Object.assign(playerState, { isPlaying: false, isLoading: false })
    track.hasFailed = true
    this.#letGo(track)
    this.#refuse(track, 'shell-refused')
  }

  /** The local node runs the queue, and the shell already plays its next track. */
  #followNodeQueue({
    file,
    name,
    url = '',
    chat,
  }: ShellPlayerEvents['advanced'] & { file: string }) {
    const previous = this.#track
    if (!previous) return
    this.#finish(previous)
    previous.release?.()
    const track = loadTrack(file, url, { kind: 'file', name })
    track.queue = { chat: chat ?? previous.queue?.chat ?? '', file }
    // The track is described by its file, whose chat may not be open.
    nodeFiles()?.rememberChat(file, track.queue.chat)
    this.#track = track
    this.#shell.adopt(track)
    Object.assign(playerState, {
      currentFileId: file,
      title: name ?? '',
      currentTime: 0,
      duration: 0,
      isPlaying: true,
    })
  }
}

const loadTrack = (
  fileId: string,
  url: string,
  options: AudioPlayOptions,
  ticket?: TrackTicket,
  mode?: PlaybackMode,
): LoadedTrack => ({
  fileId,
  url,
  options,
  release: options.release,
  ticket,
  mode,
  fallbackDuration: ticket?.duration ?? 0,
  hasPlayed: false,
  hasEnded: false,
  hasFailed: false,
  savedTime: options.startAt ?? 0,
})
