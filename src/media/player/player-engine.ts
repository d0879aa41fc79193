import { watch } from 'vue'
import {
  audioPlaybackRoad,
  audioProbe,
  isHttpUrl,
  probeKnowsMp3,
} from '@/files/describe/playback-support'
import { fileDescription } from '@/stores/files/file-descriptions'
import { mayAskForBytesAgain } from '../on-source-lost'
import { hasShellPlayer } from '../shell/shell-player'
import { onShellPlayerOwnerChange } from '../shell/shell-player-owner'
import type { ShellPlayerEvents } from '../shell/types'
import { mediaVolume } from '../sound/media-volume'
import type { LoadedTrack, Road, StartCause } from './loaded-track'
import { PageRoad } from './page-road'
import type { Queue } from './play-queue'
import { playbackMode } from './playback-mode'
import { playbackRatesFor, playerState } from './player-state'
import {
  loadPlayerPosition,
  savePlayerPosition,
  startPositionSaves,
  stopPositionSaves,
} from './positions'
import { chatQueue } from './queues'
import { reportPlaybackFailure, showPlayRefusal } from './report-failure'
import { ShellRoad } from './shell-road'
import { songTrack } from './tracks'
import type {
  PlaybackFailure,
  PlaybackMode,
  PlaybackRoad,
  PlayRefusal,
  Track,
  TrackLease,
} from './types'

/** The share of the volume that is left while a call lowers it. */
export const DUCK_FACTOR = 0.2

/** Plays one track at a time, in the page or in the shell. Screens use it through `useAudioPlayer`. */
export class PlayerEngine {
  #track: LoadedTrack | undefined
  /** Counts starts, pauses and stops. What an earlier one waited for is dropped when it arrives. */
  #turn = 0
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
    watch(mediaVolume, () => this.#applyVolume(), { immediate: true, flush: 'sync' })
    onShellPlayerOwnerChange((owner) => {
      if (owner === 'video') this.pause()
    })
    // A page that closes or falls asleep may never reach the next timed save.
    globalThis.document?.addEventListener('visibilitychange', () => {
      if (document.hidden) savePlayerPosition(this.#track, true)
    })
  }

  /**
   * Plays a track from its remembered position. Without a queue, a track that the player holds keeps
   * its own, and any other is followed by its chat's. Returns undefined if the track was playing
   * already, or if something else was started or stopped meanwhile.
   */
  async startFile(track: Track, queue?: Queue): Promise<PlaybackRoad | undefined> {
    const held = this.#track?.fileId === track.fileId ? this.#track : undefined
    if (held && queue) this.#setQueue(held, queue)
    if (held && playerState.isPlaying) {
      this.#beginTurn()
      return undefined
    }
    return this.#start(track, queue ?? held?.queue ?? chatQueue(track))
  }

  /** Pauses the track if it is playing, and otherwise starts it as `startFile` does. */
  async toggleFile(track: Track): Promise<PlaybackRoad | undefined> {
    const isPlaying = this.#track?.fileId === track.fileId && playerState.isPlaying
    if (!isPlaying) return this.startFile(track)
    this.pause()
    return undefined
  }

  /** Goes to a neighbour of the current track, if there is one that plays. */
  playNeighbour(mode: PlaybackMode): void {
    if (this.#track) void this.#goOn(this.#track, { mode })
  }

  pause(): void {
    // A track that is still on its way would otherwise sound after the pause.
    this.#beginTurn()
    this.#road.pause()
    this.#markPaused()
  }

  resume(): void {
    const track = this.#track
    if (!track || playerState.isPlaying) return
    if (track.hasFailed) return void this.#startAgain(track)
    this.#beginTurn()
    this.#resume(track)
  }

  /** Moves to a position in milliseconds and plays. */
  playFrom(ms: number): void {
    this.seek(Math.max(0, Math.round(ms)) / 1000)
    this.resume()
  }

  /** Empties the player. The place is not saved, because the file may have been deleted. */
  stop(): void {
    this.#beginTurn()
    this.#letGo()
    this.#track = undefined
    Object.assign(playerState, {
      currentFileId: undefined,
      currentChatId: undefined,
      endedFileId: undefined,
      title: '',
      isPlaying: false,
      isLoading: false,
      hasNeighbours: false,
      currentTime: 0,
      duration: 0,
    })
  }

  /** Moves to a position in seconds. */
  seek(seconds: number): void {
    if (this.#track) this.#road.seek(seconds)
  }

  /** Moves by a number of seconds; a negative one goes back. */
  skip(seconds: number): void {
    this.seek(playerState.currentTime + seconds)
  }

  toggleSpeed(): void {
    const rates = playbackRatesFor(playerState.currentKind)
    const next = rates.indexOf(playerState.playbackRate) + 1
    playerState.playbackRate = rates[next % rates.length]!
    this.#road.setRate(playerState.playbackRate)
  }

  /** Whether there is a player whose volume a call can lower. */
  canDuck(): boolean {
    return this.#track !== undefined
  }

  duck(isDucked: boolean): void {
    this.#isDucked = isDucked
    this.#applyVolume()
  }

  #applyVolume(): void {
    const level = mediaVolume.value * (this.#isDucked ? DUCK_FACTOR : 1)
    this.#page.setVolume(level)
    this.#shell.setVolume(level)
  }

  // --- Starting ---

  /** Ends all earlier waits. `fileId` is the track whose bytes are fetched from now on. */
  #beginTurn(fileId?: string): number {
    playerState.preparingFileId = fileId
    return ++this.#turn
  }

  async #start(
    track: Track,
    queue: Queue,
    cause: StartCause = {},
  ): Promise<PlaybackRoad | undefined> {
    const held = this.#track?.fileId === track.fileId ? this.#track : undefined
    if (held && !held.hasFailed) {
      this.#beginTurn()
      this.#resume(held, cause)
      return { road: this.#road === this.#page ? 'page' : 'shell' }
    }
    const turn = this.#beginTurn(track.fileId)
    if (held) {
      savePlayerPosition(held, true)
      // The old lease must go first, or the cache would lend out the same URL again.
      this.#letGo()
    }
    const [lease, startAt = 0] = await Promise.all([
      track.acquire().catch((error: unknown) => {
        console.warn('[AudioPlayer] байты записи не получены:', error)
      }),
      // No place is stored near the beginning and the end of a track.
      held ? playerState.currentTime : loadPlayerPosition(track.fileId),
    ])
    if (turn !== this.#turn) {
      lease?.release()
      return undefined
    }
    playerState.preparingFileId = undefined
    if (!lease) return { road: 'refuse', why: 'no-bytes' }
    const road = roadOf(lease, hasShellPlayer())
    if (road.road === 'refuse') {
      lease.release()
      return road
    }
    savePlayerPosition(this.#track)
    this.#letGo()
    const loaded = this.#load(track, lease, { startAt, queue, cause })
    Object.assign(playerState, { isPlaying: false, isLoading: true, endedFileId: undefined })
    if (!cause.isFollowOn) playerState.playStarts++
    this.#road = road.road === 'shell' ? this.#shell : this.#page
    this.#road.start(loaded)
    startPositionSaves(() => this.#track)
    return road
  }

  #load(
    track: Track,
    lease: TrackLease,
    start: Pick<LoadedTrack, 'startAt' | 'queue' | 'cause'>,
  ): LoadedTrack {
    const progress = { hasPlayed: false, hasEnded: false, hasFailed: false }
    const loaded = { ...track, ...lease, ...start, ...progress, savedTime: start.startAt }
    this.#track = loaded
    Object.assign(playerState, {
      currentFileId: track.fileId,
      currentChatId: track.chatId,
      currentKind: track.kind,
      title: track.title ?? lease.name ?? '',
      currentTime: start.startAt,
      duration: 0,
    })
    this.#setQueue(loaded, start.queue)
    return loaded
  }

  #setQueue(track: LoadedTrack, queue: Queue): void {
    track.queue = queue
    queue.hasOthers(track.fileId).then(
      (hasOthers) => {
        if (this.#track === track && track.queue === queue) playerState.hasNeighbours = hasOthers
      },
      (error: unknown) => console.warn('[AudioPlayer] соседей записи не спросить:', error),
    )
  }

  #resume(track: LoadedTrack, { isFollowOn }: StartCause = {}): void {
    if (!isFollowOn) playerState.playStarts++
    // The road has to know whether the track has ended.
    this.#road.resume(track)
    track.hasEnded = false
    startPositionSaves(() => this.#track)
  }

  /** Borrows the bytes of a failed track anew, and plays on where it stopped. */
  async #startAgain(track: LoadedTrack, cause?: StartCause): Promise<void> {
    const answer = await this.#start(track, track.queue, cause)
    if (answer?.road === 'refuse') reportPlaybackFailure('bytes')
  }

  /** Ends the sound, and gives the bytes back. */
  #letGo(): void {
    this.#road.stop()
    stopPositionSaves()
    this.#track?.release?.()
    if (this.#track) this.#track.release = undefined
  }

  /** Plays what the queue says is next, and leaves out what does not play. */
  async #goOn(
    { fileId, queue }: Pick<LoadedTrack, 'fileId' | 'queue'>,
    cause: StartCause & { mode: PlaybackMode },
  ): Promise<void> {
    const turn = this.#beginTurn()
    try {
      const next = await queue.next(fileId, cause.mode)
      if (!next || turn !== this.#turn) return
      const answer = await this.#start(next, queue, cause)
      if (answer?.road !== 'refuse') return
      showPlayRefusal(answer.why)
      queue.passOver(next.fileId)
      await this.#goOn({ fileId: next.fileId, queue }, cause)
    } catch (error) {
      console.warn('[AudioPlayer] переход к соседней записи не состоялся:', error)
    }
  }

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
    if (!isQueueOver) this.#followOn(track, playbackMode.value)
  }

  #finish(track: LoadedTrack): void {
    track.hasEnded = true
    savePlayerPosition(track)
    playerState.endedFileId = track.fileId
  }

  #followOn(track: LoadedTrack, mode: PlaybackMode): void {
    if (mode !== 'stop') void this.#goOn(track, { mode, isFollowOn: true })
  }

  #refuse(track: LoadedTrack, why: PlayRefusal): void {
    void refusalOf(track, why).then(showPlayRefusal)
    const { mode } = track.cause
    // Every other track would need the press as well.
    if (!mode || why === 'needs-gesture') return
    track.queue.passOver(track.fileId)
    this.#followOn(track, mode)
  }

  #fail(track: LoadedTrack, code: PlaybackFailure): void {
    // A shell can report one failure several times.
    if (track.hasFailed) return
    track.hasFailed = true
    const at = playerState.currentTime
    if (code === 'bytes' && mayAskForBytesAgain(at, track.cause.retriedAt)) {
      console.warn('[AudioPlayer] байты не дошли, берём их заново:', track.fileId)
      return void this.#startAgain(track, { isFollowOn: true, retriedAt: at })
    }
    console.warn('[AudioPlayer] запись прервалась:', code, track.fileId)
    reportPlaybackFailure(code)
    if (code === 'bytes') return
    track.queue.passOver(track.fileId)
    this.#followOn(track, playbackMode.value)
  }

  #fallBackToPage(track: LoadedTrack, reason: string): void {
    this.#shell.stop()
    console.warn('[AudioPlayer]', reason, track.fileId)
    if (roadOf(track, false).road === 'page' && probeKnowsMp3(audioProbe())) {
      Object.assign(playerState, { isPlaying: false, isLoading: true })
      this.#road = this.#page
      return this.#page.start(track)
    }
    Object.assign(playerState, { isPlaying: false, isLoading: false })
    track.hasFailed = true
    this.#letGo()
    this.#refuse(track, 'shell-refused')
  }

  /** The local node runs the queue, and the shell already plays its next track. */
  #followNodeQueue({
    file,
    name = '',
    url = '',
    chat,
  }: ShellPlayerEvents['advanced'] & { file: string }): void {
    const previous = this.#track
    if (!previous) return
    this.#finish(previous)
    previous.release?.()
    const { queue, chatId } = previous
    const track = songTrack({ id: file, chatId: chat ?? chatId, name, mime: '' })
    const bytes = { url, name, release() {} }
    const loaded = this.#load(track, bytes, { queue, startAt: 0, cause: {} })
    loaded.nodeTrack = { chat: track.chatId, file }
    this.#shell.adopt(loaded)
    playerState.isPlaying = true
  }
}

/**
 * A local node that cannot get a file's bytes answers with nothing, which the browser takes for an
 * unknown format.
 */
async function refusalOf(
  { fileId, chatId, url }: LoadedTrack,
  why: PlayRefusal,
): Promise<PlayRefusal> {
  if (why !== 'container-not-supported' || !isHttpUrl(url)) return why
  const file = await fileDescription(fileId, chatId).catch(() => {})
  return file && file.downloadStatus !== 'complete' ? 'no-bytes' : why
}

/** Decides where bytes can play. Those without a type and a name are left to the page. */
function roadOf({ url, mime, name }: Omit<TrackLease, 'release'>, hasShell: boolean): PlaybackRoad {
  if (!mime && !name) return { road: 'page' }
  return audioPlaybackRoad({ mime, name }, { url, hasShellPlayer: hasShell, probe: audioProbe() })
}
