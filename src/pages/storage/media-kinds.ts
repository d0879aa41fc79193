import type { MediaCategory } from '@/files/space/usage'

/** The kinds of media in the order in which they are listed, with their colour in the legend. */
export const MEDIA_KINDS = [
  { kind: 'photos', colour: 'var(--kiv-info)', field: 'photo' },
  { kind: 'videos', colour: 'var(--kiv-success)', field: 'video' },
  { kind: 'audio', colour: 'var(--kiv-warning)', field: 'audio' },
  { kind: 'files', colour: 'var(--kiv-danger)', field: 'file' },
] as const

export const isMediaKind = (value: unknown): value is MediaCategory =>
  MEDIA_KINDS.some(({ kind }) => kind === value)
