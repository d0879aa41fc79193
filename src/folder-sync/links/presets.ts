/*
 * Defines the presets that supply the direction and rules of a new folder link, and finds one by
 * its id.
 */
import type { FolderDirection, FolderRules } from '@/storage/schema'

export const RECENT_PRESET_DAYS = 30

export interface FolderSyncPreset {
  id: 'exchange' | 'media' | 'recent'
  direction: FolderDirection
  rulesToChat?: FolderRules
  rulesToFolder?: FolderRules
}

/**
 * Used for both sides of the media preset, so other kinds of files are refused in either
 * direction.
 */
const PICTURES_AND_VIDEOS: FolderRules = { onlyKinds: ['image', 'video'] }

/** The starting points offered for a new link. */
export const FOLDER_SYNC_PRESETS: readonly FolderSyncPreset[] = [
  { id: 'exchange', direction: 'both' },
  {
    id: 'media',
    direction: 'both',
    rulesToChat: PICTURES_AND_VIDEOS,
    rulesToFolder: PICTURES_AND_VIDEOS,
  },
  { id: 'recent', direction: 'toChat', rulesToChat: { maxAgeDays: RECENT_PRESET_DAYS } },
]

/**
 * Accepts any string, so an unknown id throws here instead of reaching the caller as undefined.
 */
export function folderSyncPreset(id: string): FolderSyncPreset {
  const preset = FOLDER_SYNC_PRESETS.find((each) => each.id === id)
  if (!preset) throw new Error(`Нет такого пресета: ${id}`)
  return preset
}
