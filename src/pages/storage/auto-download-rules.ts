/*
 * Reads and changes this device's rules for automatic media downloads, and puts a rule into words.
 * Stored rules are laid over the defaults, and a change merges its fields into that result before
 * it is saved.
 */
import { computed } from 'vue'
import { localUser } from '@/account/current-user'
import type { MediaCategory } from '@/files/space/usage'
import { translate } from '@/locales'
import { useByteFormatter } from '@/locales/byte-format'
import { isRecord } from '@/protocol/encoding'
import { DEFAULT_AUTO_DOWNLOAD } from '@/storage/settings/registry'
import { saveSettingsInTurn } from '@/views/settings-kit/save-settings'

type AutoDownloadRules = typeof DEFAULT_AUTO_DOWNLOAD
export type AutoDownloadKindRule = AutoDownloadRules[MediaCategory]

export const autoDownloadLabel = (kind: MediaCategory): string =>
  translate(kind === 'audio' ? 'storage.voice_messages' : `storage.${kind}`)

export function autoDownloadRuleSummary(rule: AutoDownloadKindRule): string {
  if (!rule.enabled) return translate('storage.rule_off')
  // A maxSize of 0 means that there is no limit.
  const limit =
    rule.maxSize > 0
      ? translate('storage.rule_up_to', { size: useByteFormatter().formatBytes(rule.maxSize) })
      : translate('storage.rule_all_sizes')
  return rule.onWifi && !rule.onCellular
    ? `${limit}, ${translate('storage.rule_wifi_only')}`
    : limit
}

/** Returns this device's rules for automatic downloads, and the functions that change them. */
export function useAutoDownloadRules() {
  const rules = computed((): AutoDownloadRules => {
    const stored = localUser()?.settings?.mediaAutoDownload
    // The merge is one level deep: a stored rule for photos replaces the whole default one. A
    // stored value that is not a record spreads as false, which adds nothing.
    return { ...DEFAULT_AUTO_DOWNLOAD, ...(isRecord(stored) && stored) }
  })

  // Takes a function, so that the current rules are read when the save builds its value, not when
  // the change is requested. The clone keeps the saved value from sharing rule objects with the
  // defaults.
  const change = (changed: () => Partial<AutoDownloadRules>) =>
    saveSettingsInTurn(() => ({
      mediaAutoDownload: structuredClone({ ...rules.value, ...changed() }),
    }))

  return {
    rules,
    setEnabled: (enabled: boolean) => change(() => ({ enabled })),
    changeRule: (kind: MediaCategory, fields: Partial<AutoDownloadKindRule>) =>
      change(() => ({ [kind]: { ...rules.value[kind], ...fields } })),
    reset: () => change(() => DEFAULT_AUTO_DOWNLOAD),
  }
}
