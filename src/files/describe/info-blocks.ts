// What the player and the send dialog read from a file's info blocks.

import { infoTagsOf, type TagField } from '@/protocol/events/info-tags'
import type { InfoBlock } from '@/protocol/types'

type Blocks = readonly InfoBlock[] | null | undefined

export interface Chapter {
  atMs: number
  title: string
}

/**
 * Reads only the first "chapters" block, whose keys are start times in milliseconds and whose
 * values are titles. Keys go through `Number`, so "1e3" becomes 1000, while "soon" becomes NaN and
 * is dropped.
 */
export function chaptersOf(info: Blocks): Chapter[] {
  return Object.entries(info?.find(({ t }) => t === 'chapters')?.v ?? {})
    .map(([start, title]) => ({ atMs: Number(start), title: String(title).trim() }))
    .filter(({ atMs, title }) => Number.isFinite(atMs) && atMs >= 0 && title)
    .sort((a, b) => a.atMs - b.atMs)
}

/**
 * An artist without a title is not shown: the fallback is returned instead.
 */
export function displayTitleOf(info: Blocks, fallback: string): string {
  const { title, artist } = infoTagsOf(info)
  if (!title) return fallback
  return artist ? `${artist} — ${title}` : title
}

/** Returns the files that the blocks refer to as, for example, "subtitles". Each comes once. */
export function infoRefsOfKind(info: Blocks, kind: string): { id: string; lang?: string }[] {
  const found = new Map<string, { id: string; lang?: string }>()
  // The first reference to an id wins, so a later one cannot add or change its `lang`. References
  // without an id are skipped.
  for (const { k, id, lang } of info?.flatMap(({ r }) => r ?? []) ?? [])
    if (k === kind && id && !found.has(id)) found.set(id, { id, ...(lang && { lang }) })
  return [...found.values()]
}

/**
 * The order of the entries matters: `editableTagFields` returns the keys in this order for audio.
 */
const LABEL_KEYS = new Map<TagField, string>([
  ['title', 'file_preview.title_placeholder'],
  ['artist', 'file_preview.artist_placeholder'],
  ['album', 'file_meta.album'],
  ['year', 'file_meta.year'],
  ['track', 'file_meta.track'],
  ['genre', 'file_meta.genre'],
])

export const editableTagFields = (mime: string): TagField[] =>
  mime.startsWith('audio/') ? [...LABEL_KEYS.keys()] : ['title', 'artist']

export const tagFieldLabelKey = (field: TagField): string | undefined => LABEL_KEYS.get(field)
