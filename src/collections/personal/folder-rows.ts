import { isNonEmptyString, omitNullish } from '@/base/values'
import type { FolderRecord } from './shared-folders'
import { isRecord } from '@/protocol/encoding'
import type { FolderCondition, FolderRow } from '@/storage/schema'

/** Returns a folder as the account's other devices receive it. */
export function folderRecordOf(row: FolderRow): FolderRecord {
  const { id, name, icon, order, stamp } = row
  const { conditions = [], includedChatIds = [], excludedChatIds = [] } = row
  const optional = omitNullish({ icon: icon || undefined, stamp })
  return { id, name, order, conditions, includedChatIds, excludedChatIds, ...optional }
}

/** Returns the row of a folder that came from another of the account's devices. */
export function folderRowOf(record: FolderRecord): FolderRow {
  const { conditions, includedChatIds = [], excludedChatIds = [] } = record
  return {
    ...record,
    conditions: conditions.map(readCondition),
    includedChatIds: [...includedChatIds],
    excludedChatIds: [...excludedChatIds],
  }
}

/** An unreadable condition stays, as one that never holds: dropping it would widen the folder. */
function readCondition(value: unknown): FolderCondition {
  const { type, poolSlugs } = isRecord(value) ? value : {}
  return {
    type: typeof type === 'string' ? type : '',
    ...(Array.isArray(poolSlugs) && { poolSlugs: poolSlugs.filter(isNonEmptyString) }),
  }
}
