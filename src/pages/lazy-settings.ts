/*
 * Defines three settings components over one dynamic import, so the first to load brings the
 * module for the others; the list and the pane have a loading placeholder.
 */
import { lazyComponent } from '@/shell/lazy-component'
import PartLoading from '@/shell/PartLoading.vue'

export const loadSettings = () => import('./settings-components')

export const SettingsHeader = lazyComponent(async () => (await loadSettings()).SettingsHeader)
export const SettingsList = lazyComponent(async () => (await loadSettings()).SettingsList, {
  loadingComponent: PartLoading,
})
export const SettingsPane = lazyComponent(async () => (await loadSettings()).SettingsPane, {
  loadingComponent: PartLoading,
})
