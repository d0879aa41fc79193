/*
 * Mounts the chat sidebar and the dialog for new chats in a real browser, and drives them with
 * mouse, keyboard and window size. The props live in the reactive objects `list` and `dialog`, so
 * a test changes the screen by assigning to them, while `contract` plays the server's part.
 * Stores, filter and database outlast a test, so `afterEach` has to put them back. A width of 390
 * turns the chat list into an overlay, and 1280 puts it beside the content.
 */
import '@ionic/vue/css/core.css'
import '@/styles/colours.css'
import '@/styles/base.css'
import { IonApp, IonicVue, IonSplitPane } from '@ionic/vue'
import { type App, createApp, h, shallowReactive } from 'vue'
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { until } from '../support/until'
import { page, userEvent } from 'vitest/browser'
import { setCurrentIdentity, setLocalUser } from '@/account/current-user'
import { chatState } from '@/chat/chat-state'
import type { ChatRow } from '@/client/contract/types'
import { closeOpenMenus, openSideMenu } from '@/shell/menus'
import { askForPassword } from '@/shell/unlock-prompt'
import { db } from '@/storage/database'
import type { AvatarRow, LocalUserRow } from '@/storage/schema'
import { useBlockedList } from '@/stores/blocked-list'
import { useFolderStore } from '@/stores/folders'
import { useChatFilter } from '@/stores/use-chat-filter'
import CreateChatModal from '@/views/chat/create/CreateChatModal.vue'
import ChatSidebar from '@/views/chat/list/ChatSidebar.vue'
import { fakeChatRow } from '../support/fakes/chat-row'
import { fakeStores } from '../support/fakes/stores'

const { activityService, chatViewLanes, membershipCache } = chatState()

/**
 * Row 1 gets the id "dev:1:x". Odd rows name a sender and even ones do not, and the long preview
 * fills the space it is given. `more` wins over all of these.
 */
const row = (at: number, more: Partial<ChatRow> = {}) =>
  fakeChatRow(
    { id: `dev:${at}:x`, title: `Chat ${at}` },
    {
      type: 'group',
      lastMessagePreview: 'Tea is ready, and the rain has stopped. '.repeat(5),
      lastMessageSenderName: at % 2 ? 'Anna' : undefined,
      ...more,
    },
  )

/**
 * Only the outer object is reactive. A change inside a row goes unnoticed, so tests replace the
 * row and the array.
 */
const list = shallowReactive({
  chats: [] as ChatRow[],
  currentChatId: undefined as string | undefined,
  onSelectChat: vi.fn<(chat: ChatRow) => void>(),
  onMuteChat: vi.fn<(chatId: string, preset: string) => void>(),
  // `dialog` is declared further down, which works because it is read only when the function is
  // called.
  onCreateChat: () => void (dialog.isOpen = true),
})
const dialog = shallowReactive({
  isOpen: false,
  onDismiss: () => void (dialog.isOpen = false),
  onCreated: vi.fn<(chatId: string) => void>(),
})
let app: App
let contract: ReturnType<typeof fakeStores>['contract']

beforeEach(() => {
  // The mocks in `list` and `dialog` are created once for the file, so calls from an earlier test
  // would be counted.
  vi.clearAllMocks()
  const stores = fakeStores()
  contract = stores.contract
  setCurrentIdentity({ id: 'anna', did: 'did:anna', name: 'Anna' } as AvatarRow)
  Object.assign(list, { chats: [0, 1, 2].map((at) => row(at)), currentChatId: undefined })
  app = createApp(() =>
    h(IonApp, () => [
      h('div', { class: 'ion-page' }, [
        h(IonSplitPane, { contentId: 'main-content' }, () => [
          h(ChatSidebar, list),
          h('div', { id: 'main-content', class: 'ion-page' }),
        ]),
      ]),
      h(CreateChatModal, dialog),
    ]),
  )
  app.use(stores.pinia).use(IonicVue, { mode: 'ios' })
  app.mount(document.body.appendChild(document.createElement('main')))
})

afterEach(async () => {
  // The app goes first, so that no mounted component reacts while the stores and the page are
  // being cleared.
  app.unmount()
  useFolderStore().dispose()
  await db.chatFolders.clear()
  // The chosen folder is shared by the whole page, and one left over would hide the rows of the
  // next test.
  useChatFilter().setAll()
  setLocalUser(null)
  document.body.replaceChildren()
  setCurrentIdentity(null)
})

const rowOf = (at: number) => page.getByTestId(`chat-row-dev:${at}:x`)

it('marks the timeline as covered only while the chat list is an overlay', async () => {
  await page.viewport(390, 844)
  // The menu is enabled only after the split pane has reacted to the width. Opening it earlier
  // would do nothing.
  await until(() => expect(document.querySelector('ion-menu.menu-enabled')).toBeTruthy())
  expect(chatViewLanes.isCovered()).toBe(false)
  await openSideMenu()
  expect(chatViewLanes.isCovered()).toBe(true)
  await rowOf(1).click()
  // Selecting a chat only reports it. The overlay stays open until Escape is pressed.
  expect(list.onSelectChat.mock.calls).toEqual([[list.chats[1]]])
  await userEvent.keyboard('{Escape}')
  await until(() => expect(chatViewLanes.isCovered()).toBe(false))
  await page.viewport(1280, 800)
  await expect.element(rowOf(1)).toBeVisible()
  expect(chatViewLanes.isCovered()).toBe(false)
})

it('says that the keys are locked only while nothing beside the chat list does', async () => {
  // The prompt belongs to the module and not to the app, so unmounting would leave it set.
  onTestFinished(() => void (askForPassword.value = undefined))
  askForPassword.value = async () => {}
  const notice = page.getByTestId('keys-locked')
  await page.viewport(390, 844)
  await until(() => expect(document.querySelector('ion-menu.menu-enabled')).toBeTruthy())
  await openSideMenu()
  await expect.element(notice).toBeVisible()
  // At this width there is content beside the list, so the notice has to vanish from the list
  // although the keys are still locked.
  await page.viewport(1280, 800)
  await expect.element(notice).not.toBeInTheDocument()
  await expect.element(rowOf(1)).toBeVisible()
})

it('moves the focus through a row menu while the chat list is an overlay', async () => {
  await page.viewport(390, 844)
  await until(() => expect(document.querySelector('ion-menu.menu-enabled')).toBeTruthy())
  await openSideMenu()
  await rowOf(1).click({ button: 'right' })
  await expect.element(page.getByTestId('chat-ctx-info')).toBeVisible()
  // The focus moves by two items from where the open menu puts it, without a click on the menu
  // itself.
  await userEvent.keyboard('{ArrowDown}{ArrowDown}')
  await expect.element(page.getByTestId('chat-ctx-open-beside')).toHaveFocus()
  await userEvent.keyboard('{Escape}')
  // Closing the menu gives the focus back to the row that it was opened from, so keyboard users do
  // not lose their place.
  await expect.element(rowOf(1)).toHaveFocus()
  await closeOpenMenus()
})

it('re-renders only the chat row that changed, without moving any row', async () => {
  await page.viewport(1280, 800)
  await expect.element(rowOf(2)).toBeVisible()
  const drawn: string[] = []
  /** Records each render of the row. Only the row component reads `isPinned`. */
  const watched = (chat: ChatRow): ChatRow =>
    Object.defineProperty({ ...chat }, 'isPinned', { get: () => void drawn.push(chat.id) })
  const tops = () => [0, 1, 2].map((at) => rowOf(at).element().getBoundingClientRect().top)
  const before = tops()
  list.chats = list.chats.map(watched)
  // Swapping in the watched copies renders each row once. Those renders have to be over before
  // counting starts.
  await until(() => expect(drawn).toHaveLength(3))

  const [first, second, third] = list.chats as [ChatRow, ChatRow, ChatRow]
  const news = { lastMessagePreview: 'Tea', lastMessageSenderName: undefined, unreadCount: 1 }
  const changed = watched({ ...second, ...news })
  // Emptied only after the copy is made, because spreading `second` can read its getter and leave
  // an entry that is no render.
  drawn.length = 0
  // The first and third row are the same objects as before, so only the second has a reason to
  // render.
  list.chats = [first, changed, third]
  await expect.element(page.getByTestId('chat-unread-dev:1:x')).toHaveTextContent('1')
  list.currentChatId = first.id
  await expect.element(rowOf(0)).toHaveAttribute('aria-current', 'true')
  activityService.init({ getCurrentDid: () => 'did:anna' })
  activityService.handleIncoming(third.id, 'did:boris', 'Boris', 'typing', true)
  await expect.element(rowOf(2)).toHaveTextContent('Boris typing…')
  // One render for each of the three changes, in their order: the new message, the selection, and
  // the typing.
  expect(drawn).toEqual([second.id, first.id, third.id])
  // The shorter preview and the typing line must not change the height of a row.
  expect(tops()).toEqual(before)
})

it('does not tell that a blocked person is typing', async () => {
  await page.viewport(1280, 800)
  useBlockedList()
  contract.push('blocked', { blocked: [{ did: 'did:mallory', ts: 1 }] })
  activityService.init({ getCurrentDid: () => 'did:anna' })
  // Mallory comes first, so once Boris shows up, her event has been handled too and her absence
  // means something.
  for (const name of ['Mallory', 'Boris'])
    activityService.handleIncoming('dev:1:x', `did:${name.toLowerCase()}`, name, 'typing', true)
  await expect.element(rowOf(1)).toHaveTextContent('Boris typing…')
  expect(rowOf(1).element().textContent).not.toContain('Mallory')
})

it('names a removed person as the timeline does', async () => {
  await page.viewport(1280, 800)
  const target = { targetId: 'did:boris', targetName: 'Boris' }
  const lastMessage = { kind: 'system', system: 'removed', author: 'Anna', ...target }
  // The membership knows nothing of Boris yet, so the name has to come from the message itself.
  list.chats = [row(0, { lastMessage })]
  // `\S?` lets one unseen or visible character stand between the name and the next word.
  await expect.element(rowOf(0)).toHaveTextContent(/Boris\S? was removed/)
  const boris = { did: 'did:boris', name: 'Boris the Baker', joinedAt: new Date() }
  membershipCache.getOrCreate(list.chats[0]!.id).addMember(boris)
  // Called after the member has been added, so that whoever looks again finds the new name.
  membershipCache.touch()
  await expect.element(rowOf(0)).toHaveTextContent(/Boris the Baker\S? was removed/)
})

it("shows the other person's picture for a direct chat that has none of its own", async () => {
  await page.viewport(1280, 800)
  // Canvases of different widths give different image data, so the two pictures can be told apart.
  // The prefix is cut off because rows and members hold the bare base64 text.
  const [ofChat, ofBoris] = [1, 2].map((width) => {
    const canvas = Object.assign(document.createElement('canvas'), { width, height: 1 })
    return canvas.toDataURL().replace('data:image/png;base64,', '')
  })
  const direct = { type: 'direct', peer: 'did:boris' }
  list.chats = [row(0, direct), row(1, { ...direct, avatar: ofChat }), row(2)]
  const boris = { did: 'did:boris', avatarImage: ofBoris, joinedAt: new Date() }
  for (const { id } of list.chats) membershipCache.getOrCreate(id).addMember(boris)
  membershipCache.touch()
  const sources = () =>
    [0, 1, 2].map((at) => rowOf(at).element().querySelector('img')?.src.split(',')[1])
  // Boris is a member of all three chats, yet the group in the last row must not borrow his
  // picture.
  await until(() => expect(sources()).toEqual([ofBoris, ofChat, undefined]))
})

it('filters chats by title, and refocuses the search field when it is cleared', async () => {
  await page.viewport(1280, 800)
  const field = page.getByTestId('search-bar-input')
  // The space and the capitals must not matter: this still finds "Chat 2".
  await field.fill(' CHAT 2')
  await expect.element(rowOf(1)).not.toBeInTheDocument()
  await expect.element(rowOf(2)).toBeVisible()
  await field.fill('coffee')
  await expect.element(rowOf(2)).not.toBeInTheDocument()
  await page.getByLabelText('Clear search').click()
  await expect.element(rowOf(1)).toBeVisible()
  await expect.element(field).toHaveFocus()
})

it('stops offering notifications once the user has allowed them in the settings', async () => {
  await page.viewport(1280, 800)
  // An `EventTarget` with a `state` is enough to act as the browser's permission object, and lets
  // the test fire "change" itself.
  const permission = Object.assign(new EventTarget(), { state: 'prompt' })
  const query = vi.spyOn(navigator.permissions, 'query')
  query.mockResolvedValue(permission as unknown as PermissionStatus)
  const notification = vi.spyOn(Notification, 'permission', 'get').mockReturnValue('default')
  onTestFinished(() => {
    query.mockRestore()
    notification.mockRestore()
  })
  // Without chats there is no offer. It appears only once there is something to be notified about.
  list.chats = []
  await expect.element(page.getByTestId('push-banner')).not.toBeInTheDocument()
  list.chats = [row(0)]
  await expect.element(page.getByTestId('push-banner')).toBeVisible()

  // Both sources have to say "granted" before the event, because its listeners may read either of
  // them.
  notification.mockReturnValue('granted')
  permission.state = 'granted'
  permission.dispatchEvent(new Event('change'))
  await expect.element(page.getByTestId('push-banner')).not.toBeInTheDocument()
})

it('renders only the rows near the screen, and watches presence only for visible direct chats', async () => {
  await page.viewport(1280, 800)
  const direct = { type: 'direct', peer: 'did:boris' }
  // `at % 299` is 0 only for 0 and 299, so the first and the last of the 300 rows are direct chats
  // and the others are groups.
  list.chats = Array.from({ length: 300 }, (_, at) => row(at, at % 299 ? {} : direct))
  const presence = [
    { id: 'did:bot', state: 'away' },
    { id: 'did:boris', state: 'here' },
  ] as const
  contract.push('presence', ({ chat }) => ({ chatId: chat, presence: [...presence] }))
  await until(() => expect(rowOf(0).element().querySelector('[data-presence=here]')).toBeTruthy())
  expect(contract.watched('presence')).toEqual([{ chat: 'dev:0:x' }])
  await expect.element(rowOf(100)).not.toBeInTheDocument()

  // The banner has a button of its own, which would change the number of Tab presses needed below.
  await page.getByTestId('push-banner-dismiss').click()
  await page.getByTestId('search-bar-input').click()
  await userEvent.keyboard('{Tab}{Tab}{Tab}{ArrowDown}')
  await expect.element(rowOf(1)).toHaveFocus()
  await userEvent.keyboard('{End}')
  // This row did not exist in the page before, so the list has to scroll and render it before it
  // can take the focus.
  await expect.element(rowOf(299)).toHaveFocus()
  // The watch on the first chat has to end when its row leaves the screen, so the list holds one
  // entry and not two.
  await until(() => expect(contract.watched('presence')).toEqual([{ chat: 'dev:299:x' }]))
})

it('counts the same chats in a folder badge, the editor and the list', async () => {
  await page.viewport(1280, 800)
  const mutedUntil = Date.now() + 3_600_000
  // Two unread messages in one chat, one in a muted chat, and two chats without any. This tells
  // apart counting messages, chats and muted chats.
  list.chats = [row(0, { unreadCount: 2 }), row(1, { unreadCount: 1, mutedUntil }), row(2), row(3)]
  const folders = useFolderStore()
  await folders.createFolder({ name: 'First' })
  await page.getByTestId('filter-add-folder').click()
  await page.getByTestId('folder-name-input').fill(' News ')
  await page.getByTestId('folder-cond-unread').click()
  await page.getByTestId('folder-chat-dev:3:x').click()
  // Chats 0 and 1 are unread, and chat 3 is picked by hand. Being muted does not keep a chat out
  // of the folder.
  await expect.element(page.getByTestId('folder-preview')).toHaveTextContent('3 chats')

  // Only the first save fails. The second click works without new input, so the editor must have
  // kept the form.
  vi.spyOn(db, 'putUserFolder').mockRejectedValueOnce(new Error('The disk is full'))
  await page.getByTestId('folder-save').click()
  await expect.element(page.getByTestId('folder-save-error')).toBeVisible()
  await page.getByTestId('folder-save').click()
  const button = page.getByTitle('News', { exact: true })
  await button.click()
  // Chat 0 counts once despite its two messages, and the muted chat 1 not at all.
  await expect.element(button.getByTestId('filter-badge')).toHaveTextContent('1')
  expect(page.getByTestId(/^chat-row-/).elements()).toHaveLength(3)

  await rowOf(0).click({ button: 'right' })
  await page.getByTestId('chat-ctx-folder').click()
  // The new folder is at index 1, because "First" was created before it.
  await page.getByTestId(`chat-ctx-folder-${folders.userFolders[1]?.id}`).click()
  // The chat is still unread, so taking it out by hand has to outweigh the folder's condition.
  await expect.element(rowOf(0)).not.toBeInTheDocument()
  await expect.element(button.getByTestId('filter-badge')).not.toBeInTheDocument()
  // The menu is still open although its row has left the list, and it still acts on chat 0.
  await page.getByTestId('chat-ctx-mute').click()
  await page.getByTestId('chat-ctx-mute-day').click()
  expect(list.onMuteChat.mock.calls).toEqual([['dev:0:x', 'day']])
})

it('does not say in an empty folder that the user has no chats yet', async () => {
  await page.viewport(1280, 800)
  await useFolderStore().createFolder({ name: 'To read' })
  await page.getByTitle('To read', { exact: true }).click()
  // The three chats from `beforeEach` exist but are not in this folder, so the text may not claim
  // that there are none.
  await expect.element(page.getByText('No chats available')).toBeVisible()
  list.chats = []
  await expect.element(page.getByText('No chats yet')).toBeVisible()
})

it('shows all chats again when the last chat leaves the chosen trash folder', async () => {
  await page.viewport(1280, 800)
  setLocalUser({ id: 'user', settings: {} } as LocalUserRow)
  // `leftAt` is what puts row 1 into the trash and keeps row 0 out of it.
  list.chats = [row(0), row(1, { leftAt: new Date() })]
  contract.push('chats', list.chats)
  await page.getByTestId('filter-folder-system-trash').click()
  await expect.element(rowOf(1)).toBeVisible()
  await expect.element(rowOf(0)).not.toBeInTheDocument()
  // With its only chat gone, the trash would be an empty choice, so the filter has to fall back to
  // all chats.
  list.chats = [row(0)]
  await expect.element(rowOf(0)).toBeVisible()
  await expect.element(page.getByTestId('filter-all')).not.toBeInTheDocument()
})

it('shows all chats again when the user opens a new chat that the chosen folder hides', async () => {
  await page.viewport(1280, 800)
  setLocalUser({ id: 'user', settings: {} } as LocalUserRow)
  list.chats = [row(0), row(1, { leftAt: new Date() })]
  contract.push('chats', list.chats)
  await page.getByTestId('filter-folder-system-trash').click()
  await expect.element(rowOf(1)).toBeVisible()
  list.currentChatId = row(0).id
  // Opening a chat that the list already had changes nothing: the folder stays chosen and goes on
  // hiding it.
  await expect.element(rowOf(0)).not.toBeInTheDocument()
  // The id is set before the list contains the chat, so the filter can react only when the chat
  // arrives.
  list.currentChatId = row(2).id
  list.chats = [row(2), ...list.chats]
  await expect.element(rowOf(2)).toBeVisible()

  // The same for one that the user comes back to.
  await page.getByTestId('filter-folder-system-trash').click()
  list.currentChatId = row(1).id
  await expect.element(rowOf(0)).not.toBeInTheDocument()
  // Row 1 is open and no longer left. Row 3 keeps the trash filled, so an emptied folder cannot be
  // the reason that all chats come back.
  list.chats = [row(0), row(1), row(3, { leftAt: new Date() })]
  await expect.element(rowOf(0)).toBeVisible()
})

const pool = {
  id: 'p',
  slug: 'dev',
  name: 'Dev',
  serverUrl: 'ws://relay',
  kind: 'regular',
} as const

it('adds a new chat to the folder in which it was created, wherever the user has gone since', async () => {
  const folders = useFolderStore()
  const { id } = await folders.createFolder({ name: 'Work' })
  const { setFolder, setAll } = useChatFilter()
  setFolder(id)
  contract.push('pools', { pools: [pool] })
  contract.answer('chat.create', () => ({ chatId: 'dev:tea:x' }))
  // The answer takes 300 ms, which leaves time to close the dialog and change the filter while the
  // request is under way.
  contract.delay('chat.create', 300)
  dialog.isOpen = true
  await page.getByTestId('chat-name-input').getByRole('textbox').fill('Tea')
  await userEvent.keyboard('{Enter}')
  dialog.isOpen = false
  // By the time the answer comes no folder is chosen, so the folder must have been remembered when
  // the chat was created.
  setAll()
  await until(() => expect(folders.userFolders[0]?.includedChatIds).toEqual(['dev:tea:x']))
})

it('creates a chat using only the keyboard, and keeps the form after a failure', async () => {
  contract.push('pools', { pools: [pool] })
  contract.answer('chat.create', () => ({ chatId: 'dev:tea:x' }))
  // Only the first request is refused, which falls into the narrow round of the loop. The wide
  // round succeeds at once.
  contract.refuse('chat.create', 'timeout', 1)
  for (const width of [390, 1280]) {
    await page.viewport(width, 800)
    dialog.isOpen = true
    const name = page.getByTestId('chat-name-input').getByRole('textbox')
    const slug = page.getByTestId('chat-slug-input').getByRole('textbox')
    await expect.element(name).toHaveFocus()
    await expect.element(page.getByTestId('create-chat-why')).toHaveTextContent('Name the chat')
    await userEvent.keyboard('Tea{Tab}')
    // Emptied first, so that the slug comes only from what is typed next and not from a
    // suggestion.
    await slug.fill('')
    await userEvent.keyboard('My_Tea!{Enter}')
    if (width === 390) {
      await expect.element(page.getByTestId('create-chat-error')).toHaveTextContent('No answer')
      await expect.element(name).toHaveValue('Tea')
      // Sends the kept form again without touching a field, so the focus must still be inside it.
      await userEvent.keyboard('{Enter}')
    }
    await until(() => expect(dialog.onCreated).toHaveBeenCalledWith('dev:tea:x'))
    // The dialog has to close by itself after a success, or the next round could not open it
    // again.
    await expect.element(name).not.toBeInTheDocument()
  }
  const asked = contract.asked.filter(({ name }) => name === 'chat.create')
  expect(asked.map(({ params }) => params)).toEqual(
    Array(3).fill(expect.objectContaining({ name: 'Tea', slug: 'mytea', poolSlug: 'dev' })),
  )
})
