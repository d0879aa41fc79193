import { localUser } from '@/account/current-user'
import { initialize } from '@/account/identity/identities'
import { readLocalStorage, writeLocalStorage } from '@/platform/local-storage'
import { recordAppliedSettings } from '@/storage/settings/actions'
import { readThemeSnapshot } from './applied-theme'
import { themeService } from './theme-service'

// The account's setting "themeKey" names the theme that the user has chosen. A theme is recorded
// there only once the account's other devices can get it, so until then the page's theme differs.

/**
 * Holds the last recorded key that this device has applied, written or overruled. While a new one is being
 * recorded it holds both, because the page may be left before that is done.
 */
const SETTLED_KEY = 'kiv.theme.settled'

const settle = (...keys: string[]): void => writeLocalStorage(SETTLED_KEY, keys.join('\n'))
/** A settled key was answered by the theme in the snapshot, so without one it has to be applied. */
const isSettled = (key: string): boolean =>
  Boolean(readLocalStorage(SETTLED_KEY)?.split('\n').includes(key)) &&
  readThemeSnapshot() !== undefined

/** Returns the theme key of the account's settings, or "" if none is recorded. */
export function recordedThemeKey(): string {
  const key = localUser()?.settings['themeKey']
  return typeof key === 'string' ? key : ''
}

/**
 * Called after the user has chosen a theme. It holds on this device until the recorded key changes,
 * and is recorded itself as soon as the other devices can get it.
 */
export async function noteThemeChoice(): Promise<void> {
  settle(recordedThemeKey())
  await recordThemeChoice()
}

/** Records the page's theme as the account's, if the other devices can get it. Never throws. */
export async function recordThemeChoice(): Promise<void> {
  try {
    await initialize()
    const id = themeService.currentId()
    const key = await themeService.sharedKeyOf(id)
    // After a newer choice, that one records itself.
    if (!key || id !== themeService.currentId() || key === recordedThemeKey()) return
    settle(recordedThemeKey(), key)
    await recordAppliedSettings({ themeKey: key })
    settle(key)
    // Another tab may have recorded its choice earlier, but made it later.
    if (id !== themeService.currentId()) await recordThemeChoice()
  } catch (error) {
    console.warn('[theme] Выбор темы не записан в настройки:', error)
  }
}

/**
 * Shows the theme that the account's settings name. Returns false if it has to wait for the theme's
 * file.
 */
export async function applyChosenTheme(key: string): Promise<boolean> {
  const isApplied = isSettled(key) || (await themeService.applyById(key))
  if (isApplied) settle(key)
  // A theme that was made on another device arrives under the key of its file, never this one.
  return isApplied || key.startsWith('mine:')
}

/** Returns the key of the account's theme if its file has not arrived yet. */
export async function missingThemeKey(): Promise<string | undefined> {
  const key = recordedThemeKey()
  return key.startsWith('file:') && !(await themeService.findRecord(key)) ? key : undefined
}
