// The parts that were attached to a video in the shell's player. The player does not say which of its
// tracks a part has become, so new tracks are assigned to the parts in order.

import type { MediaTrackKind, ShellTracks } from '../shell/types'
import { listMediaTracks, type PartTrack, type TrackOption } from './track-options'

export interface AttachedTrack {
  kind: MediaTrackKind
  partId: string
  /** Undefined until the player has listed the track. */
  shellId?: number
}

export interface AttachedTracks {
  /** The ids of the video's own tracks. Undefined until the player has listed them. */
  baseline?: Record<MediaTrackKind, readonly number[]>
  attached: readonly AttachedTrack[]
}

const KINDS = ['audio', 'subtitle'] as const

export const emptyAttachedTracks = (): AttachedTracks => ({ attached: [] })

const find = ({ attached }: AttachedTracks, id: string): AttachedTrack | undefined =>
  attached.find(({ partId }) => partId === id)

export const isAttachedTrack = (state: AttachedTracks, partId: string): boolean =>
  find(state, partId) !== undefined

export const shellIdOfAttached = (state: AttachedTracks, partId: string): number | undefined =>
  find(state, partId)?.shellId

export const hasUnmappedAttached = ({ attached }: AttachedTracks): boolean =>
  attached.some(({ shellId }) => shellId === undefined)

export const withAttachedTrack = (
  state: AttachedTracks,
  kind: MediaTrackKind,
  partId: string,
): AttachedTracks =>
  isAttachedTrack(state, partId)
    ? state
    : { ...state, attached: [...state.attached, { kind, partId }] }

/** Assigns the player's new tracks to the parts that have none yet. */
export function mapAttachedTracks(state: AttachedTracks, listed: ShellTracks): AttachedTracks {
  const idsOf = (kind: MediaTrackKind) => listed[kind].map(({ id }) => id)
  const { baseline, attached } = state
  if (!baseline)
    return { ...state, baseline: { audio: idsOf('audio'), subtitle: idsOf('subtitle') } }
  const known = (kind: MediaTrackKind) =>
    new Set([...baseline[kind], ...attached.flatMap((it) => (it.kind === kind ? it.shellId : []))])
  const added = Object.fromEntries(
    KINDS.map((kind) => {
      const old = known(kind)
      return [
        kind,
        idsOf(kind)
          .filter((id) => !old.has(id))
          .sort((a, b) => a - b),
      ]
    }),
  )
  return {
    baseline,
    attached: attached.map((track) => {
      const shellId = track.shellId ?? added[track.kind]!.shift()
      return shellId === undefined ? track : { ...track, shellId }
    }),
  }
}

export const newlyMappedTracks = (
  before: AttachedTracks,
  after: AttachedTracks,
): Required<AttachedTrack>[] =>
  after.attached.flatMap(({ kind, partId, shellId }) =>
    shellId !== undefined && shellIdOfAttached(before, partId) === undefined
      ? [{ kind, partId, shellId }]
      : [],
  )

/** Lists the tracks of one kind for the user. An attached part comes once, as the part. */
export function tracksForMenu(
  { attached }: AttachedTracks,
  kind: MediaTrackKind,
  parts: readonly PartTrack[],
  listed: ShellTracks,
): TrackOption[] {
  const partOf = new Map(attached.map(({ partId, shellId }) => [shellId, partId]))
  const own = listed[kind].filter(({ id }) => !partOf.has(id))
  const selected = new Map(listed[kind].map((track) => [partOf.get(track.id), track.selected]))
  return listMediaTracks(parts, own).map((option) => {
    const isSelected = option.source === 'part' ? selected.get(option.id) : undefined
    return isSelected === undefined ? option : { ...option, selected: isSelected }
  })
}
