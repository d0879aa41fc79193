/*
 * Mounts chat messages in a real browser and checks what a reader sees and can do: context menu,
 * details, replies, calls, files and the long-message reader. Before each test a new app is
 * mounted that draws the shared rows array beside the overlays and dialogs. A test adds messages
 * with show, acts through the page, and then checks the DOM or the calls recorded by the emitted
 * spy. Outside events are played by contract.push, by writes to the chatState caches and by rows
 * in the Dexie database. afterEach resets the state that the tests share, and a test that changes
 * member lists or file rows undoes that through onTestFinished.
 */
import '@ionic/vue/css/core.css'
import '@/styles/colours.css'
import { IonApp, IonicVue } from '@ionic/vue'
import { Dexie, RangeSet } from 'dexie'
import { getActivePinia } from 'pinia'
import { type App, createApp, h, nextTick, shallowReactive } from 'vue'
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import { setCurrentIdentity } from '@/account/current-user'
import { sleep } from '@/base/sleep'
import { until } from '../support/until'
import { page, userEvent } from 'vitest/browser'
import { createMemoryHistory, createRouter } from 'vue-router'
import type { MessageRow } from '@/chat/lists/chat-message-cache'
import { chatState } from '@/chat/chat-state'
import type { ViewValues } from '@/client/contract/types'
import { setCurrentNode } from '@/client/node/current-node'
import type { FileService } from '@/files/service/file-service'
import ConfirmDialogGlobal from '@/shell/dialogs/ConfirmDialogGlobal.vue'
import { db } from '@/storage/database'
import type { AvatarRow } from '@/storage/schema'
import type { FileRecord } from '@/stores/files/file-record'
import { clearFileAsked, markFileAsked } from '@/stores/files/asked-files'
import { fileStorePorts } from '@/stores/files/ports'
import type { FileRequest } from '@/views/messages/component-types'
import { provideMembershipPeriods } from '@/views/messages/calls/membership-periods'
import FileNotes from '@/views/messages/files/FileNotes.vue'
import FileSlots from '@/views/messages/files/FileSlots.vue'
import MessageItem from '@/views/messages/MessageItem.vue'
import { messageOverlay } from '@/views/messages/overlays/message-overlay'
import MessageOverlays from '@/views/messages/overlays/MessageOverlays.vue'
import { messageReader } from '@/views/messages/reader/message-reader'
import LongMessageReaderModal from '@/views/messages/reader/LongMessageReaderModal.vue'
import PinnedBar from '@/views/messages/timeline/floating/PinnedBar.vue'
import type { FakeContract } from '../support/fakes/contract'
import { fakeStores } from '../support/fakes/stores'
import { fileRow } from '../support/files/file-row'

/**
 * Builds a sent text message from boris in the chat tea. The overrides are spread last, so they
 * win over every default; a file message passes empty content and fileRefs. All rows share ts 1
 * and the local time 14:00 on 5 May 2026 (months count from 0) unless a test says otherwise.
 */
const row = (id: string, content: string, more: Partial<MessageRow> = {}): MessageRow => ({
  id,
  chatId: 'tea',
  senderAvatarId: 'boris',
  type: 'text',
  content,
  createdAt: new Date(2026, 4, 5, 14),
  ts: 1,
  status: 'sent',
  ...more,
})

/**
 * Holds just three fields, hence the cast. Tests for groups and direct chats spread it and replace
 * the type.
 */
const channel = { id: 'tea', title: 'Tea', type: 'channel' } as ViewValues['chats'][number]

/**
 * Shallow, so adding or removing an entry redraws the timeline, but changing a field inside a row
 * does not. Later changes to a message therefore go through the message list registry.
 */
const rows = shallowReactive<MessageRow[]>([])
/**
 * One spy takes the events of the items and the overlays. Its first argument names the event, so a
 * single list of calls also shows their order.
 */
const emitted = vi.fn()
/**
 * The memory history leaves the address of the test page alone, and the catch-all route lets any
 * path resolve, so a test can follow a link and read the path from currentRoute.
 */
const router = createRouter({
  history: createMemoryHistory(),
  routes: [{ path: '/:rest(.*)', component: { render: () => null } }],
})
let app: App
let contract: FakeContract

beforeEach(async () => {
  // A narrow, phone-sized page, against which the tests measure whether long content still fits
  // the bubble.
  await page.viewport(390, 844)
  const stores = fakeStores()
  contract = stores.contract
  const shared = {
    chatId: 'tea',
    currentUserId: 'anna',
    currentUserDid: 'anna',
    // The fallback wins over the id: ('boris', 'Boris') gives 'Boris', ('boris') gives 'boris',
    // and no arguments give an empty string.
    getUserName: (id?: string, fallback?: string) => fallback ?? id ?? '',
    getUserImage: () => undefined,
  }
  // Draws one row. The key ties the component to the message id, so removing the first row
  // unmounts that very item and leaves the next one in place. callWidget stays undefined for a
  // message without a call.
  const item = (message: MessageRow) =>
    h(MessageItem, {
      ...shared,
      key: message.id,
      message,
      messageVersion: 0,
      callWidget: message.call && { cid: message.call.cid, record: message.call, moves: [] },
      senderName: 'Boris',
      spacingClass: '',
      onScrollToMessage: (id: string) => emitted('jump', id),
    })
  // The overlays are siblings of the timeline, not children of an item, and report the user's
  // choice by message id. Each listener puts the event's short name in front of its arguments.
  const overlays = () =>
    h(MessageOverlays, {
      timeline: shared,
      onToggleReaction: (id: string, emoji: string) => emitted('react', id, emoji),
      onReply: ({ id, quote }) => emitted('reply', id, quote),
      onRequestEdit: (id: string, text: string) => emitted('edit', id, text),
      onDeleteMessage: (id: string) => emitted('delete', id),
    })
  // The tests look this box up by its class and compare its scrollWidth with its clientWidth to
  // detect content that sticks out sideways.
  const timeline = () =>
    h('div', { class: 'virtual-scroll-container', style: 'height: 100%; overflow: auto' }, [
      rows.map(item),
    ])
  app = createApp({
    setup() {
      provideMembershipPeriods('tea', () => true)
      // rows is read inside the slot function, that is, while rendering, so a later push or
      // removal draws the timeline again.
      return () =>
        h(IonApp, () => [h(ConfirmDialogGlobal), timeline(), overlays(), h(LongMessageReaderModal)])
    },
  })
  // Installing the Pinia also makes it the active one. The additional apps that some tests mount
  // get it from getActivePinia and so share these stores.
  app.use(IonicVue, { mode: 'ios' }).use(stores.pinia).use(router)
  app.mount(document.body.appendChild(document.createElement('main')))
})

afterEach(() => {
  // The overlay state lives outside the app, so an overlay left open by one test would otherwise
  // show up in the next.
  messageOverlay.value = undefined
  rows.length = 0
  // Unmount before the body is emptied, so that Vue takes down a DOM that is still intact.
  app.unmount()
  document.body.replaceChildren()
  chatState().messageListRegistry.clear()
  chatState().reactionCache.clear()
  // A picked emoji moves to the front of the reaction bar and is remembered in local storage; left
  // there, it would change the bar for later tests.
  localStorage.removeItem('kiv-recent-emoji')
  vi.restoreAllMocks()
  // The spy is created once for the whole file. Without clearing it, a test that compares the
  // complete list of calls would also see those of earlier tests.
  emitted.mockClear()
})

/**
 * Puts messages in both places that the app reads: rows decides what is drawn, and the registry is
 * where later edits and deletions are merged in. It adds to what is there already, and the
 * returned promise resolves once Vue has rendered the new rows.
 */
const show = (...more: MessageRow[]) => {
  rows.push(...more)
  chatState().messageListRegistry.getOrCreate('tea').merge(more)
  return nextTick()
}
const message = (id: string) => page.getByTestId(`message-${id}`)
/**
 * A locator looks its element up anew at each use, so it can be created here, before any menu
 * exists.
 */
const menu = page.getByTestId('context-menu')
const entry = (name: string) => page.getByTestId(`context-menu-${name}`)

it('offers only the permitted actions in the context menu, and emits them', async () => {
  await show(row('his', 'Tea?'), row('mine', 'Yes', { senderAvatarId: 'anna' }))
  await message('his').click({ button: 'right' })
  // The pattern is anchored at both ends and matches the joined labels of all entries, so an entry
  // too many fails just like a missing one. For another person's message there is no Edit, Reads
  // or Delete.
  await expect.element(menu).toHaveTextContent(/^ReplyCopyForwardSelectMore$/)
  // A right click on another message opens that message's menu.
  const { x, y } = message('mine').element().getBoundingClientRect()
  // The position is counted from the corner of the body, while the rectangle is relative to the
  // viewport; the two agree as long as the body starts at the viewport's origin.
  await userEvent.click(document.body, { button: 'right', position: { x: x + 4, y: y + 30 } })
  await expect.element(menu).toHaveTextContent(/^ReplyCopyForwardEditSelectReads \(0\)MoreDelete$/)
  await entry('edit').click()
  await expect.element(menu).not.toBeInTheDocument()

  await message('mine').click({ button: 'right' })
  await entry('delete').click()
  await page.getByTestId('message-delete-confirm').getByText('Delete', { exact: true }).click()
  // Comparing the whole list shows that the edit and the delete were each emitted once, in this
  // order, and that opening the menu on the other message emitted nothing.
  await until(() =>
    expect(emitted.mock.calls).toEqual([
      ['edit', 'mine', 'Yes'],
      ['delete', 'mine'],
    ]),
  )
})

it('copies the link under the pointer and quotes the selected text', async () => {
  // Replaced so that the test neither needs permission for the clipboard nor overwrites its
  // content.
  const copied = vi.spyOn(navigator.clipboard, 'writeText').mockResolvedValue()
  await show(row('link', 'https://kiv.example/tea'), row('his', 'Tea at five?'))
  await message('link').getByRole('link').click({ button: 'right' })
  await entry('copy-link').click()
  const text = message('his').getByTestId('msg-text')
  // The text is selected by script before the right click, since the quote is taken from the
  // selection. The whole text is selected here, so the third argument of the reply is the full
  // sentence.
  getSelection()!.selectAllChildren(text.element())
  await text.click({ button: 'right' })
  await entry('quote').click()
  expect(copied).toHaveBeenCalledWith('https://kiv.example/tea')
  expect(emitted).toHaveBeenCalledWith('reply', 'his', 'Tea at five?')
})

// The row carries the quote 'Tea', which belongs to the message it answers. A reply to this row
// must be emitted with undefined as its quote, or words of 'his' would be passed off as words of
// 'hers'.
it('does not take over the quote of a message that is itself a reply', async () => {
  await show(row('his', 'Tea at five?'), row('hers', 'Yes', { replyToId: 'his', quote: 'Tea' }))
  await message('hers').click({ button: 'right' })
  await entry('reply').click()
  expect(emitted).toHaveBeenCalledWith('reply', 'hers', undefined)
})

it('operates the context menu by keyboard and restores the focus afterwards', async () => {
  await show(row('his', 'Tea?'))
  message('his').element().focus()
  await userEvent.keyboard('{Enter}')
  // Each key goes to whatever has the focus, so the test waits for the focus to arrive before it
  // presses the next one.
  await expect.element(entry('reply')).toHaveFocus()
  await userEvent.keyboard('{ArrowDown}')
  await expect.element(entry('copy')).toHaveFocus()
  await userEvent.keyboard('{Escape}')
  await expect.element(message('his')).toHaveFocus()
  // This works only because Escape has given the focus back to the message: Enter then opens the
  // menu a second time.
  await userEvent.keyboard('{Enter}')
  await expect.element(entry('reply')).toHaveFocus()
  await userEvent.keyboard('{Enter}')
  expect(emitted).toHaveBeenCalledWith('reply', 'his', undefined)
})

it('picks a reaction from the emoji panel by keyboard, and offers it first next time', async () => {
  await show(row('his', 'Tea?'))
  message('his').element().focus()
  await userEvent.keyboard('{Enter}')
  await expect.element(entry('reply')).toHaveFocus()
  // From the first entry, ArrowLeft moves to the control that opens the emoji panel, and Enter
  // presses it.
  await userEvent.keyboard('{ArrowLeft}{Enter}')
  await expect.element(page.getByTestId('reaction-picker-panel')).toBeVisible()
  await userEvent.keyboard('{ArrowDown}{ArrowLeft}{Enter}')
  expect(emitted).toHaveBeenCalledWith('react', 'his', '😅')
  await message('his').click({ button: 'right' })
  // The emoji just picked now leads the bar, ahead of four others. The anchors make sure that it
  // is listed once and that nothing follows.
  await expect.element(page.getByRole('toolbar')).toHaveTextContent(/^😅\s*👍\s*❤️\s*😂\s*😮$/)
})

it('keeps the menu open when its row is unmounted', async () => {
  await show(row('his', 'Tea?'))
  await message('his').click({ button: 'right' })
  // Removes the item from which the menu was opened. The menu belongs to the overlays beside the
  // timeline, so it has to stay and still know the id it replies to.
  rows.length = 0
  await entry('reply').click()
  expect(emitted).toHaveBeenCalledWith('reply', 'his', undefined)
})

it('keeps absurd forward origins and reactions small and inside the bubble', async () => {
  const huge = 'W'.repeat(2_000_000)
  // Three extremes: no origin data at all; an id of two million characters with an invalid date,
  // which date formatters reject by throwing; and equally long names with the greatest time that a
  // Date can hold, 8.64e15 ms.
  const origins = [
    {},
    { originalSenderId: huge, originalTimestamp: new Date(Number.NaN) },
    { originalSenderName: huge, originalChatName: huge, originalTimestamp: new Date(8.64e15) },
  ]
  // Each reaction begins with its own number, so cutting it to 5000 characters still leaves 50
  // different ones, all on the message '0'.
  for (let at = 0; at < 50; at++)
    chatState().reactionCache.addReaction('0', `${at}${huge}`.slice(0, 5000), 'boris', '', 'tea')
  await show(
    ...origins.map((forwardedFrom, at) => row(`${at}`, 'Tea?', { type: 'forward', forwardedFrom })),
  )
  const timeline = document.querySelector('.virtual-scroll-container')!
  expect(page.getByTestId('msg-text').elements()).toHaveLength(3)
  // Of the 50 reactions 40 get a badge, and the remaining 10 are summed up as '+10'.
  expect(page.getByTestId(/^reaction-badge-/).elements()).toHaveLength(40)
  await expect.element(page.getByTestId('reaction-overflow')).toHaveTextContent('+10')
  // The limit covers all three bubbles together with the badges. A single name or reaction put
  // into the DOM at full length would break it, even if CSS hid the excess.
  expect(timeline.textContent.length).toBeLessThan(2000)
  expect(timeline.scrollWidth).toBe(timeline.clientWidth)
})

it('goes on to the next pin once a message has lost its only file, since nobody could unpin it', async () => {
  const creator = { did: 'did:anna', avatarId: 'anna', hotPublicKey: '', joinedAt: new Date() }
  // The contract can be given a function, which builds the answer from the request. Here it makes
  // anna, the author of both pins, the creator of the chat.
  contract.push('members', () => ({
    chatId: 'tea',
    active: [{ ...creator, isCreator: true }],
    former: [],
    loaded: true,
  }))
  const author = { id: 'did:anna', name: 'Anna' }
  const pin = (id: string, t: number) => ({ key: `msg:${id}`, state: { t }, ts: t, author })
  // The answer repeats chat, owner and name from the request. The photo is pinned at 2 and the
  // text at 1, so the later pin, the photo, is the one that the bar shows first.
  contract.push('collection', ({ chat, owner, name }) => ({
    chatId: chat,
    owner,
    name,
    values: [pin('photo', 2), pin('text', 1)],
  }))
  await db.fileMetadata.put(fileRow({ id: 'photo.jpg', chatId: 'tea', senderDid: 'boris' }))
  onTestFinished(() => db.fileMetadata.delete('photo.jpg'))
  await show(row('photo', '', { fileRefs: ['photo.jpg'] }), row('text', 'Tea at five'))
  // The bar is not part of the timeline app, so it is mounted as an app of its own on the same
  // Pinia.
  const bar = createApp(() => h(PinnedBar, { chatId: 'tea' }))
  bar.use(getActivePinia()!).mount(document.body.appendChild(document.createElement('div')))
  onTestFinished(() => bar.unmount())
  await expect.element(page.getByTestId('pinned-bar')).toHaveTextContent('Pinned attachment')
  // Marking the file as deleted is the only change: both pins and both messages stay as they were.
  // The bar has to notice the write to the database by itself and pass on to the text.
  await db.fileMetadata.update('photo.jpg', { isDeleted: true })
  await expect.element(page.getByTestId('pinned-bar')).toHaveTextContent('Tea at five')
})

it('does not call a post unread in a channel, whose readers do not say what they have read', async () => {
  contract.push('chats', [channel])
  await show(row('mine', 'Tea is ready', { senderAvatarId: 'anna' }))
  await message('mine').getByTestId('msg-time').click()
  await expect
    .element(page.getByTestId('message-details-readers'))
    .toHaveTextContent('In channels, only co-authors are shown')
})

it('does not call a message unread in a chat whose creator has switched read receipts off', async () => {
  contract.push('chats', [{ ...channel, type: 'group', readReceipts: false }])
  await show(row('mine', 'Tea is ready', { senderAvatarId: 'anna' }))
  await message('mine').click({ button: 'right' })
  // The first test finds 'Reads (0)' between Select and More for such a message; here the entry is
  // missing altogether, as a count of zero would be misleading.
  await expect.element(menu).toHaveTextContent(/^ReplyCopyForwardEditSelectMoreDelete$/)
  await userEvent.keyboard('{Escape}')
  await message('mine').getByTestId('msg-time').click()
  // Waits for the dialog's content first. Without this line the next check would also pass while
  // the dialog has not opened yet.
  await expect.element(page.getByTestId('message-details')).toHaveTextContent('Message ID')
  await expect.element(page.getByTestId('message-details-readers')).not.toBeInTheDocument()
})

it('does not call a message unread by a blocked person, whose receipts are not opened', async () => {
  // Ben is the other side of this direct chat and is also on the block list. Unlike a chat without
  // receipts, the details keep their section on readers and give the reason there.
  contract.push('chats', [{ ...channel, type: 'direct', peer: 'ben' }])
  contract.push('blocked', { blocked: [{ did: 'ben', ts: 1 }] })
  onTestFinished(() => contract.push('blocked', { blocked: [] }))
  await show(row('mine', 'Tea is ready', { senderAvatarId: 'anna' }))
  await message('mine').click({ button: 'right' })
  await expect.element(menu).toHaveTextContent(/^ReplyCopyForwardEditSelectMoreDelete$/)
  await userEvent.keyboard('{Escape}')
  await message('mine').getByTestId('msg-time').click()
  const readers = page.getByTestId('message-details-readers')
  await expect.element(readers).toHaveTextContent('Not shown for blocked people')
})

it("names the readers of others' messages only in chats whose receipts reach everybody", async () => {
  const { receiptCache } = chatState()
  onTestFinished(() => receiptCache.clear())
  // The receipt stays in the cache during the whole test. What changes is the chat: with basic
  // encryption the menu counts it, with enhanced encryption the entry goes away, even while the
  // menu is open.
  receiptCache.addReceipt('his', 'anna', 'Anna', new Date(), 'tea')
  contract.push('chats', [{ ...channel, type: 'group', encryptionMode: 'basic' }])
  await show(row('his', 'Tea?'))
  await message('his').click({ button: 'right' })
  await expect.element(menu).toHaveTextContent(/^ReplyCopyForwardSelectReads \(1\)More$/)
  contract.push('chats', [{ ...channel, type: 'group', encryptionMode: 'enhanced' }])
  await expect.element(menu).toHaveTextContent(/^ReplyCopyForwardSelectMore$/)
  await userEvent.keyboard('{Escape}')
  await message('his').getByTestId('msg-time').click()
  await expect.element(page.getByTestId('message-details')).toHaveTextContent('Message ID')
  await expect.element(page.getByTestId('message-details-readers')).not.toBeInTheDocument()
})

it('does not say in the menu that nobody has read a message of a large group, where nobody tells', async () => {
  const { membershipCache } = chatState()
  onTestFinished(() => void membershipCache.delete('tea'))
  // 101 members are enough for the chat to count as large. Compare the first test, where no member
  // list is set and the same kind of message offers 'Reads (0)'.
  const members = Array.from({ length: 101 }, (_, at) => ({ did: `did:${at}`, name: 'Boris' }))
  membershipCache.showMembers(
    'tea',
    members.map((member) => ({ ...member, joinedAt: new Date(), roles: ['member'] })),
  )
  await show(row('mine', 'Tea is ready', { senderAvatarId: 'anna' }))
  await message('mine').click({ button: 'right' })
  await expect.element(menu).toHaveTextContent(/^ReplyCopyForwardEditSelectMoreDelete$/)
})

it("tells by the relay's clock when a message was edited", async () => {
  const lastEditedAt = new Date(2026, 4, 5, 16)
  // The offset is in microseconds and is subtracted: 3600e6 µs are one hour, so an edit stamped
  // 16:00 is shown as 15:00:00.
  await show(row('his', 'Tea?', { isEdited: true, lastEditedAt, editClockOffset: 3600e6 }))
  await message('his').getByTestId('msg-time').click()
  await expect.element(page.getByTestId('message-details')).toHaveTextContent('15:00:00')
})

it('names the kind of files that a message carries in its details', async () => {
  const files = { voice: 'audio/webm', song: 'audio/mpeg', photo: 'image/png', clip: 'video/mp4' }
  // The recording and the song are both audio by their MIME type. This note in the file's info is
  // what sets the voice message apart.
  const info = [{ t: 'rec', v: { kind: 'voice' } }]
  await db.fileMetadata.bulkPut(
    Object.entries(files).map(([id, mime]) =>
      fileRow({ id, chatId: 'tea', senderDid: 'boris', mime, ...(id === 'voice' && { info }) }),
    ),
  )
  onTestFinished(() => db.fileMetadata.clear())
  // Each key serves both as the id of the message and as the label expected in its details. The
  // album mixes an image and a video.
  const kinds = { 'voice message': ['voice'], audio: ['song'], album: ['photo', 'clip'] }
  await show(...Object.entries(kinds).map(([id, fileRefs]) => row(id, 'Listen', { fileRefs })))
  for (const kind of Object.keys(kinds)) {
    await message(kind).getByTestId('msg-time').click()
    const details = expect.element(page.getByTestId('message-details'))
    // The dialog's text is joined without spaces, so the neighbouring labels on both sides pin
    // down the complete value: 'audio' would not pass for 'audio message'.
    await details.toHaveTextContent(`Type${kind}Message ID`)
    // The dialog is filled before it is shown, and Escape closes only what is shown.
    await details.toBeVisible()
    await userEvent.keyboard('{Escape}')
  }
})

it("blurs a blocked person's message, and hides its words in a reply and their name in a forward", async () => {
  contract.push('blocked', { blocked: [{ did: 'boris', ts: 1 }] })
  // Answers requests for stored messages with 'his', the message to which a reply is added further
  // down.
  contract.push('timeline', ({ chat }) => ({
    chatId: chat,
    messages: [row('his', 'Tea?')],
    hasOlder: false,
    hasNewer: false,
  }))
  const forwardedFrom = { originalSenderId: 'boris', originalSenderName: 'Boris' }
  await show(
    row('his', 'Tea?'),
    row('copy', 'Tea?', { senderAvatarId: 'clara', type: 'forward', forwardedFrom }),
  )
  await expect.element(page.getByTestId('forward-sender')).toHaveTextContent('Blocked-boris')
  const filters = page
    .getByTestId('msg-text')
    .elements()
    .map((text) => getComputedStyle(text).filter)
  // In the order of the rows: the message of the blocked boris is blurred, while the copy
  // forwarded by clara stays readable and hides just the name of its origin.
  expect(filters).toEqual(['blur(6px)', 'none'])
  contract.push('blocked', { blocked: [] })
  await expect.element(page.getByTestId('forward-sender')).toHaveTextContent('Boris')

  contract.push('blocked', { blocked: [{ did: 'boris', ts: 2 }] })
  // The reply is by clara, who is not blocked, yet its quote 'Tea' holds boris's words. It has to
  // disappear while he is blocked and come back, without a reload, once he is not.
  await show(row('yes', 'Yes', { senderAvatarId: 'clara', replyToId: 'his', quote: 'Tea' }))
  await expect.element(message('yes')).toHaveTextContent('Message of a blocked person')
  await expect.element(message('yes')).not.toHaveTextContent('Tea')
  contract.push('blocked', { blocked: [] })
  await expect.element(message('yes')).toHaveTextContent('Tea')
})

it('opens the menu on a long press, unless the finger moves or the message is removed', async () => {
  vi.spyOn(navigator, 'vibrate').mockReturnValue(true)
  await show(row('his', 'Tea?'), row('next', 'Now?'))
  // Sends a touch event made by hand, by default to 'next', since 'his' is removed during the
  // test. The event must be cancelable, or preventDefault would have no effect and
  // defaultPrevented would stay false. It is returned so that the caller can read that flag.
  const touch = (type: string, id = 'next') => {
    const target = message(id).element()
    const touches = [new Touch({ identifier: 1, target, clientX: 50, clientY: 60 })]
    const event = new TouchEvent(type, { touches, bubbles: true, cancelable: true })
    target.dispatchEvent(event)
    return event
  }
  // Must stay longer than the time a press needs to open the menu; otherwise the check for no menu
  // would pass simply because it came too early.
  const pause = () => sleep(600)

  touch('touchstart')
  touch('touchmove')
  await pause()
  touch('touchstart', 'his')
  // Takes 'his' away in the middle of the press. The press that is still running must not open a
  // menu for a message that has gone.
  rows.shift()
  await nextTick()
  await pause()
  // One look without retrying is enough, as both pauses are over: neither the moved finger nor the
  // removed message has opened anything.
  expect(menu.query()).toBeNull()

  touch('touchstart')
  await expect.element(menu).toBeVisible()
  // Lifting the finger must not click the menu item under it.
  expect(touch('touchend').defaultPrevented).toBe(true)
})

it('fetches and shows a replied-to message that is not in the loaded list, until it is deleted', async () => {
  let old = row('old', 'Tea?')
  // Only a request around 'old' finds that message. For 'lost' the answer holds another message,
  // which must not be taken for the one sought, so that reply says 'Message unavailable'. The
  // function reads the variable old at each request, so assigning it later changes the answers
  // that follow.
  contract.push('timeline', ({ chat, around }) => ({
    chatId: chat,
    messages: around === 'old' ? [old] : [row('newest', 'Bye')],
    hasOlder: false,
    hasNewer: false,
  }))
  await show(row('yes', 'Yes', { replyToId: 'old' }), row('no', 'No', { replyToId: 'lost' }))
  await expect.element(message('yes')).toHaveTextContent('Tea?')
  await expect.element(message('no')).toHaveTextContent('Message unavailable')
  await page.getByTestId('reply-quote-jump').click()
  // The jump carries the id of the message replied to, not that of the reply.
  expect(emitted).toHaveBeenCalledWith('jump', 'old')

  old = { ...old, isDeleted: true }
  // Assigning the variable tells nobody. Firing Dexie's change event for the key 'old' in
  // messagesView has the same effect on observers as a write to that row, so the reply fetches the
  // message again and finds it deleted.
  Dexie.on.storagemutated.fire({ 'idb://ChatDB/messagesView/': new RangeSet().addKey('old') })
  await expect.element(message('yes')).toHaveTextContent('Deleted message')
})

it('calls a replied-to message deleted once all its files are', async () => {
  await db.fileMetadata.put(fileRow({ id: 'photo.jpg', chatId: 'tea', senderDid: 'boris' }))
  onTestFinished(() => db.fileMetadata.delete('photo.jpg'))
  // The row itself is not marked as deleted at any point. That it counts as deleted follows from
  // the state of its single file in the database.
  const photo = row('photo', '', { fileRefs: ['photo.jpg'] })
  await show(photo, row('nice', 'Nice!', { replyToId: 'photo' }))
  await expect.element(message('nice')).toHaveTextContent('File')
  await expect.element(page.getByTestId('reply-quote-jump')).toBeVisible()
  await db.fileMetadata.update('photo.jpg', { isDeleted: true })
  await expect.element(message('nice')).toHaveTextContent('Deleted message')
  // Can be checked at once, because the line before has already waited for the new state of the
  // reply. A deleted message offers nothing to jump to.
  expect(page.getByTestId('reply-quote-jump').query()).toBeNull()
})

it('follows a replied-to message that lies in a local node', async () => {
  // Adds to the fake client what a node's connection needs besides: a hook for reopening that
  // returns its own unsubscribe function, a close without effect, and a check that always finds
  // the link alive.
  const link = { onReopen: () => () => {}, close() {}, checkLink: async () => 'alive' as const }
  setCurrentNode({ ...contract.client, ...link }, null)
  onTestFinished(() => setCurrentNode(null, null))
  // Each call replaces the answer for the timeline. The second one, with the new text, must reach
  // the reply although no database event is fired here.
  const tell = (content: string) =>
    contract.push('timeline', ({ chat }) => ({
      chatId: chat,
      messages: [row('followed', content)],
      hasOlder: false,
      hasNewer: false,
    }))
  tell('Tea at five')
  await show(row('yes', 'Yes', { replyToId: 'followed' }))
  await expect.element(message('yes')).toHaveTextContent('Tea at five')
  tell('Tea at six')
  await expect.element(message('yes')).toHaveTextContent('Tea at six')
})

it('renders only the start of a very long text until it is expanded', async () => {
  const line = 'All the words of a very long letter.\n'
  // One line has 37 characters, so the book has 3,145,000 and the letter 37,000. Both have to
  // start out with at most 2100 characters in the DOM.
  await show(row('book', line.repeat(85_000)), row('letter', line.repeat(1000)))
  const shown = (id: string) => message(id).getByTestId('msg-text').element().textContent
  expect(shown('book').length).toBeLessThan(2101)
  await message('letter').getByText('Expand').click()
  // Compares inside the poll, so that a failure reports false instead of printing two texts of
  // 37,000 characters.
  await expect.poll(() => shown('letter') === line.repeat(1000)).toBe(true)
  await message('letter').getByText('Collapse').click()
  await expect.poll(() => shown('letter').length).toBeLessThan(2101)
})

it('keeps long words inside the bubble, shows HTML as text and opens invite links in the app', async () => {
  const markup =
    '<img src=x onerror="alert(1)"> javascript:alert(1) https://kiv.example/join/tea?it=1'
  await show(
    row('word', 'a'.repeat(10_000).slice(0, 2000)),
    row('markup', markup),
    row('rtl', 'שלום'),
  )
  await expect.element(message('markup')).toHaveTextContent('<img src=x onerror="alert(1)">')
  const timeline = document.querySelector('.virtual-scroll-container')!
  expect(timeline.scrollWidth).toBe(timeline.clientWidth)
  // Exactly one element may match: the link to the invite. The img tag has stayed text, and the
  // 'javascript:' part has not become a link.
  expect(document.querySelectorAll('.virtual-scroll-container :is(img, a)')).toHaveLength(1)
  await message('markup').getByRole('link').click()
  // The click changes the route inside the app. Path and query are kept, and the host is dropped.
  await expect.poll(() => router.currentRoute.value.fullPath).toBe('/join/tea?it=1')
})

it('keeps the number of a list item on one line, even if all items are short', async () => {
  await show(row('list', '9. Tea\n10. Rum\n100. Ice', { format: 'md' }))
  const items = [...message('list').element().querySelectorAll('li')]
  const heights = items.map((item) => item.getBoundingClientRect().height)
  // The numbers 9, 10 and 100 differ in width; if one of them wrapped, its item would be taller
  // than the first. The expected array also fixes the count of items at three.
  expect(heights).toEqual([heights[0], heights[0], heights[0]])
})

it('does not tell of missed calls those who were not called', async () => {
  const { membershipCache } = chatState()
  onTestFinished(() => void membershipCache.delete('tea'))
  const joinedAt = new Date(2026, 4, 5, 14)
  // Anna joins at 14:00. The calls begin at 13:55 and 14:05, and boris is the only participant in
  // both, so whether she missed one depends on whether she was a member at that time.
  membershipCache.showMembers('tea', [{ did: 'anna', name: 'Anna', joinedAt, roles: ['member'] }])
  const call = (id: string, minutes: number) => {
    const startedAt = Number(joinedAt) + minutes * 60_000
    const facts = { cid: id, chatId: 'tea', media: 'audio' as const, startedAt, durationSec: 45 }
    const record = { ...facts, initiator: 'boris', participants: ['boris'] }
    return row(id, '', { type: 'call', call: record })
  }
  await show(call('earlier', -5), call('later', 5))
  await expect.element(message('earlier')).toHaveTextContent(/^Unanswered call/)
  await expect.element(message('later')).toHaveTextContent(/^Missed call from/)
  // They had been in the chat before, and this time joined only some time after they were invited.
  const stay = { did: 'anna', name: 'Anna', isCreator: false }
  const at = (minutes: number) => new Date(Number(joinedAt) + minutes * 60_000)
  // Two stays, from 13:51 to 13:57 and from 14:07 on. The call at 13:55 falls into the first, and
  // the one at 14:05 into the gap between them, so both labels swap. Loaded periods thus count for
  // more than the join date in the member cache.
  const periods = [
    { ...stay, from: at(-9), to: at(-3) },
    { ...stay, from: at(7) },
  ]
  contract.push('periods', { chatId: 'tea', loaded: true, periods })
  await expect.element(message('earlier')).toHaveTextContent(/^Missed call from/)
  await expect.element(message('later')).toHaveTextContent(/^Unanswered call/)
  // With a single stay from 14:00 on, the call at 14:05 is a missed one again. This is the
  // starting point for the change to a channel below.
  contract.push('periods', { chatId: 'tea', loaded: true, periods: [{ ...stay, from: at(0) }] })
  await expect.element(message('later')).toHaveTextContent(/^Missed call from/)
  // Nobody calls the readers of a channel.
  contract.push('chats', [channel])
  await expect.element(message('later')).toHaveTextContent(/^Unanswered call/)
})

it('names the day on which a call began if it ended on another', async () => {
  const call = (id: string, startedAt: Date, createdAt: Date) => {
    const facts = { cid: id, chatId: 'tea', media: 'audio' as const, initiator: 'boris' }
    const people = { participants: ['boris', 'anna'] }
    const record = { ...facts, ...people, startedAt: Number(startedAt), durationSec: 120 }
    return row(id, '', { type: 'call', call: record, createdAt })
  }
  // The first call runs from Tuesday 23:59 to 00:01, so its start needs the weekday. The second
  // begins and ends on the same day, and the plain time is enough. createdAt is when the call
  // ended, startedAt plus 120 seconds.
  await show(
    call('late', new Date(2026, 4, 5, 23, 59), new Date(2026, 4, 6, 0, 1)),
    call('early', new Date(2026, 4, 6, 0, 5), new Date(2026, 4, 6, 0, 7)),
  )
  await expect.element(message('late').getByRole('time')).toHaveTextContent(/^Tue 23:59$/)
  await expect.element(message('early').getByRole('time')).toHaveTextContent(/^00:05$/)
})

it('does not tell a former member that a call goes on', async () => {
  const { membershipCache } = chatState()
  onTestFinished(() => void membershipCache.delete('tea'))
  const anna = { did: 'anna', name: 'Anna', joinedAt: new Date(2026, 4, 5), roles: ['member'] }
  membershipCache.showMembers('tea', [anna])
  // There is no durationSec, which leaves the call open, and it begins now, so it counts as in
  // progress.
  const facts = { cid: 'call', chatId: 'tea', media: 'audio' as const, startedAt: Date.now() }
  const record = { ...facts, initiator: 'boris', participants: ['boris', 'anna'] }
  await show(row('call', '', { type: 'call', call: record, createdAt: new Date(record.startedAt) }))
  await expect.element(message('call')).toHaveTextContent(/^Call in progress/)
  membershipCache.showMembers('tea', [{ ...anna, isFormer: true }])
  // Once she is a former member, the label 'Call' is followed directly by the digits of the time,
  // with no word on whether the call goes on.
  await expect.element(message('call')).toHaveTextContent(/^Call\d/)
})

it('does not claim that a former co-author is still calling, or has dropped out of a call', async () => {
  contract.push('chats', [channel])
  const { membershipCache } = chatState()
  onTestFinished(() => void membershipCache.delete('tea'))
  // Clara stays an admin throughout and only the role of boris varies. In a channel, turning him
  // from admin into a plain member makes him a former co-author.
  const authors = (boris: string) =>
    Object.entries({ boris, clara: 'admin' }).map(([did, role]) => {
      return { did, name: did, joinedAt: new Date(2026, 4, 5), roles: [role] }
    })
  membershipCache.showMembers('tea', authors('admin'))
  const call = (cid: string, participants: string[]) => {
    // Calls of the future do not end by themselves during the test.
    const startedAt = Date.now() + 3_600_000
    const facts = { cid, chatId: 'tea', media: 'audio' as const, startedAt }
    const record = { ...facts, initiator: participants[0]!, participants, spots: participants }
    return row(cid, '', { type: 'call', call: record, createdAt: new Date(startedAt) })
  }
  await show(call('rings', ['boris']), call('answered', ['clara', 'boris']))
  await expect.element(message('rings')).toHaveTextContent(/^Call in progress/)
  await expect.element(message('answered')).toHaveTextContent(/clara, boris$/)
  // Changes nothing but the role of boris; both call records stay the same. 'rings' has nobody
  // else in it and becomes unanswered, while 'answered' goes on with clara as the only name left.
  membershipCache.showMembers('tea', authors('member'))
  await expect.element(message('rings')).toHaveTextContent(/^Unanswered call/)
  await expect.element(message('answered')).toHaveTextContent(/^Call in progress.*clara$/)
})

it('shows an edited or deleted message as pending until the others can know of the change', async () => {
  const own = { senderAvatarId: 'anna' }
  await show(row('mine', 'Tea', own), row('gone', 'oops', { ...own, isDeleted: true }))
  const { unsentChanges } = chatState()
  for (const id of ['mine', 'gone']) {
    await expect.element(message(id)).toHaveAttribute('data-status', 'sent')
    // A change is added under the message's id together with a key of its own, and is removed by
    // that key alone. The row keeps its status 'sent' all along, so the 'pending' on the page
    // comes from this cache.
    unsentChanges.add(id, `change of ${id}`)
    await expect.element(message(id).getByRole('img', { name: 'pending' })).toBeVisible()
    await expect.element(message(id)).toHaveAttribute('data-status', 'pending')
    unsentChanges.remove(`change of ${id}`)
    await expect.element(message(id)).toHaveAttribute('data-status', 'sent')
    // The attribute above has already been awaited, so the icon can be checked without retrying.
    expect(message(id).getByRole('img', { name: 'pending' }).elements()).toEqual([])
  }
})

it('says that a channel refuses what a former co-author has not sent yet, and lets them delete it', async () => {
  contract.push('chats', [channel])
  const { membershipCache } = chatState()
  setCurrentIdentity({ id: 'anna', did: 'anna' } as AvatarRow)
  onTestFinished(() => {
    setCurrentIdentity(null)
    void membershipCache.delete('tea')
  })
  const anna = { did: 'anna', name: 'Anna', joinedAt: new Date(2026, 4, 5), roles: ['admin'] }
  membershipCache.showMembers('tea', [anna])
  await show(row('mine', 'Tea', { senderAvatarId: 'anna', status: 'pending' }))
  await expect.element(message('mine').getByRole('img', { name: 'pending' })).toBeVisible()
  // The message is still pending, but anna is no longer an admin. The clock gives way to the note
  // that only admins may post, and Reply and Edit leave the menu while Delete remains.
  membershipCache.showMembers('tea', [{ ...anna, roles: ['member'] }])
  await expect.element(message('mine').getByRole('img', { name: 'Only admin' })).toBeVisible()
  await message('mine').click({ button: 'right' })
  await expect.element(menu).toHaveTextContent(/^CopyForwardSelectMoreDelete$/)
  await userEvent.keyboard('{Escape}')
  await message('mine').getByTestId('msg-time').click()
  await expect.element(page.getByTestId('message-details')).toHaveTextContent('Only administrators')
})

it('lets a removed member delete only what was not sent', async () => {
  contract.push('chats', [{ ...channel, type: 'group', isRemoved: true }])
  setCurrentIdentity({ id: 'anna', did: 'anna' } as AvatarRow)
  onTestFinished(() => setCurrentIdentity(null))
  const mine = { senderAvatarId: 'anna' }
  await show(row('sent', 'Tea', mine), row('waits', 'Tea?', { ...mine, status: 'pending' }))
  await message('waits').click({ button: 'right' })
  await expect.element(entry('delete')).toBeVisible()
  await userEvent.keyboard('{Escape}')
  await message('sent').click({ button: 'right' })
  // Waits until the menu is open, as the absence of Delete proves nothing before that.
  await expect.element(entry('copy')).toBeVisible()
  expect(entry('delete').elements()).toEqual([])
})

it('closes the reader when its message is deleted, but shows one that was deleted before', async () => {
  const long = row('long', 'A long story. '.repeat(400))
  // Has an id of its own, so deleting the long message does not touch it.
  const deleted = { ...long, id: 'deleted', isDeleted: true }
  const reader = page.getByTestId('message-reader')
  await show(long, deleted)
  await message('long').getByTestId('msg-open-reader').click()
  await expect.element(reader).toBeVisible()
  chatState()
    .messageListRegistry.getOrCreate('tea')
    .merge([{ ...long, isDeleted: true }])
  await expect.element(reader).not.toBeVisible()
  // Opened directly, with the content passed in. The reader closes when a message becomes deleted
  // while it is open, not because it already was.
  messageReader.open({ row: deleted, content: 'Oops', senderName: 'Boris', createdAt: undefined })
  await expect.element(reader.getByText('Oops')).toBeVisible()
  // The reader's state lives outside the app and is not reset in afterEach, so the test closes it.
  messageReader.close()
})

it('shows the new text in the open reader when a message is edited, at the same place', async () => {
  const text = 'A long story.\n\n'.repeat(400)
  // Both ways of drawing are tried: plain text stands directly in the scroller, while Markdown is
  // drawn in an iframe.
  for (const format of [undefined, 'md'] as const) {
    const long = row(`long-${format}`, text, { ...(format && { format }) })
    await show(long)
    await message(long.id).getByTestId('msg-open-reader').click()
    const box = page.getByTestId('reader-scroller')
    // Wait until the text is laid out. In a box that is still short, the browser would cut a
    // scrollTop of 3000 down to the greatest possible value.
    await until(() => expect(box.element().scrollHeight).toBeGreaterThan(5000))
    box.element().scrollTop = 3000
    await until(() => expect(box.element().scrollTop).toBe(3000))
    await nextTick()
    const before = page.getByTestId('reader-frame').query()
    chatState()
      .messageListRegistry.getOrCreate('tea')
      .merge([{ ...long, content: text.replaceAll('story', 'tale') }])
    // An iframe's text is not part of the outer textContent, so the Markdown case reads srcdoc;
    // without an iframe the plain text is used.
    const shown = () => box.element().querySelector('iframe')?.srcdoc ?? box.element().textContent
    await until(() => expect(shown()).toContain('A long tale.'))
    // For Markdown an edit brings a new frame element. The position has to be measured after the
    // swap, since the old frame would show the old position anyway.
    if (format) await until(() => expect(page.getByTestId('reader-frame').query()).not.toBe(before))
    // Leaves time for a late jump to the top to happen, so that the next line would catch it.
    await sleep(500)
    // Allows for 100 pixels, because the new word is shorter and the text may wrap a little
    // differently.
    expect(box.element().scrollTop).toBeGreaterThan(2900)
    messageReader.close()
    await expect.element(page.getByTestId('message-reader')).not.toBeVisible()
  }
})

it('closes the list of who gave a reaction when the last of them takes it back', async () => {
  await show(row('his', 'Tea?'))
  chatState().reactionCache.addReaction('his', '👍', 'anna', '', 'tea')
  await page.getByTestId('reaction-badge-👍').click({ button: 'right' })
  await expect.element(page.getByTestId('reaction-details')).toBeVisible()
  chatState().reactionCache.removeReaction('his', '👍', 'anna')
  await expect.element(page.getByTestId('reaction-details')).not.toBeInTheDocument()
})

/**
 * Mounts the notes on an element that is not attached to the page, so callers check textContent
 * and not visibility. The record is handed over as it is; a caller that wants to change it later
 * has to make it reactive first.
 */
function showNotes(record: FileRecord): HTMLElement {
  const root = document.createElement('div')
  const notes = createApp(() => h(FileNotes, { record })).use(getActivePinia()!)
  notes.mount(root)
  onTestFinished(() => notes.unmount())
  return root
}

it('does not say that nobody has a file while this device is offline', async () => {
  const stored = { id: 'photo', mime: 'image/png', size: 5 }
  const record = { ...stored, downloadStatus: 'none', downloadStalled: 'no-answer' } as FileRecord
  const root = showNotes(record)
  expect(root.textContent).toContain('Nobody online has this file')
  dispatchEvent(new Event('offline'))
  await nextTick()
  expect(root.textContent).toBe('')
  dispatchEvent(new Event('online'))
  await nextTick()
  // Right after coming back online the note stays away, as nobody has had a chance to answer yet.
  // It returns after a while, which the next line waits for.
  expect(root.textContent).toBe('')
  await until(() => expect(root.textContent).toContain('Nobody online has this file'))
  // The network is up, but no relay can be reached.
  contract.push('connection', { online: false, relays: [] })
  await until(() => expect(root.textContent).toBe(''))
})

it('goes on searching for a file that the user asked for, until the busy sender has had time', async () => {
  const stored = { id: 'report', mime: 'application/pdf', size: 5, createdAt: new Date() }
  // Reactive, so that the Object.assign below reaches the mounted notes.
  const record = shallowReactive({ ...stored, downloadStatus: 'none' } as FileRecord)
  const root = showNotes(record)
  markFileAsked(record.id)
  await until(() => expect(root.textContent).toContain('Looking for someone'))
  Object.assign(record, { downloadStalled: 'waiting-sender' })
  clearFileAsked(record.id)
  await nextTick()
  // The request is over and the record already says that the sender is awaited, yet the search
  // goes on for a while. Checking after one tick proves that the note does not switch at once.
  expect(root.textContent).toContain('Looking for someone')
  await until(() => expect(root.textContent).toContain('Waiting for the sender'))
  expect(root.textContent).not.toContain('Looking for someone')

  const { membershipCache } = chatState()
  vi.spyOn(membershipCache, 'isFormerMember').mockReturnValue(true)
  // Replacing the method triggers no update by itself; touch makes whatever depends on the cache
  // ask again and learn that the sender has left.
  membershipCache.touch()
  await until(() => expect(root.textContent).toContain('Waiting for someone who has the file'))
})

it('stops searching for a file at once when it turns out that only members of its chat get it', async () => {
  const stored = { id: 'minutes', mime: 'application/pdf', size: 5, createdAt: new Date() }
  const record = shallowReactive({ ...stored, downloadStatus: 'none' } as FileRecord)
  const root = showNotes(record)
  markFileAsked(record.id)
  await until(() => expect(root.textContent).toContain('Looking for someone'))
  Object.assign(record, { downloadStalled: 'no-seat' })
  clearFileAsked(record.id)
  // A single tick must do here, in contrast to the test before: more time cannot help somebody who
  // is not a member, so the search note goes at once.
  await nextTick()
  expect(root.textContent).toContain('You are not a member of this chat')
  expect(root.textContent).not.toContain('Looking for someone')
})

/**
 * Mounts the file slots in an app of their own. Unlike showNotes it attaches them to the page,
 * because its callers check visibility and press a button.
 */
function showFiles(fileRefs: string[], onFileRequest?: (request: FileRequest) => void): void {
  const message = row('files', '', { fileRefs })
  const slots = createApp(() =>
    h(FileSlots, { message, isOwn: false, showDeleted: true, onFileRequest }),
  )
  slots.use(IonicVue, { mode: 'ios' }).use(getActivePinia()!)
  slots.mount(document.body.appendChild(document.createElement('div')))
  onTestFinished(() => slots.unmount())
}

it('"Save all" includes the files whose announcement has not arrived', async () => {
  const file = { chatId: 'tea', senderDid: 'boris', name: 'a.txt', mime: 'text/plain' }
  await db.fileMetadata.bulkPut([
    fileRow({ ...file, id: 'here' }),
    fileRow({ ...file, id: 'foreign', chatId: 'chess' }),
  ])
  onTestFinished(() => db.fileMetadata.clear())
  const service: Partial<FileService> = { getFileMetadata: (id) => db.fileMetadata.get(id) }
  fileStorePorts.fill({ whenFileService: async () => service as FileService })
  const requests: FileRequest[] = []
  // 'coming' has no row in the database, and the row of 'foreign' belongs to the chat chess. The
  // first is counted, the second is not, which makes two.
  showFiles(['coming', 'foreign', 'here'], (request) => requests.push(request))
  await expect.element(page.getByTestId('save-all')).toHaveTextContent('Save all (2)')
  // The message list that this file sets up lies above the button.
  document.querySelector<HTMLElement>('[data-testid="save-all"]')!.click()
  // The known file comes first and the one still awaited last, although the message names them the
  // other way round.
  const request = { action: 'save-all', chatId: 'tea', fileIds: ['here', 'coming'] }
  await expect.poll(() => requests).toEqual([request])
})

it('counts no deleted file among those that can be downloaded or saved together', async () => {
  const file = { chatId: 'tea', senderDid: 'boris', name: 'a.txt', mime: 'text/plain' }
  await db.fileMetadata.bulkPut([
    fileRow({ ...file, id: 'here', downloadStatus: 'complete' }),
    fileRow({ ...file, id: 'away' }),
    fileRow({ ...file, id: 'gone', isDeleted: true }),
  ])
  onTestFinished(() => db.fileMetadata.clear())
  showFiles(['here', 'away', 'gone'])
  // 'here' and 'away' can be saved, which makes two, but only 'away' still has to be downloaded.
  // 'gone' is left out of both counts, even though its slot is shown.
  await expect.element(page.getByTestId('save-all')).toHaveTextContent('Save all (2)')
  await expect.element(page.getByTestId('download-all')).toHaveTextContent('Download all (1)')
})

it('does not offer to download files that are on their way, or here and not drawn yet', async () => {
  const file = { chatId: 'tea', senderDid: 'boris', name: 'a.txt', mime: 'text/plain' }
  const ids = Array.from({ length: 60 }, (_, index) => `album-${index}`)
  const [first = '', ...others] = ids
  // One file is being downloaded and the other 59 are complete, so nothing is left to download.
  await db.fileMetadata.bulkPut([
    fileRow({ ...file, id: first, downloadStatus: 'partial', downloadActive: true }),
    ...others.map((id) => fileRow({ ...file, id, downloadStatus: 'complete' })),
  ])
  onTestFinished(() => db.fileMetadata.clear())
  showFiles(ids)
  // Shows that part of the album is not drawn yet. The counts must cover all 60 files all the
  // same, or undrawn ones would pass for files to be downloaded.
  await expect.element(page.getByTestId('files-load-more')).toBeVisible()
  await expect.element(page.getByTestId('save-all')).toHaveTextContent('Save all (60)')
  expect(page.getByTestId('download-all').query()).toBeNull()
})
