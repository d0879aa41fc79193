/*
 * Runs the main screen with its real router at phone and desktop widths over a fake contract, and
 * checks what it shows as addresses and data change. `open` sets the size, goes to the address and
 * mounts the app; the tests then push views such as `chats`, `route` or `connection`, and the
 * screen follows. What the first picture depends on is pushed before `open`. Stores, router and
 * app are new for each test, but the identity, the contacts and the membership cache outlive it,
 * so tests clean up what they add there. Tests about waiting times fake the timers they need.
 */
import '@ionic/vue/css/core.css'
import '@/styles/colours.css'
import '@/styles/base.css'
import '../support/key-ports'
import { IonApp, IonicVue } from '@ionic/vue'
import { type App, createApp, effectScope, type EffectScope, h } from 'vue'
import { createMemoryHistory, type Router } from 'vue-router'
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { createAvatar } from '@/account/identity/create-avatar'
import { initialize } from '@/account/identity/identities'
import {
  currentIdentity,
  localUser,
  setCurrentIdentity,
  setLocalUser,
} from '@/account/current-user'
import { sleep } from '@/base/sleep'
import { chatState } from '@/chat/chat-state'
import type { ChatRow } from '@/client/contract/types'
import { hasOtherDevices } from '@/collections/personal/other-devices'
import { getContactsService } from '@/contacts/contacts-service'
import { setKeySharingPolicy } from '@/keys/epochs/key-sharing'
import { i18n } from '@/locales'
import { setSearchFacade } from '@/search/contract'
import { searchIndexBuilding, searchIndexFailed } from '@/search/start'
import { closeOpenMenus, isSideMenuOpen, openSideMenu } from '@/shell/menus'
import { followRouter } from '@/shell/navigation'
import NavHost from '@/app/NavHost.vue'
import { openChatsFromUrl } from '@/shell/opening/open-chats-from-url'
import { createAppRouter } from '@/app/router'
import { useChatStore } from '@/stores/chat'
import { visibleChats } from '@/stores/panes'
import { playlistAddress } from '@/views/chat/screen/playlist-address'
import { answerRequest } from '@/views/knocks/answer-request'
import { fakeStores } from '../support/fakes/stores'

/**
 * `fields` is spread last, so a test can override any default, such as the type. The cast covers
 * the fields of a real row that are not set here.
 */
const row = (id: string, title: string, fields: Partial<ChatRow> = {}) =>
  ({ id, chatId: id, title, name: title, type: 'group', unreadCount: 0, ...fields }) as ChatRow
const TEA = 'dev:tea:7W1tdVYjrHZc'
const PLAYLIST = { chat: TEA, owner: 'did:kiv:anna', name: 'songs' }
const chats = [row(TEA, 'Tea'), row('dev:work:7W1tdVYjrHZc', 'Work')]

let app: App
let router: Router
let scope: EffectScope
let stores: ReturnType<typeof fakeStores>

async function open(address: string, width: number): Promise<void> {
  await page.viewport(width, 800)
  // The history lives in memory, so the address of the test page itself stays as it is. The route
  // is in place before the app is mounted, and the first picture already belongs to it.
  router = createAppRouter(createMemoryHistory())
  await router.push(address)
  followRouter(router)
  app = createApp(() => h(IonApp, () => h(NavHost)))
  app.use(stores.pinia).use(IonicVue, { mode: 'ios' }).use(router).use(i18n)
  app.mount(document.body.appendChild(document.createElement('main')))
  // `openChatsFromUrl` runs outside any component. The scope collects its watchers, so that they
  // can be stopped after the test and do not react to the next router.
  scope = effectScope()
  scope.run(openChatsFromUrl)
}

beforeEach(async () => {
  await initialize()
  // An identity left by an earlier test is used again, so the DID has to be read from
  // `currentIdentity` and not assumed.
  if (!currentIdentity()) await createAvatar('Anna')
  stores = fakeStores()
  // Every test starts connected and with two chats, unless it pushes something else or makes new
  // stores.
  stores.contract.push('connection', { online: true, relays: [] })
  stores.contract.push('chats', chats)
})

afterEach(() => {
  scope.stop()
  app.unmount()
  document.body.replaceChildren()
  localStorage.clear()
  // Restored here for the whole file, so a test that fakes timers needs no cleanup of its own,
  // even when it fails.
  vi.useRealTimers()
  vi.restoreAllMocks()
})

const seen = (testId: string) => page.getByTestId(testId)
const title = seen('chat-title')
const chatRow = (id: string) => seen(`chat-row-${id}`)

it('says that a chat failed to open, and reopens it on retry', async () => {
  const close = vi.spyOn(stores.engine, 'close')
  // Just the first attempt is rejected; the retry reaches the engine's own `open`.
  vi.spyOn(stores.engine, 'open').mockRejectedValueOnce(new Error('The disk is broken'))
  await open(`/?chatId=${TEA}`, 1280)
  await expect.element(seen('chat-open-failed-reason')).toHaveTextContent('try again')
  // A chat that failed to open does not count as visible, although the address names it.
  expect(visibleChats.list).toEqual([])
  await seen('chat-open-retry').click()
  await expect.element(seen('chat-open-failed')).not.toBeInTheDocument()
  // The retry closes the chat before it opens it anew, so nothing of the failed attempt is carried
  // over.
  expect(close).toHaveBeenCalledWith(TEA)
  expect(visibleChats.list).toEqual([TEA])
})

it('shows an error for an unknown chat, and still opens other chats', async () => {
  await open('/?chatId=dev:nothing:7W1tdVYjrHZc', 1280)
  await expect.element(seen('chat-open-failed-reason')).toHaveTextContent('Chat unavailable')
  await chatRow(TEA).click()
  await expect.element(title).toHaveTextContent('Tea')
  await expect.element(seen('chat-open-failed')).not.toBeInTheDocument()
})

it('goes on from an unused duplicate of a chat with what was typed, and leaves a page above it open', async () => {
  const [, work] = chats
  await open(`/?chatId=${work!.id}`, 1280)
  await seen('message-input').fill('Typed')
  await router.push(`/downloads-queue?chatId=${work!.id}`)
  // 'Work' turns out to be a duplicate of 'Tea' while the downloads page lies above the chat. The
  // chat in the address has to change, and the path has to stay.
  stores.contract.push('chats', [chats[0]!, { ...work!, duplicateOf: TEA }])
  await expect.poll(() => router.currentRoute.value.query.chatId).toBe(TEA)
  expect(router.currentRoute.value.path).toBe('/downloads-queue')
  await router.push(`/?chatId=${TEA}`)
  // The text was typed in 'Work' and is now expected in 'Tea'.
  await expect.element(seen('message-input')).toHaveValue('Typed')
})

it("offers neither to open the account's storage chat again nor to write in it", async () => {
  const storage = row('__v1:sync:7W1tdVYjrHZc', 'Sync', { isSystem: true })
  stores.contract.push('chats', [...chats, storage])
  await open(`/?chatId=${storage.id}`, 1280)
  await expect.element(seen('chat-open-failed-reason')).toHaveTextContent('no messages to read')
  // Opening the chat again would change nothing here, in contrast to a chat that failed to open,
  // so there is no retry.
  for (const control of ['chat-open-retry', 'message-input'])
    await expect.element(seen(control)).not.toBeInTheDocument()
})

it('opens and closes the chat list while navigating on a phone', async () => {
  await open('/', 390)
  // Without a chat in the address, a phone starts with the list, which the test has to wait for
  // before it can choose.
  await expect.poll(isSideMenuOpen).toBe(true)
  await chatRow(TEA).click()
  await expect.poll(isSideMenuOpen).toBe(false)
  await expect.element(title).toHaveTextContent('Tea')

  expect(visibleChats.list).toEqual([TEA])

  await seen('chat-back').click()
  await expect.poll(isSideMenuOpen).toBe(true)
  // New messages are announced while the list covers the chat.
  expect(visibleChats.list).toEqual([])
  // Choosing the open chat again closes the list although the URL does not change.
  await chatRow(TEA).click()
  await expect.poll(isSideMenuOpen).toBe(false)

  await openSideMenu('app')
  // Without an argument, `isSideMenuOpen` asks about the chat list, so opening the 'app' menu
  // turns it false. Back then leads to the list again.
  await expect.poll(isSideMenuOpen).toBe(false)
  router.back()
  await expect.poll(isSideMenuOpen).toBe(true)
})

// With 0 ms, Back comes as soon as the route has changed; with 300 ms, the list has had time to
// start moving.
it.each([0, 300])(
  'shows the chat list on a phone if Back is pressed %i ms after a choice',
  async (pause) => {
    await open('/', 390)
    await expect.poll(isSideMenuOpen).toBe(true)
    await router.push(`/?chatId=${TEA}`)
    await sleep(pause)
    router.back()
    // The list may still be closing, and then opens again.
    await sleep(1500)
    // Checked once after a fixed wait. A poll could succeed too early, on a list that has not yet
    // begun to close after the choice.
    expect(await isSideMenuOpen()).toBe(true)
  },
)

// The cases with an empty list check the same way back for a user without chats.
it.each([
  ['the settings', 'settings=account', chats],
  ['the settings', 'settings=account', []],
  ['a search', 'search=tea', chats],
  ['a playlist', `playlist=${encodeURIComponent(playlistAddress(PLAYLIST))}`, []],
])(
  'leads a phone back from %s to the chat list, and not to the card below it first',
  async (_, query, known) => {
    stores.contract.push('chats', known)
    await open('/', 390)
    await openSideMenu()
    await router.push(`/?${query}`)
    // The list is open when the page is chosen, as on a real phone, and is closed here so that the
    // page itself is on the screen.
    await closeOpenMenus()
    // The card has to be absent at the start, or the observer below would report one that was
    // there before Back was pressed.
    await expect.element(seen('pool-welcome')).not.toBeInTheDocument()

    const findCard = () => document.querySelector('[data-testid=pool-welcome]')
    let wasCardShown = false
    // The observer also catches a card that is there for a moment between two polls, and `||=`
    // keeps the finding once it is made. It stops when the list has opened, because a card beneath
    // the open list does no harm.
    const observer = new MutationObserver(() => (wasCardShown ||= findCard() !== null))
    observer.observe(document, { childList: true, subtree: true })
    document.addEventListener('ionDidOpen', () => observer.disconnect(), { once: true })
    router.back()
    await expect.poll(isSideMenuOpen).toBe(true)
    expect(wasCardShown).toBe(false)
  },
)

it("closes a phone's chat list after joining by a link to the chat below it", async () => {
  await open(`/?chatId=${TEA}`, 390)
  await seen('chat-back').click()
  await expect.poll(isSideMenuOpen).toBe(true)
  await seen('sidebar-join-by-link').click()
  // The link leads to the chat that is already open, so the list cannot rely on a change of chat
  // in order to close.
  await seen('join-by-link-input').fill(`https://kiv.example/invite/${TEA}?key=x`)
  await seen('join-by-link-submit').click()
  await expect.poll(isSideMenuOpen).toBe(false)
})

it("searches again when a phone's chat list opens over a chat", async () => {
  const hits = [{ chat: TEA, message: 'a', ts: 1, snippet: 'tea', hits: [] }]
  setSearchFacade(() => ({
    command: async () => {
      // The hits are copied for each answer. Otherwise the later `unshift` would also change the
      // result the screen already holds, and the second count would not prove a new search.
      const value = { hits: [...hits], total: hits.length, truncated: false, perChat: {} }
      return { ok: true, value }
    },
  }))
  await open(`/?chatId=${TEA}`, 390)
  await openSideMenu()
  await seen('search-bar-input').fill('tea')
  await expect.element(seen('sidebar-search-count')).toHaveTextContent('Found: 1')
  await closeOpenMenus()
  // Added while the list is closed. 'Found: 2' can then come just from a search made on opening it
  // again.
  hits.unshift({ ...hits[0]!, message: 'b' })
  await openSideMenu()
  await expect.element(seen('sidebar-search-count')).toHaveTextContent('Found: 2')
})

it("does not say in the chat list's search that there is nothing while the index is incomplete", async () => {
  // Both flags belong to the module, not to the stores, so they would still be set in the next
  // test.
  onTestFinished(() => void (searchIndexBuilding.value = searchIndexFailed.value = false))
  const value = { hits: [], total: 0, truncated: false, perChat: {} }
  setSearchFacade(() => ({ command: async () => ({ ok: true, value }) }))
  searchIndexBuilding.value = true
  await open('/', 1200)
  await seen('search-bar-input').fill('tea')
  // The element is looked up again for each expectation, so the same note can be followed through
  // its three texts.
  const note = expect.element(seen('sidebar-search-note'))
  await note.toHaveTextContent('The index is still building')
  searchIndexBuilding.value = false
  searchIndexFailed.value = true
  await note.toHaveTextContent('Message search did not start')
  searchIndexFailed.value = false
  await note.toHaveTextContent('Nothing found')
  // A chat is found by its title.
  expect(seen('sidebar-search-count').element().textContent).toBe('')
})

it("does not show another chat's messages as found in this one until that has been searched", async () => {
  const hit = { ts: 1, snippet: 'tea', hits: [] }
  const hits = chats.map(({ id }) => ({ ...hit, chat: id, message: id }))
  setSearchFacade(() => ({
    command: async (_, { chat }) => {
      // A search within one chat stays unanswered, which leaves the screen with the earlier result
      // for as long as the test needs.
      if (chat) await new Promise(() => {})
      return { ok: true, value: { hits, total: 2, truncated: false, perChat: {} } }
    },
  }))
  await open(`/?chatId=${TEA}&search=tea&scope=all`, 1200)
  const found = seen('search-panel').getByTestId(/^search-result-/)
  await expect.poll(() => found.elements().length).toBe(2)
  await seen('search-scope-chat').click()
  // Of the two earlier hits, just the one from 'Tea' may remain. The one from 'Work' has to go
  // without waiting for the new answer.
  await expect.poll(() => found.elements().length).toBe(1)
})

it('says that a search may have found nothing because the history is still to come', async () => {
  const value = { hits: [], total: 0, truncated: false, perChat: {} }
  setSearchFacade(() => ({ command: async () => ({ ok: true, value }) }))
  // `restoredAt` marks a chat whose history may still be on its way. Inside that chat an empty
  // result is explained by this; for a search of all chats the remark goes away.
  stores.contract.push('chats', [row(TEA, 'Tea', { restoredAt: 1 })])
  await open(`/?chatId=${TEA}&search=tea`, 1200)
  const note = expect.element(seen('search-empty'))
  await note.toHaveTextContent('Earlier messages have not arrived yet')
  await seen('search-scope-all').click()
  await note.not.toHaveTextContent('Earlier messages have not arrived yet')
})

it('says that a search of the playlists has found nothing, not that there are none', async () => {
  stores.contract.push('playlists', {
    playlists: [
      {
        chat: TEA,
        chatTitle: 'Tea',
        owner: { id: 'did:kiv:anna', name: 'Anna' },
        name: 'x.pl.saturday',
        title: 'Saturday',
        tracks: 1,
        updatedAt: 1,
        mayWrite: true,
      },
    ],
  })
  await open('/', 1200)
  await seen('filter-playlists').click()
  await seen('search-bar-input').fill('Sunday')
  // There is a playlist, 'Saturday', so the empty list is due to the search. The anchored pattern
  // allows no text beside it.
  await expect.element(seen('playlists-empty')).toHaveTextContent(/^Nothing found$/)
  // The page keeps the choice.
  await seen('filter-all').click()
})

it("hides the name of a playlist's owner whom the user has blocked", async () => {
  const list = { chat: TEA, owner: { id: 'did:boris', name: 'Boris' }, name: 'x.pl.saturday' }
  const shown = { chatTitle: 'Tea', title: 'Saturday', tracks: 0, updatedAt: 1, mayWrite: false }
  stores.contract.push('playlists', { playlists: [{ ...list, ...shown }] })
  await open('/', 1200)
  await seen('filter-playlists').click()
  const facts = expect.element(seen('playlist-meta-x.pl.saturday'))
  await facts.toHaveTextContent('Tea · 0 tracks · Boris')
  stores.contract.push('blocked', { blocked: [{ did: 'did:boris', ts: 1 }] })
  // The name gives way to 'Blocked-' and the end of the DID, here ':boris'.
  await facts.toHaveTextContent('Tea · 0 tracks · Blocked-:boris')
  stores.contract.push('blocked', { blocked: [] })
  await seen('filter-all').click()
})

it.each([true, false])(
  'offers to rename an own playlist if the chat allows it: %s',
  async (mayWrite) => {
    const { did, name } = currentIdentity()!
    const list = { chat: TEA, owner: { id: did, name }, name: 'x.pl.saturday' }
    const shown = { chatTitle: 'Anna', title: 'Saturday', tracks: 0, updatedAt: 1, mayWrite }
    stores.contract.push('playlists', { playlists: [{ ...list, ...shown }] })
    // The opened playlist gets its tracks from this view. It has none, so the view shows its empty
    // state, which the test waits for.
    stores.contract.push('collection', { ...list, chatId: TEA, owner: did, values: [] })
    await open('/', 1200)
    await seen('filter-playlists').click()
    // As in the chat list, whatever name the chat is stored under.
    await expect.element(seen('playlist-meta-x.pl.saturday')).toHaveTextContent('Tea · 0 tracks')
    await seen('playlist-name-x.pl.saturday').click()
    await expect.element(seen('playlist-view-empty')).toBeVisible()
    // Compared with `mayWrite`, so one line checks both that the button is there and that it is
    // missing.
    expect(seen('playlist-view-rename').query() !== null).toBe(mayWrite)
    await seen('filter-all').click()
  },
)

it.each([
  { of: 'the open chat', chat: TEA, header: 'Tea', menus: 1 },
  { of: 'another chat', chat: chats[1]!.id, header: 'KIV Chat', menus: 0 },
])('heads a playlist of $of with $header', async ({ chat, header, menus }) => {
  await open(`/?chatId=${TEA}`, 1280)
  // The title is there before the chat has opened.
  await expect.element(seen('chat-menu')).toBeVisible()
  // A playlist is addressed by its chat, its owner and its name, joined by `|`. The chat in
  // `chatId` stays 'Tea' in both cases, so the header has to go by the playlist.
  const playlist = [chat, currentIdentity()!.did, 'x.pl.saturday'].join('|')
  await router.push({ path: '/', query: { playlist, chatId: TEA } })
  await expect.element(seen('playlist-view')).toBeVisible()
  await expect.element(title).toHaveTextContent(header)
  expect(seen('chat-menu').elements()).toHaveLength(menus)
})

it('closes the chat list during its opening animation', async () => {
  await open(`/?chatId=${TEA}`, 390)
  await expect.element(title).toHaveTextContent('Tea')
  // The opening is not awaited, so the closing meets it half-way and must have won by the time it
  // resolves.
  void openSideMenu()
  await closeOpenMenus()
  expect(await isSideMenuOpen()).toBe(false)
})

it('says in the chat list and the chat that there has been no connection for five seconds', async () => {
  await open(`/?chatId=${TEA}`, 1280)
  await expect.element(seen('chat-menu')).toBeVisible()
  // Faked after the chat has opened, because opening it needs timeouts that really run.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  // The first step lets the screen notice the pushed value and start its timer. If time moved on
  // before that, the timer would start late.
  const pause = async (ms: number) => {
    await Promise.resolve()
    await vi.advanceTimersByTimeAsync(ms)
  }
  // The first outage ends after 4999 ms, so it shows nothing, and the connection stays for another
  // 4999 ms. The second outage counts from zero: nothing after 4999 ms, and the banner after one
  // more, at 5000.
  stores.contract.push('connection', { online: false, relays: [] })
  await pause(4999)
  expect(seen('offline-banner').query()).toBeNull()
  stores.contract.push('connection', { online: true, relays: [] })
  await pause(4999)
  stores.contract.push('connection', { online: false, relays: [] })
  await pause(4999)
  expect(seen('offline-banner').query()).toBeNull()
  expect(seen('chat-subtitle').query()).toBeNull()
  await pause(1)
  expect(seen('offline-banner').query()).not.toBeNull()
  expect(seen('chat-subtitle').query()).toHaveTextContent('No connection')
})

it('does not call a new user offline who took long to choose a name', async () => {
  const identity = currentIdentity()!
  onTestFinished(() => setCurrentIdentity(identity))
  // While there is no identity, the user is still choosing a name. The 6000 ms that pass then must
  // not count towards the five seconds.
  setCurrentIdentity(null)
  stores.contract.push('connection', { online: false, relays: [] })
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  await open('/', 1280)
  await vi.advanceTimersByTimeAsync(6000)
  setCurrentIdentity(identity)
  // The wait starts when the identity is set: nothing after 4999 ms, the banner after 5000.
  await vi.advanceTimersByTimeAsync(4999)
  expect(seen('offline-banner').query()).toBeNull()
  await vi.advanceTimersByTimeAsync(1)
  expect(seen('offline-banner').query()).not.toBeNull()
})

it('reports no lost connection while a slow device still loads the engine', async () => {
  // Replaces the stores from `beforeEach`, which have reported a connection already. These have
  // reported nothing, neither online nor offline.
  stores = fakeStores()
  const { contract } = stores
  contract.push('chats', chats)
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  await open(`/?chatId=${TEA}`, 1280)
  await vi.advanceTimersByTimeAsync(6000)
  // These seconds have not really passed, so on a busy machine the chat may still be opening. Then its
  // notice and its members are not shown yet, which both depend on the route.
  await expect.poll(() => contract.watched('route')).toHaveLength(2)
  await expect.element(seen('message-input')).toBeVisible()
  contract.push('connection', { online: false, relays: [] })
  // A function is pushed where each watcher needs an answer made from its own parameters, here the
  // chat it asked about.
  contract.push('route', ({ chat }) => ({ chat, serving: [], pending: [], reason: 'no-server' }))
  await Promise.resolve()
  const notices = () => ['offline-banner', 'pool-notice'].map((id) => seen(id).query() !== null)
  // The 6000 ms before the first report do not count. Both notices appear together, 5000 ms after
  // the connection was reported missing.
  await vi.advanceTimersByTimeAsync(4999)
  expect(notices()).toEqual([false, false])
  await vi.advanceTimersByTimeAsync(1)
  expect(notices()).toEqual([true, true])
})

it("holds a group's title still while its members load", async () => {
  const { contract } = stores
  const { did, name } = currentIdentity()!
  contract.push('members', ({ chat }) => ({ chatId: chat, active: [], former: [], loaded: false }))
  await open(`/?chatId=${TEA}`, 1280)
  await expect.element(title).toHaveTextContent('Tea')
  await expect.element(seen('chat-invite')).toBeDisabled()
  // `toJSON` gives a plain object with the numbers, which `toEqual` can compare field by field.
  const place = () => title.element().getBoundingClientRect().toJSON() as unknown
  const before = place()

  const { membershipCache } = chatState()
  onTestFinished(() => void membershipCache.delete(TEA))
  const me = { did, name, hotPublicKey: 'key', joinedAt: new Date(), roles: ['member'] }
  membershipCache.showMembers(TEA, [me])
  // The member is read back from the cache, so the cache and the pushed view hold the same one.
  const [member] = membershipCache.get(TEA)!.getActive()
  contract.push('members', ({ chat }) => ({
    chatId: chat,
    active: [member!],
    former: [],
    loaded: true,
  }))
  await expect.element(seen('chat-subtitle')).toHaveTextContent('1 of 1')
  await expect.element(seen('chat-invite')).toBeEnabled()
  // Compared after the subtitle has appeared, since its arrival is what could push the title
  // aside.
  expect(place()).toEqual(before)
})

it('closes the invite dialog when the user may no longer invite anybody', async () => {
  const { did, name } = currentIdentity()!
  const { membershipCache } = chatState()
  onTestFinished(() => void membershipCache.delete(TEA))
  membershipCache.showMembers(TEA, [{ did, name, hotPublicKey: 'key', joinedAt: new Date() }])
  await open(`/?chatId=${TEA}`, 1280)
  await seen('chat-invite').click()
  await expect.element(seen('invite-modal')).toBeVisible()
  // Takes away the user's own seat while the dialog is open.
  membershipCache.showMembers(TEA, [])
  await expect.element(seen('invite-modal')).not.toBeVisible()
})

it("counts a group's members once they have let the user in, but not without their presence or a relay", async () => {
  const { did, name } = currentIdentity()!
  const { membershipCache } = chatState()
  onTestFinished(() => void membershipCache.delete(TEA))
  const seat = { hotPublicKey: 'key', joinedAt: new Date() }
  const inviter = { ...seat, did: 'did:boris', name: 'Boris' }
  // Fills the cache and the pushed view with the same members, so that the two do not contradict
  // each other.
  const showMembers = (members: (typeof inviter)[]) => {
    membershipCache.showMembers(TEA, members)
    const active = [...membershipCache.get(TEA)!.getActive()]
    const value = { active, former: [], loaded: true }
    stores.contract.push('members', ({ chat }) => ({ ...value, chatId: chat }))
  }
  // The user is not on the list yet. The one known member is the inviter, and a count of one would
  // be misleading, so neither the header nor the chat info shows a number.
  showMembers([inviter])
  await open(`/?chatId=${TEA}`, 1280)
  await expect.element(seen('chat-menu')).toBeVisible()
  expect(seen('chat-subtitle').query()).toBeNull()
  await seen('chat-menu').click()
  await seen('chat-menu-view-info').click()
  await expect.element(seen('chat-info-participants')).toHaveTextContent(/^Participants$/)
  showMembers([inviter, { ...seat, did, name }])
  // Two members are known, and one of them, the user, is present.
  await expect.element(seen('chat-subtitle')).toHaveTextContent('1 of 2')
  await expect.element(seen('chat-info-participants')).toHaveTextContent(/^Participants ?2$/)

  const route = { serving: [], pending: [], reason: 'no-server' as const }
  stores.contract.push('route', ({ chat }) => ({ chat, ...route }))
  await expect.element(seen('chat-subtitle')).toHaveTextContent('No connection')

  const user = localUser()!
  onTestFinished(() => setLocalUser(user))
  // In this mode the presence of others is not available, so the subtitle goes away altogether,
  // even with its remark about the connection.
  setLocalUser({ ...user, settings: { ...user.settings, presenceMode: 'economy' } })
  await expect.element(seen('chat-subtitle')).not.toBeInTheDocument()
})

it('lets the user change how long a chat is kept only once the row shows the last change', async () => {
  const { contract } = stores
  contract.answer('chat.retention', () => ({ forever: true }))
  await open(`/?chatId=${TEA}`, 1280)
  await seen('chat-menu').click()
  await seen('chat-menu-view-info').click()
  await userEvent.selectOptions(seen('chat-retention-select'), 'forever')
  await expect.poll(() => contract.asked.at(-1)?.name).toBe('chat.retention')
  // The command has been answered, but the row still shows the old state. A second change made now
  // would start from outdated values, so the other selection is locked until the row arrives.
  await expect.element(seen('chat-history-select')).toHaveAttribute('aria-disabled', 'true')
  contract.push('chats', [row(TEA, 'Tea', { retention: { forever: true } })])
  await expect.element(seen('chat-history-select')).toHaveAttribute('aria-disabled', 'false')
  await userEvent.selectOptions(seen('chat-history-select'), 'year1')
  // The new order carries both settings: `forever` from the updated row and 365 days for 'year1'.
  const both = { chat: TEA, forever: true, horizonDays: 365 }
  await expect.poll(() => contract.asked.at(-1)?.params).toEqual(both)
})

it('keeps the contacts up to date while they are open', async () => {
  const book = getContactsService()
  const owner = currentIdentity()!.id
  const add = (name: string, nickname?: string) =>
    book.addToContacts(owner, { avatarDid: `did:${name}`, currentName: name }, { nickname })
  const remove = (name: string) => book.removeFromContacts(owner, `did:${name}`)
  // Boris is removed in the course of the test, so just Vera is left to clean up.
  onTestFinished(() => remove('Vera'))
  /** The chats that each update was limited to, and when it came. */
  const updates: { chats: readonly string[] | undefined; at: number }[] = []
  // An update without `chats` covers all of them. The time is kept to measure the delay after a
  // change in the roster.
  vi.spyOn(stores.engine, 'updateContacts').mockImplementation(async (_, chats) => {
    updates.push({ chats, at: performance.now() })
    return true
  })
  const unlimited = () => updates.filter(({ chats }) => !chats).length
  await add('Boris', 'Bob')
  await open('/', 1280)
  await seen('sidebar-tab-contacts').click()
  await expect.poll(unlimited).toBe(1)
  // Which chats are shared with a new contact has to be looked up.
  await add('Vera')
  await expect.poll(unlimited).toBe(2)
  // Somebody leaves a chat. Their seat is closed shortly after the roster has changed.
  const leftAt = performance.now()
  // Tells the cache's listeners that the roster of 'Tea' has changed, without changing a member.
  chatState().membershipCache.touch(TEA)
  const update = () => updates.find(({ at, chats }) => at > leftAt && chats?.includes(TEA))
  await expect.poll(update).toBeDefined()
  // The update must not come at once, or it would run before the seat is closed and miss the
  // change.
  expect(update()!.at - leftAt).toBeGreaterThan(200)

  await seen('contact-edit').first().click()
  await expect.element(seen('contact-name')).toHaveTextContent('Bob')
  // The contact is removed while its details are open. Its nickname goes with it, and the name
  // shown falls back to 'Boris'.
  await remove('Boris')
  await expect.element(seen('contact-name')).toHaveTextContent('Boris')
})

it('creates a direct chat with a contact under their own name, not their nickname', async () => {
  setKeySharingPolicy(() => false)
  const book = getContactsService()
  const owner = currentIdentity()!.id
  await book.addToContacts(
    owner,
    { avatarDid: 'did:boris', currentName: 'Boris' },
    { nickname: 'Bob' },
  )
  onTestFinished(() => book.removeFromContacts(owner, 'did:boris'))
  // Somebody who has added themselves has nobody to write to there.
  const self = currentIdentity()!.did
  await book.addToContacts(owner, { avatarDid: self, currentName: 'Anna' })
  onTestFinished(() => book.removeFromContacts(owner, self))
  const { contract } = stores
  contract.push('pools', {
    pools: [{ id: 'p', slug: 'dev', name: 'Dev', serverUrl: 'ws://relay', kind: 'regular' }],
  })
  contract.answer('chat.create', () => ({ chatId: 'dev:boris:x' }))
  await open('/', 1280)
  await seen('sidebar-tab-contacts').click()
  await expect.poll(() => seen('contact-row').elements()).toHaveLength(2)
  // There are two rows but just one button for writing. If the user's own row had one too, this
  // locator would match two elements and the click would fail.
  await seen('contact-write').click()
  const orders = () => contract.asked.filter(({ name }) => name === 'chat.create')
  // Comparing the list as a whole also shows that exactly one chat was ordered.
  await expect.poll(() => orders().map(({ params }) => params)).toMatchObject([{ name: 'Boris' }])
})

it('opens the chat of an accepted request, unless the user has begun to write elsewhere', async () => {
  const { client, answer } = stores.contract
  let accept = (): void => {}
  // Kept before the method is replaced, so that the replacement can still pass each command on.
  const command = client.command.bind(client)
  vi.spyOn(client, 'command').mockImplementation(async (name, ...rest) => {
    // Holds the acceptance back until the test calls `accept`, which leaves time to type while the
    // answer is outstanding.
    if (name === 'knock.accept') await new Promise<void>((resolve) => (accept = resolve))
    return command(name, ...rest)
  })
  answer('knock.accept', () => ({ chat: 'dev:work:7W1tdVYjrHZc' }))
  await open(`/?chatId=${TEA}`, 1280)
  for (const [text, expected] of [
    ['I am just', 'Tea'],
    ['', 'Work'],
  ] as const) {
    const answered = answerRequest({ id: 'knock', senderDid: 'did:boris' }, 'accept')
    // The second round types nothing and does not clear the text of the first. What counts is
    // writing that begins while the answer is outstanding, so this time 'Work' opens.
    if (text) await seen('message-input').fill(text)
    // In the second round nothing is awaited before this call, so `answerRequest` must reach the
    // command synchronously. Otherwise this would resolve the promise of the first round again,
    // and the test would hang.
    accept()
    await answered
    await expect.element(title).toHaveTextContent(expected)
  }
})

it('adds the sender of a request to the contacts at once, since the app may close before the answer is sent', async () => {
  await open('/', 1280)
  // The command does not finish at all, so the contact can appear only if it is added without
  // waiting for the answer.
  vi.spyOn(stores.contract.client, 'command').mockReturnValue(new Promise(() => {}))
  void answerRequest({ id: 'knock', senderDid: 'did:ana', senderName: 'Ana' }, 'accept-and-add')
  await seen('sidebar-tab-contacts').click()
  await expect.element(seen('contact-row').filter({ hasText: 'Ana' })).toBeVisible()
})

it('asks to be let into a direct chat again without telling the nickname of the other person', async () => {
  setKeySharingPolicy(() => false)
  const left = { type: 'direct', peer: 'did:boris', leftAt: new Date() } as const
  const { contract } = stores
  // 'Grumpy' is the title the user sees. The name the other person goes by is in the membership
  // cache below, and the request has to use that one.
  contract.push('chats', [row(TEA, 'Grumpy', left)])
  contract.answer('knock.send', () => ({ chat: TEA }))
  const { membershipCache } = chatState()
  onTestFinished(() => void membershipCache.delete(TEA))
  const seat = { hotPublicKey: 'key', joinedAt: new Date() }
  membershipCache.showMembers(TEA, [{ ...seat, did: 'did:boris', name: 'Boris' }])
  await open(`/?chatId=${TEA}`, 1280)
  await seen('left-chat-return-knock').click()
  const knocks = () => contract.asked.filter(({ name }) => name === 'knock.send')
  await expect.poll(() => knocks().map(({ params }) => params)).toMatchObject([{ name: 'Boris' }])
})

it('offers a call in a channel only if somebody else writes there', async () => {
  stores.contract.push('chats', [row(TEA, 'Tea', { type: 'channel', encryptionMode: 'basic' })])
  const { did, name } = currentIdentity()!
  const { membershipCache } = chatState()
  onTestFinished(() => void membershipCache.delete(TEA))
  const seat = { hotPublicKey: 'key', joinedAt: new Date() }
  // Gives Boris one of two roles. As a plain member he does not write in the channel, so there is
  // nobody to call; as an admin he does.
  const showMembers = (role: string) => {
    membershipCache.showMembers(TEA, [
      { ...seat, did, name, isCreator: true, roles: ['creator'] },
      { ...seat, did: 'did:boris', name: 'Boris', roles: [role] },
    ])
    const active = [...membershipCache.get(TEA)!.getActive()]
    const members = { active, former: [], loaded: true }
    stores.contract.push('members', ({ chat }) => ({ ...members, chatId: chat }))
  }
  showMembers('member')
  await open(`/?chatId=${TEA}`, 1280)
  // Waits for the members to be shown. Before that, a missing button would prove nothing.
  await expect.element(seen('chat-subtitle')).toHaveTextContent('1 of 2')
  expect(seen('chat-call').query()).toBeNull()
  showMembers('admin')
  await expect.element(seen('chat-call')).toBeVisible()
})

it('says that nobody can be called in a group that everybody else has left', async () => {
  const { did, name } = currentIdentity()!
  const { membershipCache } = chatState()
  onTestFinished(() => void membershipCache.delete(TEA))
  const seat = { hotPublicKey: 'key', joinedAt: new Date() }
  const boris = { ...seat, did: 'did:boris', name: 'Boris' }
  membershipCache.showMembers(TEA, [{ ...seat, did, name }, boris])
  await open(`/?chatId=${TEA}`, 1280)
  await expect.element(seen('chat-call')).toHaveAttribute('title', 'Call')
  // Boris keeps his seat but is marked as former, so having two entries must not be taken for
  // having somebody to call.
  membershipCache.showMembers(TEA, [
    { ...seat, did, name },
    { ...boris, isFormer: true },
  ])
  await expect.element(seen('chat-call')).toHaveAttribute('title', 'There is nobody here to call')
  // The user's devices can call each other.
  hasOtherDevices.value = true
  onTestFinished(() => void (hasOtherDevices.value = false))
  await expect.element(seen('chat-call')).toHaveAttribute('title', 'Call')
})

it('shows no pool notice while the page is still connecting', async () => {
  await open(`/?chatId=${TEA}`, 1280)
  // The notice and the chat's header watch the route.
  await expect.poll(() => stores.contract.watched('route')).toHaveLength(2)
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const route = { serving: [], pending: [] }
  // A new reason starts the wait again. After 1999 ms of 'no-pool' and 1999 ms of 'no-server'
  // there is still no notice, although 3998 ms have passed; one more completes the 2000 ms of the
  // second reason.
  for (const reason of ['no-pool', 'no-server'] as const) {
    stores.contract.push('route', ({ chat }) => ({ chat, ...route, reason }))
    await Promise.resolve()
    await vi.advanceTimersByTimeAsync(1999)
    expect(seen('pool-notice').query()).toBeNull()
  }
  await vi.advanceTimersByTimeAsync(1)
  expect(seen('pool-notice').query()).not.toBeNull()
})

it('shows a pool notice until it is dismissed, and again for a new problem', async () => {
  const { contract } = stores
  contract.push('route', ({ chat }) => ({ chat, serving: [], pending: [], reason: 'no-server' }))
  await open(`/?chatId=${TEA}`, 1280)
  const notice = seen('pool-notice')
  await expect.element(notice).toHaveTextContent('Pool server is offline')
  await seen('pool-notice-hide').click()
  await expect.element(notice).not.toBeInTheDocument()
  // The chat list arrives after the route and reports a different problem.
  contract.push('chats', [row(TEA, 'Tea', { exchange: 'pool_missing' })])
  await expect.element(notice).toHaveTextContent('not set up on this device')

  // The row without `exchange` ends the second problem. The route now has a server but reports
  // differing clocks, for which the notice has nothing to offer as an action.
  contract.push('chats', [row(TEA, 'Tea')])
  const serving = ['wss://relay.example/ws']
  contract.push('route', ({ chat }) => ({ chat, serving, pending: [], clocksDiffer: true }))
  await expect.element(notice).toHaveTextContent('more than a day apart')
  await expect.element(seen('pool-notice-action')).not.toBeInTheDocument()
})

it('blames no server while the page reconnects after an outage of this device', async () => {
  stores.contract.push('route', ({ chat }) => ({
    chat,
    serving: [],
    pending: [],
    reason: 'no-server',
  }))
  await open(`/?chatId=${TEA}`, 1280)
  const notice = seen('pool-notice')
  await expect.element(notice).toHaveTextContent('Pool server is offline')
  // The route says 'no-server' throughout, so the change of wording comes from the browser's own
  // events.
  dispatchEvent(new Event('offline'))
  await expect.element(notice).toHaveTextContent('This device is offline')
  dispatchEvent(new Event('online'))
  // The order of the two checks matters: right after the return the notice is gone, and it blames
  // the server again only when the route has stayed the same for a while.
  await expect.element(notice).not.toBeInTheDocument()
  await expect.element(notice).toHaveTextContent('Pool server is offline')
})

it.each(['leaveChat', 'purgeChat'] as const)(
  'says that the open chat was left on another device, but leaves it to the action here: %s',
  async (action) => {
    const { contract } = stores
    const [tea, work] = chats
    const leftAt = new Date()
    const leave = () => contract.push('chats', [tea!, { ...work!, leftAt }])
    // When the chat is left here, the changed row arrives while the command is still running,
    // looking just like a change from another device. The screen has to tell the two apart.
    contract.answer('chat.leave', () => {
      leave()
      return {}
    })
    contract.answer('chat.purge', () => ({}))
    // A chat is purged after it has been left, so in this case the row is changed before the chat
    // is opened.
    if (action === 'purgeChat') leave()
    await open(`/?chatId=${work!.id}`, 1280)
    await expect.element(title).toHaveTextContent('Work')
    await useChatStore()[action](work!.id)
    await expect.element(title).toHaveTextContent('KIV Chat')

    await chatRow(TEA).click()
    await expect.element(title).toHaveTextContent('Tea')
    // No action was taken here for 'Tea', so this counts as left on another device and has to be
    // announced.
    contract.push('chats', [{ ...tea!, leftAt }])
    await expect.element(title).toHaveTextContent('KIV Chat')
    const toasts = () => [...document.querySelectorAll('ion-toast')].map(({ message }) => message)
    await expect.poll(toasts).toContain('Left "Tea"')
    // Checked after the message about 'Tea' has shown that such messages do appear.
    expect(toasts()).not.toContain('Left "Work"')
  },
)

it('blames no server while none can be reached', async () => {
  const { contract } = stores
  contract.push('route', ({ chat }) => ({ chat, serving: [], pending: [], reason: 'no-server' }))
  // The route gives the same reason as before; the missing connection alone decides that no server
  // is named.
  contract.push('connection', { online: false, relays: [] })
  await open(`/?chatId=${TEA}`, 1280)
  await expect.element(seen('pool-notice')).toHaveTextContent('No connection')
  contract.push('connection', { online: true, relays: [] })
  await expect.element(seen('pool-notice')).toHaveTextContent('Pool server is offline')
})

it('does not call a server offline that refuses the pool', async () => {
  const { contract } = stores
  // The slug is the first part of the chat's id, 'dev', which connects this pool with 'Tea'.
  const pool = { id: 'pool-1', slug: TEA.split(':')[0]!, name: 'Work', serverUrl: 'wss://work' }
  const relay = { url: pool.serverUrl, state: 'online' as const, pools: ['vault'] }
  contract.push('pools', { pools: [{ ...pool, kind: 'regular' }] })
  contract.push('route', ({ chat }) => ({ chat, serving: [], pending: [], reason: 'no-server' }))
  // The relay is online but lists the pool as refused. Without that entry, the same route is
  // explained by an offline server again, as the last check shows.
  contract.push('connection', { online: true, relays: [{ ...relay, refused: [pool.id] }] })
  await open(`/?chatId=${TEA}`, 1280)
  await expect.element(seen('pool-notice')).toHaveTextContent('does not accept this pool')
  contract.push('connection', { online: true, relays: [relay] })
  await expect.element(seen('pool-notice')).toHaveTextContent('Pool server is offline')
})

it('holds nobody responsible for what is missing in a chat while no server can be reached', async () => {
  const { contract } = stores
  // Just the intervals are faked, since the banner's wait can be advanced through them. Timeouts
  // stay real, so the chat opens as usual.
  vi.useFakeTimers({ toFake: ['setInterval', 'clearInterval'] })
  contract.push('chats', [row(TEA, 'Tea', { assemblyMissing: 'genesis' })])
  contract.push('connection', { online: false, relays: [] })
  await open(`/?chatId=${TEA}`, 1280)
  const banner = seen('assembly-banner')
  await expect.poll(() => stores.contract.watched('route')).toHaveLength(2)
  await vi.advanceTimersByTimeAsync(60_000)
  // The anchored pattern allows no advice beside the bare fact, however long the wait without a
  // connection was.
  await expect.element(banner).toHaveTextContent(/^Chat is not assembled yet$/)
  contract.push('connection', { online: true, relays: [] })
  // Another minute passes, this time connected, and now the banner may suggest a remedy.
  await vi.advanceTimersByTimeAsync(60_000)
  await expect.element(banner).toHaveTextContent('ask for a new link')
})

it('says that history is loading only while a server can be reached, and not after a removal', async () => {
  const { contract } = stores
  const { did, name } = currentIdentity()!
  const { membershipCache } = chatState()
  onTestFinished(() => void membershipCache.delete(TEA))
  const me = { did, name, hotPublicKey: 'key', joinedAt: new Date() }
  membershipCache.showMembers(TEA, [me])
  // The window is echoed back only to a watcher that asked for one. The edge says that older
  // messages exist but have not been fetched, which is what the notice reports.
  contract.push('timeline', ({ chat, win }) => ({
    chatId: chat,
    ...(win && { win }),
    messages: [],
    hasOlder: false,
    hasNewer: false,
    olderEdge: 'not-fetched',
  }))
  await open(`/?chatId=${TEA}`, 1280)
  const notice = page.getByText('history is available and loading')
  await expect.element(notice).toBeVisible()
  contract.push('connection', { online: false, relays: [] })
  await expect.element(notice).not.toBeInTheDocument()
  contract.push('connection', { online: true, relays: [] })
  await expect.element(notice).toBeVisible()
  // The connection is back and the edge is unchanged, so the notice goes because of the removal
  // alone.
  membershipCache.showMembers(TEA, [{ ...me, isFormer: true, leftReason: 'removed' }])
  await expect.element(notice).not.toBeInTheDocument()
})

it('opens the create-chat dialog on Ctrl+K', async () => {
  await open('/', 1280)
  // Waits until the screen is there, so that something listens when the keys are pressed.
  await expect.element(chatRow(TEA)).toBeVisible()
  // `{Control>}` holds the key down until `{/Control}`, so 'k' arrives as part of the shortcut.
  await userEvent.keyboard('{Control>}k{/Control}')
  await expect.element(seen('create-chat-modal')).toBeVisible()
})
