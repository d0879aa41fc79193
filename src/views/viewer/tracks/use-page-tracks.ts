import { shallowReactive } from 'vue'
import type { MediaTrackKind } from '@/media/shell/types'
import { audioPartFor, rememberTrackChoice, subtitlePartFor } from '@/media/tracks/track-memory'
import { listMediaTracks, type PartTrack } from '@/media/tracks/track-options'
import type { PageVideoShowing, ViewerContext } from '../types'
import { partsOf, preferLanguageOf } from './attached-parts'
import type { TrackSelection } from './types'

export interface PageTracks extends TrackSelection {
  /** Returns the file that should play with the current video. */
  wanted(kind: MediaTrackKind): PartTrack | undefined
}

/** Chooses among the files that were sent with a video. The page cannot switch a video's own tracks. */
export function usePageTracks(
  { current }: Pick<ViewerContext, 'current'>,
  showing: () => PageVideoShowing | undefined,
): PageTracks {
  /** The picked files. Without them, the language decides, which a file may not have. */
  const picked = shallowReactive<Partial<Record<MediaTrackKind, string | undefined>>>({})

  function wanted(kind: MediaTrackKind): PartTrack | undefined {
    const parts = partsOf(current.value, kind)
    const own = parts.find(({ id }) => id === picked[kind])
    return own ?? (kind === 'audio' ? audioPartFor(parts) : subtitlePartFor(parts))
  }

  /** Returns what plays, or will play once the video starts. */
  const playing = (kind: MediaTrackKind): string | undefined => {
    const shown = showing()
    return shown ? shown.parts[kind] : wanted(kind)?.id
  }

  return {
    wanted,
    options: (kind) => listMediaTracks(partsOf(current.value, kind)),
    isChosen: (kind, { id }) => playing(kind) === id,
    isOn: (kind) => playing(kind) !== undefined,
    choose(kind, option) {
      picked[kind] = option?.id
      preferLanguageOf(kind, option)
      if (!option && kind === 'subtitle') rememberTrackChoice(current.value?.fileId, kind, 'off')
    },
  }
}
