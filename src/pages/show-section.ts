import { closeOpenMenus } from '@/shell/menus'
import { navigate } from '@/shell/navigation'
import type { SettingsSection } from '@/shell/navigation/rules'

export const SETTINGS_PANE_ID = 'settings-pane'

/** Opens a settings section, closes the list if it covers the page, and focuses the section. */
export async function showSection(section: SettingsSection): Promise<void> {
  await navigate({ type: 'open-settings', section })
  await closeOpenMenus()
  document.getElementById(SETTINGS_PANE_ID)?.focus()
}
