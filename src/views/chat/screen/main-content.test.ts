/*
 * Checks which content the main area shows for a set of facts about the screen, the identity and
 * the open chat. Each row changes a few facts of a usual state, and several rows set two that
 * compete, which fixes the order of precedence.
 */
import { expect, it } from 'vitest'
import { type MainContent, mainContent, type MainContentFacts } from './main-content'

/**
 * The id contains colons, while the parts of a playlist's name are divided by "|". The name 'x'
 * has no such parts, so the open chat shows instead.
 */
const chat = 'dev:tea:1'
const inChat: Partial<MainContentFacts> = {
  screen: { kind: 'chat', chat },
  openState: 'open',
  isChatOpen: true,
}
const search = { kind: 'search', search: { query: 'tea' }, chat } as const
const settings = { kind: 'settings', section: 'look', chat } as const
/**
 * This section opens even without an identity, whereas the 'look' section gives way to the
 * welcome.
 */
const security = { kind: 'settings', section: 'security' } as const

// Messaging that did not load outranks a chat that is opening, and an invite outranks identities
// that are still loading.
it.each<[situation: string, shown: MainContent, Partial<MainContentFacts>]>([
  ['no chat is open', 'pool', {}],
  ['the chat list is about to open', 'nothing', { isListComing: true }],
  ['a chat is open', 'chat', inChat],
  ['a chat is opening', 'opening', { ...inChat, openState: 'opening' }],
  ['a chat is opening beside another', 'chat', { ...inChat, openState: 'opening', isSplit: true }],
  ['a chat failed to open beside another', 'opening', { openState: 'failed', isSplit: true }],
  ['a page covers the chat', 'nothing', { ...inChat, screen: { kind: 'page', page: 'network' } }],
  ['the settings cover the chat', 'settings', { ...inChat, screen: settings }],
  ['the search covers the chat', 'search', { ...inChat, screen: search }],
  ['a playlist is open', 'playlist', { screen: { kind: 'playlist', playlist: `${chat}|did|mix` } }],
  ['the URL names no playlist', 'chat', { ...inChat, screen: { kind: 'playlist', playlist: 'x' } }],
  ['messaging did not load', 'missing', { isMessagingMissing: true, openState: 'opening' }],
  ['an invite is open', 'join', { isJoinCardShown: true, hasIdentity: undefined }],
  ['the identities are loading', 'nothing', { hasIdentity: undefined }],
  ['there is no identity', 'welcome', { hasIdentity: false, screen: settings }],
  ['an identity may come from a vault', 'settings', { hasIdentity: false, screen: security }],
])('when %s, shows "%s"', (_, shown, facts) => {
  // These facts alone give 'pool', as the first row shows with no changes.
  const usual: MainContentFacts = {
    screen: { kind: 'list' },
    isJoinCardShown: false,
    hasIdentity: true,
    isMessagingMissing: false,
    openState: 'none',
    isChatOpen: false,
    isSplit: false,
    isListComing: false,
  }
  // The row's facts come last and win. An explicit undefined counts too: it replaces the usual
  // hasIdentity of true and means that the identities are still loading.
  expect(mainContent({ ...usual, ...facts })).toBe(shown)
})
