/*
 * Plays one track at a time through the shell's native player and turns the shell's events into
 * `playerState` changes and `RoadEvents` calls. A start records the track at once, then claims the
 * player, waits for the listeners and asks the shell to open the URL. Events count only while a
 * track is set and `shellPlayerOwner()` is `'audio'`, since the media viewer can take the player
 * over.
 */
import {
  pauseShellPlayer,
  playAudioInShell,
  resumeShellPlayer,
  seekShellPlayer,
  setShellRate,
  setShellVolume,
  stopShellPlayer,
} from '../shell/shell-operations'
import { shellPlayer } from '../shell/shell-player'
import { releaseShellPlayer, shellPlayerOwner, takeShellPlayer } from '../shell/shell-player-owner'
import { type PendingSeek, shownShellPosition } from '../shell/shown-shell-position'
import type { ShellEventKind, ShellPlayerEvents } from '../shell/types'
import type { LoadedTrack, Road, RoadEvents } from './loaded-track'
import { endNodeQueue, startNodeQueue } from './node-queue'
import { playbackMode } from './playback-mode'
import { playerState } from './player-state'
import { savePositionInTime } from './positions'

export interface ShellRoadEvents extends RoadEvents {
  /** The shell does not play the track, but the page may. */
  declined(track: LoadedTrack, why: string): void
  /** The node's queue went on to another track, which already plays. */
  advanced(event: ShellPlayerEvents['advanced'] & { file: string }): void
}

/** Plays tracks in the native player of the shell, which it shares with the media viewer. */
export class ShellRoad implements Road {
  #track: LoadedTrack | undefined
  /** Whether the shell has reported a position above 0 for the track. */
  #hasMoved = false
  /** A pause can come while the shell still opens the track. */
  #isPaused = false
  #pendingSeek: PendingSeek | undefined
  /**
   * Created by the first hand-over and reused by later ones, so the listeners are added once.
   * `#listen` catches its own errors, so awaiting this does not stop a track from starting.
   */
  #listening: Promise<void> | undefined
  /**
   * Kept even while the shell has no track, and sent again whenever the shell reports that it
   * plays.
   */
  #volume = 1

  constructor(private readonly events: ShellRoadEvents) {}

  start(track: LoadedTrack): void {
    this.adopt(track)
    void this.#handOver(track, track.startAt)
  }

  /** Follows a track that the shell plays already. */
  adopt(track: LoadedTrack): void {
    this.#track = track
    this.#hasMoved = false
    this.#isPaused = false
    this.#pendingSeek = undefined
  }

  /**
   * The flag matters while the shell is still opening the track: `#handOver` reads it afterwards
   * and sends the pause again.
   */
  pause(): void {
    this.#isPaused = true
    if (shellPlayerOwner() === 'audio') void pauseShellPlayer()
  }

  resume(track: LoadedTrack): void {
    this.#isPaused = false
    // The media viewer has played a video in the meantime, so the shell no longer has the track.
    if (shellPlayerOwner() !== 'audio' || track.hasEnded)
      void this.#handOver(track, playerState.currentTime)
    else void resumeShellPlayer()
    playerState.isPlaying = true
  }

  /**
   * The target is shown before the shell gets there. With a duration of 120, `seek(130)` shows 120
   * and sends 120000 ms; a duration of 0 sets no upper limit. While the viewer owns the player
   * only the shown place moves, and `resume` hands the track over from there.
   */
  seek(seconds: number): void {
    const end = playerState.duration || Infinity
    playerState.currentTime = Math.min(Math.max(seconds, 0), end)
    const targetMs = Math.round(playerState.currentTime * 1000)
    this.#pendingSeek = { targetMs, waited: 0 }
    if (shellPlayerOwner() === 'audio') void seekShellPlayer(targetMs)
  }

  setRate(rate: number): void {
    if (this.#track) void setShellRate(rate)
  }

  setVolume(level: number): void {
    this.#volume = level
    if (this.#track && shellPlayerOwner() === 'audio') void setShellVolume(level * 100)
  }

  /**
   * The track is cleared first, so a hand-over that is still waiting gives up. If the viewer owns
   * the player by now, its video is left running.
   */
  stop(): void {
    if (!this.#track) return
    this.#track = undefined
    this.#pendingSeek = undefined
    if (shellPlayerOwner() !== 'audio') return
    releaseShellPlayer('audio')
    void stopShellPlayer()
  }

  async #handOver(track: LoadedTrack, startSeconds: number): Promise<void> {
    const startMs = Math.round(startSeconds * 1000)
    this.#pendingSeek = startMs > 0 ? { targetMs: startMs, waited: 0 } : undefined
    takeShellPlayer('audio')
    // Listening comes before playing, or the first events of the track could be missed.
    await (this.#listening ??= this.#listen())
    // During each wait, `stop` or another start may replace the track. Without these checks, an
    // outdated hand-over would start its sound over the newer one.
    if (this.#track !== track) return
    if (track.kind === 'file') track.nodeTrack = await startNodeQueue(track, playbackMode.value)
    if (this.#track !== track) return
    const isShown = await playAudioInShell(track.url, { startMs, queue: track.nodeTrack })
    if (this.#track !== track) return
    // Declining differs from failing: the track may still play in the page.
    if (!isShown) return this.events.declined(track, 'площадка не взяла запись')
    if (this.#isPaused) return void pauseShellPlayer()
    playerState.isPlaying = true
    if (playerState.playbackRate !== 1) void setShellRate(playerState.playbackRate)
  }

  async #listen(): Promise<void> {
    const on = <Kind extends ShellEventKind>(
      kind: Kind,
      react: (event: ShellPlayerEvents[Kind], track: LoadedTrack) => void,
    ) =>
      shellPlayer()?.addListener(kind, (event) => {
        // The track is read when the event arrives, so the same listeners serve every later track.
        if (this.#track && shellPlayerOwner() === 'audio') react(event, this.#track)
      })
    try {
      await Promise.all([
        on('position', (event, track) => this.#showPosition(event, track)),
        on('playing', ({ playing }) => this.#showPlaying(playing === true)),
        on('ended', (event, track) => this.#end(event, track)),
        on('error', ({ bytes }, track) => {
          Object.assign(playerState, { isPlaying: false, isLoading: false })
          // Only `bytes: true` counts as a decoding failure; a missing field is reported as
          // `'bytes'`.
          this.events.failed(track, bytes === true ? 'decode' : 'bytes')
        }),
        on('advanced', ({ file, ...event }) => file && this.events.advanced({ ...event, file })),
      ])
    } catch (error) {
      console.warn('[AudioPlayer] полоса и конец записи с площадки не придут:', error)
    }
  }

  #showPlaying(isPlaying: boolean): void {
    if (!isPlaying) return this.events.paused()
    playerState.isPlaying = true
    this.setVolume(this.#volume)
  }

  #showPosition({ timeMs, durationMs = 0 }: ShellPlayerEvents['position'], track: LoadedTrack) {
    // A missing or zero length keeps the duration known so far. 61600 ms becomes 62 seconds.
    if (durationMs > 0) playerState.duration = Math.round(durationMs / 1000)
    if (timeMs === undefined) return
    // Until the shell has moved to the wanted start, it reports 0.
    if (timeMs <= 0 && !this.#hasMoved && track.startAt > 0) return
    // `#end` relies on this flag to tell a track that played from one that never began.
    if (timeMs > 0) this.#hasMoved = track.hasPlayed = true
    const { showMs, pending } = shownShellPosition(this.#pendingSeek, timeMs)
    this.#pendingSeek = pending
    playerState.currentTime = Math.round(showMs / 1000)
    playerState.isLoading = false
    savePositionInTime(track)
  }

  #end({ queue, reason }: ShellPlayerEvents['ended'], track: LoadedTrack): void {
    if (!this.#hasMoved)
      return this.events.declined(track, 'площадка закончила запись, не проиграв её')
    this.#pendingSeek = undefined
    if (queue) endNodeQueue()
    if (queue === 'stalled') console.warn('[Очередь] узел остановил очередь:', reason)
    this.events.ended(track, { isQueueOver: Boolean(queue) })
  }
}
