/** What is on screen: a state of the main screen, or a standalone page. */
export type NavScreen =
  | { kind: 'list' }
  | { kind: 'chat'; chat: string; msg?: string }
  | { kind: 'settings'; section: SettingsSection; chat?: string }
  | { kind: 'page'; page: NavPage; chat?: string }
  | { kind: 'join'; chat: string; invite: UrlQuery }
  | { kind: 'search'; search: NavSearch; chat?: string }
  | { kind: 'playlist'; playlist: string; chat?: string }

export interface NavSearch {
  query: string
  scope?: string
  sort?: string
}

export type UrlQuery = Readonly<Record<string, string>>

export interface NavLocation {
  screen: NavScreen
  /** Query keys that navigation does not interpret but preserves. */
  extra: UrlQuery
  /** The URL fragment including its "#", or an empty string. */
  hash: string
}

export type NavEvent =
  | { type: 'open-chat'; chat: string; msg?: string; from: string }
  | { type: 'open-list' }
  | { type: 'account-imported' }
  | { type: 'open-settings'; section: SettingsSection }
  | { type: 'close-settings' }
  | { type: 'open-page'; page: NavPage }
  | { type: 'open-join'; chat: string; invite: UrlQuery }
  | { type: 'joined'; chat: string }
  | { type: 'open-search'; search: NavSearch }
  | { type: 'close-search' }
  | { type: 'open-playlist'; playlist: string }
  | { type: 'back' }
  | { type: 'address'; located: NavLocation }

export interface NavTransition {
  located: NavLocation
  /** "return" goes back if the previous history entry is the target, and replaces otherwise. */
  history: 'push' | 'replace' | 'back' | 'return' | 'none'
  /** Whether the chat's timeline should be reloaded. */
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

/** Returns the section that a URL names, or "account" if it names none. */
export const settingsSectionOf = (text: unknown): SettingsSection =>
  isSettingsSection(text) ? text : 'account'

export const PAGE_PATHS = {
  network: '/network',
  memory: '/memory',
  'downloads-queue': '/downloads-queue',
  background: '/background',
} as const
export type NavPage = keyof typeof PAGE_PATHS

/** Whether this is a state of the main screen rather than a standalone page. */
export const isShellScreen = ({ kind }: NavScreen): boolean => kind !== 'page'

// ── Converting between locations and URLs ──

/** A URL as provided by the router: the path is still encoded, everything else is decoded. */
export interface RouterAddress {
  path: string
  query: Readonly<Record<string, string | null | readonly (string | null)[] | undefined>>
  hash: string
}

const OWN_KEYS = ['chatId', 'msg', 'settings', 'search', 'scope', 'sort', 'playlist']

export function readLocation({ path, query, hash }: RouterAddress): NavLocation {
  const texts = flattenQuery(query)
  const extra = Object.fromEntries(Object.entries(texts).filter(([key]) => !OWN_KEYS.includes(key)))
  const bare = path.replace(/\/+$/, '')
  if (!bare) return { screen: mainScreenOf(texts), extra, hash }

  const page = (Object.keys(PAGE_PATHS) as NavPage[]).find((name) => PAGE_PATHS[name] === bare)
  if (page) return { screen: { kind: 'page', page, ...filled('chat', texts.chatId) }, extra, hash }
  const [, prefix, rest] = /^\/(join|chat|profile)(?:\/(.+))?$/s.exec(bare) ?? []
  if (prefix === 'profile') return { screen: settingsAt(rest), extra, hash }
  if (!rest) return { screen: { kind: 'list' }, extra: {}, hash: '' }
  const chat = decoded(rest)
  return prefix === 'join'
    ? { screen: { kind: 'join', chat, invite: texts }, extra: {}, hash }
    : { screen: mainScreenOf({ ...texts, chatId: chat }), extra, hash }
}

function mainScreenOf(query: UrlQuery): NavScreen {
  const { settings, search, playlist, msg } = query
  const chat = filled('chat', query.chatId)
  if (settings !== undefined) return { ...settingsAt(settings), ...chat }
  if (search !== undefined) {
    const options = { ...filled('scope', query.scope), ...filled('sort', query.sort) }
    return { kind: 'search', search: { query: search, ...options }, ...chat }
  }
  if (playlist) return { kind: 'playlist', playlist, ...chat }
  return chat.chat ? { kind: 'chat', chat: chat.chat, ...filled('msg', msg) } : { kind: 'list' }
}

const settingsAt = (section: string | undefined) =>
  ({ kind: 'settings', section: settingsSectionOf(section) }) as const

/**
 * Flattens a router query: a key without a value becomes "", and a repeated key keeps its first
 * value.
 */
const flattenQuery = (query: RouterAddress['query']): UrlQuery =>
  Object.fromEntries(
    Object.entries(query).map(([key, value]) => [
      key,
      (Array.isArray(value) ? value[0] : value) ?? '',
    ]),
  )

const filled = <Key extends string>(key: Key, text: string | undefined) =>
  (text ? { [key]: text } : {}) as { [Each in Key]?: string } // TypeScript widens a computed key

function decoded(text: string): string {
  try {
    return decodeURIComponent(text)
  } catch {
    return text
  }
}

/** Converts a location to a route. The inverse of `readLocation`. */
export function routeOf({ screen, extra, hash }: NavLocation): {
  path: string
  query: UrlQuery
  hash: string
} {
  const { path, query } = addressOf(screen)
  return { path, query: screen.kind === 'join' ? query : { ...extra, ...query }, hash }
}

function addressOf(screen: NavScreen): { path: string; query: UrlQuery } {
  if (screen.kind === 'list') return { path: '/', query: {} }
  if (screen.kind === 'join')
    return { path: `/join/${encodeURIComponent(screen.chat)}`, query: screen.invite }
  const chat = filled('chatId', screen.chat)
  switch (screen.kind) {
    case 'chat':
      return { path: '/', query: { ...chat, ...filled('msg', screen.msg) } }
    case 'settings':
      return { path: '/', query: { settings: screen.section, ...chat } }
    case 'page':
      return { path: PAGE_PATHS[screen.page], query: chat }
    case 'search': {
      const { query: search, ...options } = screen.search
      return { path: '/', query: { search, ...options, ...chat } }
    }
    case 'playlist':
      return { path: '/', query: { playlist: screen.playlist, ...chat } }
  }
}

// ── Transitions ──

const RECHECKED_SOURCES = ['notification', 'share', 'link', 'call']

/** Computes the location an event leads to, and its effect on the browser history. */
export function transition(from: NavLocation, event: NavEvent): NavTransition {
  const { screen } = from
  const chat = 'chat' in screen ? filled('chat', screen.chat) : {}
  const chatOrList: NavScreen = chat.chat ? { kind: 'chat', chat: chat.chat } : { kind: 'list' }
  switch (event.type) {
    case 'open-chat': {
      const next = { kind: 'chat', chat: event.chat, ...filled('msg', event.msg) } as const
      return to(next, 'push', { recheck: RECHECKED_SOURCES.includes(event.from) })
    }
    case 'open-list':
      return to({ kind: 'list' }, 'push', { openList: true })
    case 'account-imported':
      // The previous screen belonged to a page without an account, so Back must not return there.
      return to({ kind: 'list' }, 'replace', { openList: true })
    case 'open-settings': {
      // The settings take one history entry, so that Back from any section ends in the same chat.
      const next = { kind: 'settings', section: event.section, ...chat } as const
      if (screen.kind !== 'settings') return to(next, 'push')
      return carrying(to(next, 'replace'), { extra: from.extra })
    }
    case 'close-settings':
      return to(chatOrList, 'return')
    case 'open-page':
      return to({ kind: 'page', page: event.page, ...chat }, 'push')
    case 'open-join': {
      const next = to({ kind: 'join', chat: event.chat, invite: event.invite }, 'push')
      return screen.kind === 'join' ? carrying(next, { hash: from.hash }) : next
    }
    case 'joined':
      return to({ kind: 'chat', chat: event.chat }, 'replace')
    case 'open-search': {
      // One history entry for all changes of the search. On a phone, Back must not leave the app instead.
      const next = { kind: 'search', search: event.search, ...chat } as const
      return to(next, screen.kind === 'search' ? 'replace' : 'push')
    }
    case 'close-search':
      return to(chatOrList, 'return')
    case 'open-playlist':
      return to({ kind: 'playlist', playlist: event.playlist, ...chat }, 'push')
    case 'back': {
      const target = backTarget(screen)
      if (!target) return { ...unmoved, located: from, exit: true }
      return to(target.screen, 'back', { openList: target.openList })
    }
    case 'address':
      return { ...unmoved, located: event.located }
  }
}

const unmoved = { history: 'none', recheck: false, openList: false, exit: false } as const

const to = (
  screen: NavScreen,
  history: NavTransition['history'],
  effects: Partial<NavTransition> = {},
): NavTransition => ({ ...unmoved, located: { screen, extra: {}, hash: '' }, history, ...effects })

const carrying = (next: NavTransition, kept: Partial<NavLocation>): NavTransition => ({
  ...next,
  located: { ...next.located, ...kept },
})

/** The settings section that "back" returns to from each page. */
const SETTINGS_OF_PAGES: Partial<Record<NavPage, SettingsSection>> = {
  network: 'network',
  memory: 'network',
  'downloads-queue': 'service',
}

/** Returns where "back" leads, or undefined if it exits the app. */
export function backTarget(
  screen: NavScreen,
): { screen: NavScreen; openList: boolean } | undefined {
  if (screen.kind === 'list') return undefined
  const list = { screen: { kind: 'list' }, openList: true } as const
  if (screen.kind === 'chat' || screen.kind === 'join') return list
  const { chat } = screen
  const section = screen.kind === 'page' && SETTINGS_OF_PAGES[screen.page]
  if (section)
    return { screen: { kind: 'settings', section, ...filled('chat', chat) }, openList: false }
  if (!chat) return list
  return { screen: { kind: 'chat', chat }, openList: screen.kind === 'settings' }
}

// ── Logging ──

/** Describes a screen for the log. Never includes invite parameters, which contain chat keys. */
export function describeScreen(screen: NavScreen): string {
  switch (screen.kind) {
    case 'list':
      return 'список'
    case 'chat':
      return `разговор ${screen.chat}${screen.msg ? ` к ${screen.msg}` : ''}`
    case 'settings':
      return `настройки/${screen.section}`
    case 'page':
      return `страница ${screen.page}`
    case 'join':
      return `вступление ${screen.chat}`
    case 'search':
      return 'поиск'
    case 'playlist':
      return `плейлист ${screen.playlist}`
  }
}
