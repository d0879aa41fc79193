/*
 * Checks the navigation rules in both directions between URLs and locations, and then the
 * transitions between screens. Most URLs go through the app's router first, so its redirects and
 * decoding take part in the result; a smaller table hands `readLocation` a bare address instead.
 * The round trip joins `routeOf` and `readLocation`, and must lose nothing on the way. Transitions
 * are computed from plain values, without a router or history, so their tables compare the
 * returned effects and not what these do.
 */
import { createMemoryHistory } from 'vue-router'
import { describe, expect, it } from 'vitest'
import { createAppRouter } from '@/app/router'
import {
  type NavEvent,
  type NavLocation,
  type NavScreen,
  type NavTransition,
  readLocation,
  routeOf,
  transition,
} from './rules'

/** Returns the route that the router resolves a URL to. */
async function opened(address: string) {
  const router = createAppRouter(createMemoryHistory())
  // The current route changes only when the navigation has finished, including a redirect, so
  // reading it without waiting would give the router's start route.
  await router.push(address)
  return router.currentRoute.value
}

/**
 * Fills in an empty `extra` and `hash`, so a table row names them only if it expects some. The
 * comparison covers the whole location, so a leftover query key fails the row.
 */
const at = (screen: NavScreen, rest: Partial<NavLocation> = {}): NavLocation => ({
  screen,
  extra: {},
  hash: '',
  ...rest,
})

describe('reading a location from a URL', () => {
  // Some rows differ only in how they treat an empty value. `settings=` still opens the settings,
  // at "account", and a bare `search` is an empty search, but `playlist=` counts as absent and
  // gives the list, and an empty `sort` is dropped. The settings and the search win over `chatId`,
  // which stays as the chat beside them. An invite claims the whole query, even `chatId`. In
  // `/join/50%25` the chat is decoded once, to "50%".
  it.each<[string, NavLocation]>([
    ['/', at({ kind: 'list' })],
    [
      '/?chatId=c1&msg=m5&foo=1#f',
      at({ kind: 'chat', chat: 'c1', msg: 'm5' }, { extra: { foo: '1' }, hash: '#f' }),
    ],
    ['/?settings=&chatId=c1', at({ kind: 'settings', section: 'account', chat: 'c1' })],
    ['/?settings=sound', at({ kind: 'settings', section: 'sound' })],
    ['/?search', at({ kind: 'search', search: { query: '' } })],
    [
      '/?search=a+b&scope=chat&sort=&chatId=c1',
      at({ kind: 'search', search: { query: 'a b', scope: 'chat' }, chat: 'c1' }),
    ],
    ['/?playlist=', at({ kind: 'list' })],
    ['/?playlist=p1&chatId=c1', at({ kind: 'playlist', playlist: 'p1', chat: 'c1' })],
    [
      '/join/a%3Ab?k=v&chatId=1',
      at({ kind: 'join', chat: 'a:b', invite: { k: 'v', chatId: '1' } }),
    ],
    ['/join/50%25?k=50%25', at({ kind: 'join', chat: '50%', invite: { k: '50%' } })],
    ['/join/a/b?p=1', at({ kind: 'join', chat: 'a/b', invite: { p: '1' } })],
    // The landing page, which is not part of the main screen
    ['/invite/a%3Ab?p=1', at({ kind: 'list' })],
    // Legacy URL forms
    [
      '/chat/dev%3Aa%3A1?x=1#f',
      at({ kind: 'chat', chat: 'dev:a:1' }, { extra: { x: '1' }, hash: '#f' }),
    ],
    ['/chat/a/b', at({ kind: 'chat', chat: 'a/b' })],
    ['/chat?x=1', at({ kind: 'list' }, { extra: { x: '1' } })],
    ['/index.html?chatId=abc', at({ kind: 'chat', chat: 'abc' })],
    ['/nowhere?x=1#f', at({ kind: 'list' })],
  ])('parses %s', async (address, located) =>
    expect(readLocation(await opened(address))).toEqual(located),
  )

  // These addresses skip the router, so `readLocation` alone must strip the trailing slash and
  // find the section in the path. A page keeps the chat from the query, but a profile path ignores
  // it. The malformed `%E0%A4%A` cannot be decoded and is kept as it stands instead of throwing.
  it.each<[string, NavLocation]>([
    ['/network/', at({ kind: 'page', page: 'network', chat: 'c1' })],
    ['/profile/sound', at({ kind: 'settings', section: 'sound' })],
    ['/profile/nowhere', at({ kind: 'settings', section: 'account' })],
    ['/join/%E0%A4%A', at({ kind: 'join', chat: '%E0%A4%A', invite: { chatId: 'c1' } })],
  ])('parses %s with a chatId in the query', (path, located) =>
    expect(readLocation({ path, query: { chatId: 'c1' }, hash: '' })).toEqual(located),
  )
})

// The values are full of characters that have a meaning in URLs, such as %, &, #, /, + and =, as
// well as Cyrillic ones. A missing or doubled encoding step would split or change them.
it.each<NavScreen>([
  { kind: 'list' },
  { kind: 'chat', chat: 'dev:50% off & more:1', msg: 'm/1#2' },
  { kind: 'settings', section: 'look', chat: 'c1' },
  { kind: 'search', search: { query: 'a=b&c+d', scope: 'all', sort: 'new' }, chat: 'c1' },
  { kind: 'playlist', playlist: 'Ключ?' },
  { kind: 'join', chat: 'dev:чат/1:2', invite: { key: 'a+b/c==', name: '50% & "Привет"' } },
])('round-trips a $kind location through its URL', async (screen) => {
  // An invite owns its whole query: `routeOf` leaves out `extra` for it, and `readLocation` puts
  // every key into `invite`. An extra key could therefore not come back as one.
  const extra = screen.kind === 'join' ? {} : { debug: '1 2' }
  const located = at(screen, { extra, hash: '#a b' })
  const router = createAppRouter(createMemoryHistory())
  await router.push(routeOf(located))
  expect(readLocation(router.currentRoute.value)).toEqual(located)
  // It also round-trips when the URL is opened from the address bar.
  expect(readLocation(await opened(router.currentRoute.value.fullPath))).toEqual(located)
})

describe('navigation transitions', () => {
  const chat: NavScreen = { kind: 'chat', chat: 'c1' }
  // Has no chat beside it. Rows that need one spread this screen and add c1.
  const settings: NavScreen = { kind: 'settings', section: 'network' }

  // Each row holds a name, the screen before, the event, the screen after and the effects that
  // differ from `still`. Back opens the list when it ends there or leaves the settings for a chat,
  // but not when it leaves a search for one. A page goes back to its settings section if it has
  // one: "memory" leads to "network", while "background" has none and leads to the list.
  it.each<[string, NavScreen, NavEvent, NavScreen, Partial<NavTransition>]>([
    [
      'a link',
      chat,
      { type: 'open-chat', chat: 'c1', from: 'link' },
      chat,
      { history: 'push', recheck: true },
    ],
    ['a tap', settings, { type: 'open-chat', chat: 'c1', from: 'list' }, chat, { history: 'push' }],
    [
      'settings beside a chat',
      chat,
      { type: 'open-settings', section: 'network' },
      { ...settings, chat: 'c1' },
      { history: 'push' },
    ],
    [
      'another settings section',
      { kind: 'settings', section: 'account' },
      { type: 'open-settings', section: 'network' },
      settings,
      { history: 'replace' },
    ],
    [
      'joined',
      { kind: 'join', chat: 'c1', invite: {} },
      { type: 'joined', chat: 'c1' },
      chat,
      { history: 'replace' },
    ],
    [
      'back from a chat',
      chat,
      { type: 'back' },
      { kind: 'list' },
      { history: 'back', openList: true },
    ],
    [
      'back from settings',
      { ...settings, chat: 'c1' },
      { type: 'back' },
      chat,
      { history: 'back', openList: true },
    ],
    [
      'a search beside a chat',
      chat,
      { type: 'open-search', search: { query: 'tea' } },
      { kind: 'search', search: { query: 'tea' }, chat: 'c1' },
      { history: 'push' },
    ],
    [
      'a change of the search',
      { kind: 'search', search: { query: 'te' } },
      { type: 'open-search', search: { query: 'tea' } },
      { kind: 'search', search: { query: 'tea' } },
      { history: 'replace' },
    ],
    [
      'back from a search',
      { kind: 'search', search: { query: '' }, chat: 'c1' },
      { type: 'back' },
      chat,
      { history: 'back' },
    ],
    [
      'back from a page of the settings',
      { kind: 'page', page: 'memory', chat: 'c1' },
      { type: 'back' },
      { ...settings, chat: 'c1' },
      { history: 'back' },
    ],
    [
      'back from another page',
      { kind: 'page', page: 'background' },
      { type: 'back' },
      { kind: 'list' },
      { history: 'back', openList: true },
    ],
    ['back from the list', { kind: 'list' }, { type: 'back' }, { kind: 'list' }, { exit: true }],
  ])('computes the next screen and its effects for: %s', (_, from, event, next, effects) => {
    const still = { history: 'none', recheck: false, openList: false, exit: false }
    // The row's effects come last and override the defaults, so an effect that a row does not name
    // must be off.
    expect(transition(at(from), event)).toEqual({ located: at(next), ...still, ...effects })
  })

  it('keeps extra query keys and the hash only when staying on the same kind of screen', () => {
    const carried = { extra: { debug: '1' }, hash: '#f' }
    const moved = (screen: NavScreen, event: NavEvent) =>
      transition(at(screen, carried), event).located
    // Without `as const`, the type would widen to a plain string and no longer fit `NavEvent`.
    const section = { type: 'open-settings', section: 'look' } as const
    // Changing the section carries over the extra keys but not the hash. Entering the settings
    // from a chat, as in the next check, drops both.
    expect(moved(settings, section)).toMatchObject({ extra: carried.extra, hash: '' })
    expect(moved(chat, section)).toMatchObject({ extra: {}, hash: '' })
    const join = { type: 'open-join', chat: 'c2', invite: {} } as const
    // From one invite to another, the hash stays. The query needs no such care, as it belongs to
    // each invite.
    expect(moved({ kind: 'join', chat: 'c1', invite: {} }, join).hash).toBe('#f')
    // Back on the list leaves the app, so the transition returns the location it was given, with
    // nothing removed.
    expect(moved({ kind: 'list' }, { type: 'back' })).toEqual(at({ kind: 'list' }, carried))
  })
})
