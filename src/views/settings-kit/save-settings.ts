import { computed, type WritableComputedRef } from 'vue'
import { useSetting } from '@/account/use-setting'
import { KeyedQueue } from '@/base/keyed-queue'
import { translate } from '@/locales'
import { caughtWords } from '@/locales/refusal-words'
import { changeSettings } from '@/storage/settings/actions'
import type { DefaultedSettings, SettingKey } from '@/storage/settings/registry'
import { showOutcome } from '@/shell/dialogs/toast'

type SettingsPatch = Partial<Record<SettingKey, unknown>>

/** Stores settings and returns whether that succeeded. A failure is shown in a toast. */
export async function saveSettings(patch: SettingsPatch): Promise<boolean> {
  try {
    await changeSettings(patch)
    return true
  } catch (error) {
    showOutcome('danger', caughtWords(error, translate, 'settings.save_failed'))
    return false
  }
}

const changes = new KeyedQueue()

/**
 * Like `saveSettings`, for a setting with several fields. `change` is called once the previous change
 * has been stored, so that quick changes of different fields don't undo each other.
 */
export const saveSettingsInTurn = (change: () => SettingsPatch): Promise<boolean> =>
  changes.run('settings', async () => saveSettings(change()))

/** Returns a setting for `v-model`. Its value changes only once the new one has been stored. */
export function useSettingModel<Key extends keyof DefaultedSettings>(
  key: Key,
): WritableComputedRef<DefaultedSettings[Key]> {
  const stored = useSetting(key)
  return computed({ get: () => stored.value, set: (value) => void saveSettings({ [key]: value }) })
}
