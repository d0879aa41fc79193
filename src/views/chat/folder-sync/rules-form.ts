import type { FolderLink, FolderSide } from '@/folder-sync/links/folder-link'
import { normalizeExtensions } from '@/folder-sync/links/rules'
import type { FolderRules } from '@/storage/schema'

export const FILE_KINDS = ['image', 'video', 'audio', 'document', 'other'] as const

/** The rules as the editor shows them. They apply to both directions. */
export interface RulesForm {
  kinds: readonly string[]
  /** What the number field holds: a number, or an empty string. */
  maxAgeDays: number | string
  onlyExtensions: string
}

export const writesToFolder = ({ direction }: Pick<FolderLink, 'direction'>): boolean =>
  direction !== 'toChat'

export const sendsToChat = ({ direction }: Pick<FolderLink, 'direction'>): boolean =>
  direction !== 'toFolder'

export function rulesFormOf({ rulesToChat, rulesToFolder }: FolderLink): RulesForm {
  const read = <Name extends keyof FolderRules>(name: Name) =>
    rulesToChat?.[name] ?? rulesToFolder?.[name]
  return {
    kinds: read('onlyKinds') ?? [],
    maxAgeDays: read('maxAgeDays') ?? '',
    onlyExtensions: (read('onlyExtensions') ?? []).join(', '),
  }
}

/** Returns the rules of one direction as changed in the editor. Rules that it does not show stay. */
export function changedRules(
  link: FolderLink,
  side: FolderSide,
  { kinds, maxAgeDays, onlyExtensions }: RulesForm,
): FolderRules {
  const isToChat = side === 'toChat'
  const rules: FolderRules = { ...(isToChat ? link.rulesToChat : link.rulesToFolder) }
  delete rules.onlyKinds
  delete rules.maxAgeDays
  delete rules.onlyExtensions
  if (isToChat) delete rules.blockExecutables
  const extensions = normalizeExtensions(onlyExtensions.split(/[\s,]+/)).filter(Boolean)
  return {
    ...rules,
    ...(kinds.length > 0 && kinds.length < FILE_KINDS.length && { onlyKinds: kinds }),
    ...(Number(maxAgeDays) > 0 && { maxAgeDays: Number(maxAgeDays) }),
    ...(extensions.length > 0 && { onlyExtensions: extensions }),
  }
}
