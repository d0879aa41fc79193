import type {
  AcquireTrack,
  AudioPlayOptions,
  PlaybackFailure,
  PlaybackMode,
  PlayRefusal,
} from './types'

/** How to borrow a track's bytes, kept to borrow them again if they are lost. */
export interface TrackTicket extends Pick<AudioPlayOptions, 'kind' | 'title' | 'onRefused'> {
  acquire: AcquireTrack
  duration?: number | undefined
  /** The seconds at which the bytes were lost and borrowed again. */
  retriedAt?: number | undefined
}

/** The track in the player, from its start until another one takes over. */
export interface LoadedTrack {
  readonly fileId: string
  readonly url: string
  readonly options: AudioPlayOptions
  readonly ticket?: TrackTicket | undefined
  /** Set if the player chose the track itself, by this mode. */
  readonly mode?: PlaybackMode | undefined
  /** Gives the bytes back. Removed once it has been called. */
  release?: (() => void) | undefined
  /** In seconds. Used while the player reports no length. */
  fallbackDuration: number
  /** Set once it has sounded. From then on, trouble is a failure and not a refusal. */
  hasPlayed: boolean
  hasEnded: boolean
  /** Set if the player can do nothing more with this URL. */
  hasFailed: boolean
  /** The position that is stored already. */
  savedTime: number
  /** Whose queue the local node runs, if it runs one. */
  queue?: { chat: string; file: string } | undefined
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
