// Which tracks the user picked, by language and by file. It stays on this device.

import { type Ref, shallowRef, watch } from 'vue'
import { readLocalStorage, readLocalStorageJson, writeLocalStorage } from '@/platform/local-storage'
import type { MediaTrackKind, ShellTrack } from '../shell/types'
import { matchTrackByLanguage } from './languages'
import type { PartTrack, TrackChoice } from './track-options'

/**
 * A shell track is kept with its name as well as its id, because the name is what later shows
 * whether the id still means the same track. A part is known by its file id alone.
 */
export type TrackMemoryValue =
  | 'off'
  | { source: 'shell'; id: string; name?: string | undefined }
  | { source: 'part'; id: string }

/**
 * One `at` serves the whole file, so a new subtitle choice also makes its audio choice count as
 * recent.
 */
type Remembered = { at: number } & Partial<Record<MediaTrackKind, TrackMemoryValue>>

const MEMORY_KEY = 'kiv.tracksByFile'
export const TRACK_MEMORY_LIMIT = 300

export const preferredSubtitleLang = storedLanguage('kiv.subtitleLang')
export const preferredAudioLang = storedLanguage('kiv.audioTrackLang')

/**
 * As a function declaration it is hoisted, so the two constants above can already call it.
 */
function storedLanguage(key: string): Ref<string | undefined> {
  const language = shallowRef(readLocalStorage(key)?.trim() || undefined)
  // With 'sync' the write happens within the assignment itself, not at a later flush.
  watch(language, (value) => writeLocalStorage(key, value), { flush: 'sync' })
  return language
}

/** A blank language clears the preference. */
export const setPreferredSubtitleLang = (lang?: string): void =>
  void (preferredSubtitleLang.value = lang?.trim() || undefined)
export const setPreferredAudioLang = (lang?: string): void =>
  void (preferredAudioLang.value = lang?.trim() || undefined)

export const subtitlePartFor = (
  parts: readonly PartTrack[],
  wanted = preferredSubtitleLang.value,
): PartTrack | undefined => matchTrackByLanguage(parts, wanted)
export const audioPartFor = (
  parts: readonly PartTrack[],
  wanted = preferredAudioLang.value,
): PartTrack | undefined => matchTrackByLanguage(parts, wanted)

/**
 * Undefined until the first use reads the storage. From then on this map is the working copy.
 */
let memory: Map<string, Remembered> | undefined

function loadMemory(): Map<string, Remembered> {
  const stored = readLocalStorageJson(MEMORY_KEY)
  // Null, an array or a bare value in the storage counts as an empty memory.
  const entries = stored && typeof stored === 'object' && !Array.isArray(stored) ? stored : {}
  // Only this module writes the key.
  return new Map(Object.entries(entries) as [string, Remembered][])
}

export function rememberTrackChoice(
  fileId: string | undefined,
  kind: MediaTrackKind,
  value: TrackMemoryValue,
  nowMs = Date.now(),
): void {
  if (!fileId) return
  memory ??= loadMemory()
  // The spread keeps the choice of the other kind. Setting a known key does not move it in the
  // map, so the map's order does not tell the age.
  memory.set(fileId, { ...memory.get(fileId), [kind]: value, at: nowMs })
  const excess = memory.size - TRACK_MEMORY_LIMIT
  if (excess > 0) {
    // With 301 files the excess is 1, and the file with the smallest `at` goes.
    const byAge = [...memory].sort(([, a], [, b]) => a.at - b.at)
    for (const [oldest] of byAge.slice(0, excess)) memory.delete(oldest)
  }
  writeLocalStorage(MEMORY_KEY, JSON.stringify(Object.fromEntries(memory)))
}

export const recalledTrackChoice = (
  fileId: string,
  kind: MediaTrackKind,
): TrackMemoryValue | undefined => (memory ??= loadMemory()).get(fileId)?.[kind]

/** Returns undefined if nothing was picked for this file, or if the file has changed since. */
export function rememberedTrackChoice(
  fileId: string,
  kind: MediaTrackKind,
  shellTracks: readonly ShellTrack[],
): TrackChoice | undefined {
  const value = recalledTrackChoice(fileId, kind)
  if (!value) return undefined
  // With no track selected there is nothing to turn off, so 'off' becomes 'keep'.
  if (value === 'off')
    return { kind: shellTracks.some(({ selected }) => selected) ? 'off' : 'keep' }
  if (value.source === 'part') return { kind: 'attach', partId: value.id }
  const track = shellTracks.find(({ id }) => String(id) === value.id)
  // If id 2 was picked as "English" and is now "Other", the choice is dropped.
  if (!track || track.name !== value.name) return undefined
  return track.selected ? { kind: 'keep' } : { kind: 'pick', id: track.id }
}
