import type { PoolEntry } from '@/client/contract/types'
import { translate } from '@/locales'
import type { FolderRow } from '@/storage/schema'
import { initialOf } from '@/text/initial-of'

export const DEFAULT_FOLDER_ICON = '📁'

/** Returns the name of a user folder, or the translated name of a system folder. */
export function folderDisplayName({ name, systemType }: Pick<FolderRow, 'name' | 'systemType'>) {
  if (!systemType) return name
  const key = `folder.system.${systemType}`
  const text = translate(key)
  return text === key ? name : text
}

/**
 * Returns a pool's emoji, if it has one. An invite can also give the address of a picture, which is
 * not loaded: its server would learn who has joined.
 */
export const poolEmoji = ({ icon = '' }: Pick<PoolEntry, 'icon'>): string =>
  /^https:/i.test(icon) ? '' : icon

/** Returns a pool's emoji, or the first letter of its name. */
export const poolIconOrInitial = (pool: Pick<PoolEntry, 'icon' | 'name'>): string =>
  poolEmoji(pool) || initialOf(pool.name)
