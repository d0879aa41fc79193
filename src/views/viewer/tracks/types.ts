import type { MediaTrackKind } from '@/media/shell/types'
import type { TrackOption } from '@/media/tracks/track-options'

/** The tracks of the current video, for the buttons that choose between them. */
export interface TrackSelection {
  options(kind: MediaTrackKind): readonly TrackOption[]
  /** Whether the video plays with this track. */
  isChosen(kind: MediaTrackKind, option: TrackOption): boolean
  /** Whether there are subtitles, or another sound than the video's own. */
  isOn(kind: MediaTrackKind): boolean
  /** Without an option, turns the subtitles off or brings the video's own sound back. */
  choose(kind: MediaTrackKind, option?: TrackOption): unknown
}
