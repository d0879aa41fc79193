import { translate } from '@/locales'
import type { FolderRow } from '@/storage/schema'

export const DEFAULT_FOLDER_ICON = '📁'

/** Returns the name of a user folder, or the translated name of a system folder. */
export function folderDisplayName({ name, systemType }: Pick<FolderRow, 'name' | 'systemType'>) {
  if (!systemType) return name
  const key = `folder.system.${systemType}`
  const text = translate(key)
  return text === key ? name : text
}

/** Collapses white space, and cuts the text to `max` code points including the ellipsis. */
export function shortLabel(text: string, max = 16): string {
  const points = Array.from(text.replace(/\s+/g, ' ').trim())
  if (points.length <= max) return points.join('')
  const kept = points.slice(0, Math.max(1, max - 1))
  return `${kept.join('').trimEnd()}…`
}
