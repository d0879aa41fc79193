import { infoRefsOfKind } from '@/files/describe/info-blocks'
import type { MediaTrackKind } from '@/media/shell/types'
import { trackLanguage } from '@/media/tracks/languages'
import {
  preferredAudioLang,
  preferredSubtitleLang,
  setPreferredAudioLang,
  setPreferredSubtitleLang,
} from '@/media/tracks/track-memory'
import type { PartTrack, TrackOption } from '@/media/tracks/track-options'
import type { ViewerItem } from '../types'

const INFO_KINDS: Record<MediaTrackKind, string> = { audio: 'audio', subtitle: 'subtitles' }

/** Returns the subtitle or sound files that were sent with a video. */
export const partsOf = (item: ViewerItem | undefined, kind: MediaTrackKind): PartTrack[] =>
  item?.kind === 'video' ? infoRefsOfKind(item.info, INFO_KINDS[kind]) : []

export const preferredLang = (kind: MediaTrackKind): string | undefined =>
  (kind === 'audio' ? preferredAudioLang : preferredSubtitleLang).value

/** Lets the next videos use the language of a track. Without one, the preference is cleared. */
export function preferLanguageOf(kind: MediaTrackKind, option: TrackOption | undefined): void {
  const lang = option && (trackLanguage(option) ?? option.lang)
  if (kind === 'audio') setPreferredAudioLang(lang)
  else setPreferredSubtitleLang(lang)
}
