import { localUser } from '@/account/current-user'
import { initialize } from '@/account/identities'
import { readLocalStorage, writeLocalStorage } from '@/platform/local-storage'
import { recordAppliedSettings } from '@/storage/settings/actions'
import { themeService } from './theme-service'

// The account's setting "themeKey" names the theme that the user has chosen. A theme is recorded
// there only once the account's other devices can get it, so until then the page's theme differs.

/** Holds the recorded key that a newer choice on this device has not replaced yet. */
const OVERRULED_KEY = 'kiv.theme.overruled'

/** Returns the theme key of the account's settings, or "" if none is recorded. */
export function recordedThemeKey(): string {
  const key = localUser()?.settings['themeKey']
  return typeof key === 'string' ? key : ''
}

/**
 * Called after the user has chosen a theme. It then holds on this device until the recorded key
 * changes, and is recorded itself as soon as the other devices can get it.
 */
export async function noteThemeChoice(): Promise<void> {
  writeLocalStorage(OVERRULED_KEY, recordedThemeKey())
  await recordThemeChoice()
}

/** Records the page's theme as the account's, if the other devices can get it. Never throws. */
export async function recordThemeChoice(): Promise<void> {
  try {
    await initialize()
    const id = themeService.currentId()
    const key = await themeService.sharedKeyOf(id)
    // After a newer choice, that one records itself.
    if (!key || id !== themeService.currentId()) return
    if (key !== recordedThemeKey()) await recordAppliedSettings({ themeKey: key })
    writeLocalStorage(OVERRULED_KEY, undefined)
  } catch (error) {
    console.warn('[theme] Выбор темы не записан в настройки:', error)
  }
}

/**
 * Shows the theme that the account's settings name. Returns false if it has to wait for the theme's
 * file.
 */
export async function applyChosenTheme(key: string): Promise<boolean> {
  if (readLocalStorage(OVERRULED_KEY) === key) return true
  writeLocalStorage(OVERRULED_KEY, undefined)
  const row = await themeService.findRecord(key)
  if ((row?.key ?? key) === themeService.currentId()) return true
  // A theme that was made on another device arrives under the key of its file, never this one.
  return (await themeService.applyById(key)) || key.startsWith('mine:')
}

/** Returns the key of the account's theme if its file has not arrived yet. */
export async function missingThemeKey(): Promise<string | undefined> {
  const key = recordedThemeKey()
  return key.startsWith('file:') && !(await themeService.findRecord(key)) ? key : undefined
}
