/*
 * Describes the sections of the settings: icon, title key, group and the lazily imported page of
 * each. One ordered table feeds everything here, so the list, the page loaders and the steps to
 * the next and previous section share its order. Availability is applied when a list is asked for.
 * Lookup by id ignores it, which lets a hidden section still be opened and used as a starting
 * point.
 */
import {
  colorPaletteOutline,
  constructOutline,
  folderOutline,
  globeOutline,
  happyOutline,
  keyOutline,
  languageOutline,
  notificationsOutline,
  personCircleOutline,
  pieChartOutline,
  shieldCheckmarkOutline,
  volumeHighOutline,
} from 'ionicons/icons'
import type { Component } from 'vue'
import type { SettingsSection } from '@/shell/navigation/rules'
import type { NodeCapabilities } from '@/stores/node/use-node-capabilities'

export interface SectionRow {
  id: SettingsSection
  titleKey: string
  icon: string
  /** Neighbouring sections of the same group are drawn together in the list. */
  group: 'person' | 'interface' | 'data' | 'service'
  /** Without this capability the section is not listed, but its URL still opens it. */
  capability?: keyof NodeCapabilities
  load: () => Promise<{ default: Component }>
}

/**
 * The order of these rows is the order of the list and of next/previous. Rows of one group must
 * stay adjacent to be drawn together. The "account" row must exist, because `sectionOf` falls back
 * to it and would otherwise call itself without end.
 */
const ROWS: Omit<SectionRow, 'titleKey'>[] = [
  {
    id: 'account',
    icon: personCircleOutline,
    group: 'person',
    load: () => import('./account/AccountPage.vue'),
  },
  {
    id: 'privacy',
    icon: shieldCheckmarkOutline,
    group: 'person',
    load: () => import('./privacy/PrivacyPage.vue'),
  },
  {
    id: 'security',
    icon: keyOutline,
    group: 'person',
    load: () => import('./security/SecurityPage.vue'),
  },
  {
    id: 'notifications',
    icon: notificationsOutline,
    group: 'interface',
    load: () => import('./notifications/NotificationsPage.vue'),
  },
  {
    id: 'look',
    icon: colorPaletteOutline,
    group: 'interface',
    load: () => import('./look/LookPage.vue'),
  },
  {
    id: 'stickers',
    icon: happyOutline,
    group: 'interface',
    load: () => import('./stickers/StickersPage.vue'),
  },
  {
    id: 'sound',
    icon: volumeHighOutline,
    group: 'interface',
    load: () => import('./sound/SoundPage.vue'),
  },
  {
    id: 'language',
    icon: languageOutline,
    group: 'interface',
    load: () => import('./language/LanguagePage.vue'),
  },
  {
    id: 'storage',
    icon: pieChartOutline,
    group: 'data',
    load: () => import('./storage/StoragePage.vue'),
  },
  {
    id: 'folders',
    icon: folderOutline,
    group: 'data',
    capability: 'folders',
    load: () => import('./folders/FoldersPage.vue'),
  },
  {
    id: 'network',
    icon: globeOutline,
    group: 'data',
    load: () => import('./network/NetworkPage.vue'),
  },
  {
    id: 'service',
    icon: constructOutline,
    group: 'service',
    load: () => import('./service/ServicePage.vue'),
  },
]

/**
 * The title key follows from the id: "privacy" gets `settings.nav.privacy`, so a new section needs
 * a translation under that key.
 */
const SECTIONS: readonly SectionRow[] = ROWS.map((row) => ({
  ...row,
  titleKey: `settings.nav.${row.id}`,
}))

/** Loads the pages of all sections, each with its own function. */
export const sectionLoaders = ROWS.map(({ load }) => load)

/** Returns the row of a section. A section that has no page falls back to "account". */
export const sectionOf = (id: SettingsSection): SectionRow =>
  SECTIONS.find((row) => row.id === id) ?? sectionOf('account')

/** Returns the sections to list, in order. */
export const settingsSections = (availability: NodeCapabilities): SectionRow[] =>
  SECTIONS.filter(({ capability }) => !capability || availability[capability])

/**
 * Compares places in the full table, not in the filtered list, so it also works from a section
 * that is not listed. Without the `folders` capability, "folders" (place 9) still leads on to
 * "network" (10) and back to "storage" (8). After the last listed section the result is undefined.
 */
export const nextSettingsSection = (current: SettingsSection, availability: NodeCapabilities) =>
  settingsSections(availability).find((row) => placeOf(row.id) > placeOf(current))

/**
 * `findLast` takes the nearest earlier row; `find` would return the first section of the list.
 */
export const previousSettingsSection = (current: SettingsSection, availability: NodeCapabilities) =>
  settingsSections(availability).findLast((row) => placeOf(row.id) < placeOf(current))

/**
 * `indexOf` compares by reference, which works because `sectionOf` returns an element of
 * `SECTIONS` itself. An id without a row gets the place of "account", 0.
 */
const placeOf = (id: SettingsSection): number => SECTIONS.indexOf(sectionOf(id))
