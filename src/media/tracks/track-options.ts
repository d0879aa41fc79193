import type { ShellTrack } from '../shell/types'
import { matchTrackByLanguage, type TrackLabels } from './languages'

/** A file that belongs to a video: subtitles, or another sound. */
export interface PartTrack {
  /** The id of that file. */
  id: string
  /** As its sender wrote it. */
  lang?: string | undefined
}

/** A track that the user can pick: one of the video's own, or a part. */
export interface TrackOption extends TrackLabels {
  source: 'shell' | 'part'
  /** The shell's number of the track, or the id of the part's file. */
  id: string
  /** Undefined if the shell does not know the part. */
  selected?: boolean
}

/** What to do with the tracks of one kind when a video starts in the shell's player. */
export type TrackChoice =
  | { kind: 'off' | 'keep' }
  | { kind: 'attach'; partId: string }
  | { kind: 'pick'; id: number }
  | { kind: 'none'; reason: 'platform' | 'none' }

export const listMediaTracks = (
  parts: readonly PartTrack[],
  shellTracks: readonly ShellTrack[] = [],
): TrackOption[] => [
  ...shellTracks.map(({ id, language, name, selected }) => ({
    source: 'shell' as const,
    id: String(id),
    lang: language,
    name,
    selected,
  })),
  ...parts.map(({ id, lang }) => ({ source: 'part' as const, id, lang })),
]

export function chooseTrackByPreference(
  options: readonly TrackOption[],
  wanted: string | undefined,
): { chosen?: TrackOption; reason: 'remembered' | 'platform' | 'none' } {
  const preferred = matchTrackByLanguage(options, wanted)
  if (preferred) return { chosen: preferred, reason: 'remembered' }
  const current = options.find(({ source, selected }) => source === 'shell' && selected)
  return current ? { chosen: current, reason: 'platform' } : { reason: 'none' }
}

/** Chooses by the preferred language, for a file without a remembered choice. */
export function initialTrackChoice(
  parts: readonly PartTrack[],
  shellTracks: readonly ShellTrack[],
  wanted: string | undefined,
): TrackChoice {
  const { chosen, reason } = chooseTrackByPreference(listMediaTracks(parts, shellTracks), wanted)
  if (!chosen || reason !== 'remembered')
    return { kind: 'none', reason: reason === 'platform' ? reason : 'none' }
  if (chosen.source === 'part') return { kind: 'attach', partId: chosen.id }
  return chosen.selected ? { kind: 'keep' } : { kind: 'pick', id: Number(chosen.id) }
}
