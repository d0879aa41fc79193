import type { PlaybackLease } from '@/files/cache/media-streams'

/** Voice messages and video notes are recordings; every other sound is a file. */
export type TrackKind = 'voice' | 'note' | 'file'

/** Why a track did not start. The text for the user is "audio.cannot_play." and this reason. */
export type PlayRefusal =
  | 'not-audio'
  | 'container-not-supported'
  | 'bytes-not-addressable'
  | 'no-bytes'
  | 'needs-gesture'
  | 'player-refused'
  | 'shell-refused'

/** Why a playing track stopped. The text for the user is "audio.failed." and this code. */
export type PlaybackFailure = 'bytes' | 'decode'

/** Where a track plays: in the page's audio element or in the native shell's player. */
export type PlaybackRoad = { road: 'page' | 'shell' } | { road: 'refuse'; why: PlayRefusal }

export interface AudioPlayOptions {
  kind: TrackKind
  /** The title for the system's media controls. Without one, they show `name`. */
  title?: string | undefined
  /** The file name. Like `mime`, it decides where the track can play. */
  name?: string | undefined
  mime?: string | undefined
  /** The seconds at which to start. */
  startAt?: number | undefined
  /** Called once, when the player no longer needs the URL. */
  release?: (() => void) | undefined
  /** Called if the track cannot be played after all. */
  onRefused?: ((why: PlayRefusal) => void) | undefined
}

/** A URL of a track's bytes, with what is known about the file. */
export interface TrackLease extends PlaybackLease {
  mime?: string | undefined
  name?: string | undefined
}

/** Borrows the bytes of a track. Without a result, there are none to play. */
export type AcquireTrack = () => Promise<TrackLease | null | undefined>

export interface StartOptions {
  /** "file" if absent. */
  kind?: TrackKind | undefined
  title?: string | undefined
}

/** A track that a neighbour provider has chosen. */
export interface PlayableTrack {
  fileId: string
  acquire: AcquireTrack
  /** The declared length in seconds. */
  duration?: number | undefined
}

/** What follows a track: the next one down or up the chat, the same, a random one, or nothing. */
export type PlaybackMode = 'down' | 'up' | 'one' | 'shuffle' | 'stop'

type MaybePromise<Value> = Value | Promise<Value>

/**
 * Returns the track after or before a file, or null if there is none. Undefined means that the
 * provider does not know the file, and the next provider is asked.
 */
export type NextTrack = (
  fileId: string,
  mode: PlaybackMode,
) => MaybePromise<PlayableTrack | null | undefined>

/** Whether a file has neighbours. Undefined leaves the answer to the next provider. */
export type HasNeighbours = (fileId: string) => MaybePromise<boolean | undefined>

/** A recording that is on screen, and the function that starts it as a press on it would. */
export interface RecordingEntry {
  fileId: string
  /** The time of its message. */
  timestamp: number
  kind: TrackKind
  play: () => unknown
}
