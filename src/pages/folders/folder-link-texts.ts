// The texts that describe the local node's folder links.

import { isNonEmptyString } from '@/base/values'
import type { NodeFolderLink } from '@/client/contract/types'
import { hasTranslation, translate as t } from '@/locales'
import type { FolderRules } from '@/storage/schema'

/**
 * The order of the checks matters: lost access is reported even for a paused link, and a pause
 * even if the state is "running". Other states read as idle.
 */
export function folderStateKey({ state, enabled }: NodeFolderLink): string {
  if (state === 'no_access') return 'folderSync.access_lost'
  if (!enabled) return 'folders.paused'
  return `folders.state_${state === 'running' ? 'running' : 'idle'}`
}

/** Describes the rules in short phrases. Rules that limit nothing give none. */
export function folderRuleParts(
  rules: FolderRules | undefined,
  formatBytes: (bytes: number) => string,
): string[] {
  // Gives undefined for a missing list and for one with only empty entries, such as [''], so
  // neither is described as a limit.
  const list = (
    key: string,
    entries: readonly string[] = [],
    nameOf = (entry: string) => entry,
  ) => {
    const names = entries.filter(isNonEmptyString).map(nameOf)
    return names.length ? t(`folders.${key}`, { list: names.join(', ') }) : undefined
  }
  // Zero means "no limit", the same as a missing value.
  const { maxAgeDays = 0, maxSizeBytes = 0, blockExecutables } = rules ?? {}
  // Rules without effect leave false or undefined here, which the filter at the end drops.
  return [
    list('rule_kinds', rules?.onlyKinds, kindName),
    list('rule_only_ext', rules?.onlyExtensions),
    list('rule_except_ext', rules?.exceptExtensions),
    maxAgeDays > 0 && t('folders.rule_max_age', { days: maxAgeDays }),
    maxSizeBytes > 0 && t('folders.rule_max_size', { size: formatBytes(maxSizeBytes) }),
    blockExecutables === true && t('folders.rule_no_exec'),
  ].filter(isNonEmptyString)
}

function kindName(kind: string): string {
  const key = `folderSync.kind_${kind}`
  return hasTranslation(key) ? t(key) : kind
}

/**
 * Each name is both a field of the totals and the end of a translation key, so a new one needs
 * both. Counts of zero give no phrase.
 */
const COUNTS = ['uploaded', 'downloaded', 'skipped', 'failed', 'blocked'] as const

export const folderTotalsParts = (totals: NodeFolderLink['totals']): string[] =>
  COUNTS.flatMap((name) =>
    totals[name] > 0 ? [t(`folders.totals_${name}`, { count: totals[name] })] : [],
  )
