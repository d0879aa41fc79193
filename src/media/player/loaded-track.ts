import type { Queue } from './play-queue'
import type { PlaybackFailure, PlaybackMode, PlayRefusal, Track, TrackLease } from './types'

/** How a track came to play. */
export interface StartCause {
  /** Set if the player chose the track, by this mode. If it does not play, the next one is tried. */
  mode?: PlaybackMode | undefined
  /** Set if the track follows by itself, so that it is no start of the user's. */
  isFollowOn?: boolean
  /** The seconds at which the track's bytes were lost, if they had to be borrowed again. */
  retriedAt?: number
}

/** The track in the player, from its start until another one takes over. */
export interface LoadedTrack extends Track, Omit<TrackLease, 'release'> {
  /** Gives the bytes back. Removed once it has been called. */
  release?: (() => void) | undefined
  /** The seconds at which it starts. */
  readonly startAt: number
  readonly cause: StartCause
  queue: Queue
  /** Set once it has sounded. From then on, trouble is a failure and not a refusal. */
  hasPlayed: boolean
  hasEnded: boolean
  /** Set if the player can do nothing more with these bytes. */
  hasFailed: boolean
  /** The position that is stored already. */
  savedTime: number
  /** How the local node calls the track while it runs the queue. */
  nodeTrack?: { chat: string; file: string } | undefined
}

/** What the page's audio element and the shell's player have in common. */
export interface Road {
  /** Starts a track. What becomes of it is told through `RoadEvents`. */
  start(track: LoadedTrack): void
  pause(): void
  resume(track: LoadedTrack): void
  seek(seconds: number): void
  setRate(rate: number): void
  /** Plays at this volume; 1 is 100 %. */
  setVolume(level: number): void
  /** Lets go of the track. */
  stop(): void
}

export interface RoadEvents {
  /** The track does not start. */
  refused(track: LoadedTrack, why: PlayRefusal): void
  /** The track stopped in the middle. */
  failed(track: LoadedTrack, code: PlaybackFailure): void
  /** With `isQueueOver`, the local node ran the queue to its end, and nothing follows. */
  ended(track: LoadedTrack, options?: { isQueueOver: boolean }): void
  /** The sound stopped without the player's doing, for example for a headset's button. */
  paused(): void
}
