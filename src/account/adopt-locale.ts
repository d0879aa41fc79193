import { storedLocale } from '@/locales'
import type { LocalUserRow } from '@/storage/schema'
import { changeSettings } from '@/storage/settings/actions'

/** Copies the language chosen on this device to the account, unless the account already has one. */
export async function adoptDeviceLocale({ settings, settingsStamps }: LocalUserRow): Promise<void> {
  const language = storedLocale()
  if (settingsStamps?.['language'] || !language || language === settings['language']) return
  console.log(`[Настройки] Язык ${language} выбран на этом устройстве раньше, берём его в аккаунт`)
  await changeSettings({ language })
}
