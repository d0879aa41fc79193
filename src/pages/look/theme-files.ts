import { translate } from '@/locales'
import { pickFile } from '@/media/pick-file'
import { saveBlobToDevice } from '@/files/vault/save-blob'
import { useThemeStore } from '@/stores/theme'
import { THEME_FILE_EXT, THEME_FILE_MAX_BYTES, THEME_FILE_MIME } from '@/themes/theme-file'
import { saveAppliedTheme } from '@/views/messages/parts/save-applied-theme'
import { showOutcome } from '@/shell/dialogs/toast'

/** Lets the user pick a theme file, applies its theme and shares it with the account's devices. */
export async function importTheme(): Promise<void> {
  const types = [THEME_FILE_EXT, THEME_FILE_MIME, 'application/json', 'application/octet-stream']
  const file = await pickFile(types.join())
  if (!file) return
  const themes = useThemeStore()
  const isSmall = file.size <= THEME_FILE_MAX_BYTES
  const applied = isSmall && (await themes.applyFromFile(await file.text()))
  if (!applied || !applied.ok) {
    showOutcome('danger', translate('profile.appearance.theme_import_failed_plain'))
    return
  }
  const { id, name } = applied.info
  await saveAppliedTheme(name, () => themes.pinTheme(id))
}

/** Offers the theme's file as a download. */
export async function exportTheme(id: string): Promise<void> {
  const themes = useThemeStore()
  const file = await themes.themeFile(id)
  if (!file) return
  const name = id.startsWith('file:')
    ? (themes.infoOf(id)?.name ?? '').toLowerCase().replace(/[^a-z0-9]+/g, '-')
    : id
  // A name in another alphabet would leave only hyphens, and a colon is no part of a file name.
  await saveBlobToDevice(file, /^-*$|:/.test(name) ? file.name : name + THEME_FILE_EXT)
}
