/** What the main screen shows, or the page beside it. */
export type NavScreen =
  | { kind: 'list' }
  | { kind: 'chat'; chat: string; msg?: string }
  | { kind: 'settings'; section: SettingsSection; chat?: string }
  | { kind: 'page'; page: NavPage; chat?: string }
  | { kind: 'join'; chat: string; invite: Query }
  | { kind: 'search'; search: NavSearch; chat?: string }
  | { kind: 'playlist'; playlist: string; chat?: string }

export interface NavSearch {
  query: string
  scope?: string
  sort?: string
}

export type Query = Readonly<Record<string, string>>

export interface NavLocation {
  screen: NavScreen
  /** Query keys that the navigation does not own, and carries along. */
  extra: Query
  /** With its "#", or empty. */
  hash: string
}

export type NavEvent =
  | { type: 'open-chat'; chat: string; msg?: string; from: string }
  | { type: 'open-list' }
  | { type: 'open-settings'; section: SettingsSection }
  | { type: 'open-page'; page: NavPage }
  | { type: 'open-join'; chat: string; invite: Query }
  | { type: 'joined'; chat: string }
  | { type: 'open-search'; search: NavSearch }
  | { type: 'open-playlist'; playlist: string }
  | { type: 'back' }
  | { type: 'address'; located: NavLocation }

export interface NavTransition {
  located: NavLocation
  history: 'push' | 'replace' | 'back' | 'none'
  /** The chat's timeline is to be read again. */
  recheck: boolean
  openList: boolean
  exit: boolean
}

export const SETTINGS_SECTIONS = [
  'account',
  'folders',
  'language',
  'look',
  'network',
  'notifications',
  'privacy',
  'security',
  'service',
  'sound',
  'stickers',
  'storage',
] as const
export type SettingsSection = (typeof SETTINGS_SECTIONS)[number]

export const isSettingsSection = (text: unknown): text is SettingsSection =>
  SETTINGS_SECTIONS.some((section) => section === text)

export const PAGE_PATHS = {
  network: '/network',
  memory: '/memory',
  'downloads-queue': '/downloads-queue',
  background: '/background',
} as const
export type NavPage = keyof typeof PAGE_PATHS

/** Whether the main screen shows it. */
export const isShellScreen = ({ kind }: NavScreen): boolean => kind !== 'page'
