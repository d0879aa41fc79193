import { lazyComponent } from '@/shell/lazy-component'
import SettingsLoading from './SettingsLoading.vue'

export const loadSettings = () => import('./settings-components')

export const SettingsHeader = lazyComponent(async () => (await loadSettings()).SettingsHeader)
export const SettingsList = lazyComponent(async () => (await loadSettings()).SettingsList)
export const SettingsPane = lazyComponent(async () => (await loadSettings()).SettingsPane, {
  loadingComponent: SettingsLoading,
})
