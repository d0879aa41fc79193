import { shallowReactive } from 'vue'
import type { TrackKind } from './types'

export interface PlayerState {
  /** The track that is playing or paused. */
  currentFileId: string | undefined
  /** The chat of that track. */
  currentChatId: string | undefined
  currentKind: TrackKind
  isPlaying: boolean
  /** In seconds. It changes with every frame, so only the current track's row may read it. */
  currentTime: number
  /** In seconds; 0 while unknown. */
  duration: number
  playbackRate: number
  title: string
  /** Whether the track's queue has others. */
  hasNeighbours: boolean
  /** The current track is starting, and none of its sound has arrived. */
  isLoading: boolean
  /** The last track that played to its end. */
  endedFileId: string | undefined
  /** The track whose bytes are being fetched. */
  preparingFileId: string | undefined
  /** Counts the starts that the user asked for, not those of tracks that follow by themselves. */
  playStarts: number
}

/** What the player is doing. Only the player's own modules write to it. */
export const playerState = shallowReactive<PlayerState>({
  currentFileId: undefined,
  currentChatId: undefined,
  currentKind: 'voice',
  isPlaying: false,
  currentTime: 0,
  duration: 0,
  playbackRate: 1,
  title: '',
  hasNeighbours: false,
  isLoading: false,
  endedFileId: undefined,
  preparingFileId: undefined,
  playStarts: 0,
})

export const PLAYBACK_RATES_VOICE: readonly number[] = [1, 1.5, 2]
export const PLAYBACK_RATES_OTHER: readonly number[] = [1, 1.25, 1.5, 2, 3]

export const playbackRatesFor = (kind: TrackKind): readonly number[] =>
  kind === 'voice' ? PLAYBACK_RATES_VOICE : PLAYBACK_RATES_OTHER
