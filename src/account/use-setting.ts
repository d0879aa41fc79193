import { computed, type ComputedRef } from 'vue'
import { type DefaultedSettings, settingOrDefault } from '@/storage/settings/registry'
import { localUser } from './current-user'

/** Returns the live value of one of the user's settings, or its default if none is stored. */
export const useSetting = <Key extends keyof DefaultedSettings>(
  key: Key,
): ComputedRef<DefaultedSettings[Key]> =>
  computed(() => settingOrDefault(localUser()?.settings, key))
