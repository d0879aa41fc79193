import '@/locales/on-demand'

// Loaded together, so that the parts of the settings appear at the same time.
export { default as SettingsHeader } from './SettingsHeader.vue'
export { default as SettingsList } from './SettingsList.vue'
export { default as SettingsPane } from './SettingsPane.vue'
export { sectionLoaders } from './sections'
