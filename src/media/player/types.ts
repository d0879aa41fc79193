import type { PlaybackLease } from '@/files/cache/media-streams'

/** A voice message is a recording; every other sound is a file. */
export type TrackKind = 'voice' | 'file'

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

/** What follows a track: the next one down or up the chat, the same, a random one, or nothing. */
export type PlaybackMode = 'down' | 'up' | 'one' | 'shuffle' | 'stop'

/** A sound file, and how the player gets its bytes. */
export interface Track {
  fileId: string
  chatId: string
  kind: TrackKind
  /** The title for the system's media controls. Without one, they show the file's name. */
  title?: string | undefined
  /** The declared length in seconds. */
  duration?: number | undefined
  /** Borrows the bytes. Without a result, there are none to play. */
  acquire: () => Promise<TrackLease | undefined>
}

/** A URL of a track's bytes. The type and the name decide where it can play. */
export interface TrackLease extends PlaybackLease {
  mime?: string | undefined
  name?: string | undefined
}
