/*
 * Mounts the message list over a browser database and gives tests the means to add messages,
 * scroll and measure rows. Messages go from `arrive` into the database, and the store serves them
 * through the local client to the list. Reading goes the other way: `markRead` records the mark
 * and moves the cursor in the shared chat state, which also supplies the unread count. Call `open`
 * before using the scroller or a row, since the list is rendered only while `isShown` is true.
 */
import '@ionic/vue/css/core.css'
import '../../src/styles/colours.css'
import '../../src/styles/base.css'
import { IonicVue } from '@ionic/vue'
import { createApp, h, nextTick, shallowReactive, shallowRef } from 'vue'
import { disposePinia } from 'pinia'
import { onTestFinished, vi } from 'vitest'
import { setCurrentIdentity } from '../../src/account/current'
import { chatState } from '../../src/chat/state'
import { LocalClient } from '../../src/client/local/client'
import type { CommandBackends } from '../../src/client/local/deps'
import type { MessageView } from '../../src/protocol/types'
import { ChatDatabase } from '../../src/storage/database'
import { orderKeyOf } from '../../src/storage/order'
import type { MessageListHandle, MessageListInputs } from '../../src/views/messages/contracts'
import MessageList from '../../src/views/messages/MessageList.vue'
import { fakeEngine, storesOver } from '../fake-stores'
import { makeIdentity } from '../identity'

const MINUTE = 60_000
const CHAT = 'dev:tea:2NEpo7TZRRrL'
const OTHER = 'dev:walk:2NEpo7TZRRrL'
const WORDS = 'Would you like some more tea this morning, or shall we go for a walk first? '

/** A chat in a browser, from the database to the rows. Its messages are numbered from 1. */
export async function openTimelinePage(options: {
  messages: number
  read?: number
  height?: number
}) {
  // A random name gives each page its own database, so no rows of an earlier test turn up.
  const db = new ChatDatabase(`timeline-${Math.random()}`)
  const me = await makeIdentity(db, 'Anna')
  setCurrentIdentity(me)
  const state = chatState()
  state.readCursors.init(db, me.did!, me.id)
  // With 100 messages the start lies 101 minutes back, which dates message 100 one minute ago and
  // leaves message 101 at the moment of opening.
  const start = Date.now() - options.messages * MINUTE - MINUTE
  let last = 0

  /** Every seventh is the person's own. Heights differ, and are no whole pixels. */
  const message = (number: number, more: Partial<MessageView> = {}): MessageView => {
    // Numbers from two past the opening count would lie in the future, so they are dated now.
    // Calling this again for such a number therefore gives a later date than the stored one.
    const createdAt = new Date(Math.min(start + number * MINUTE, Date.now()))
    // Other senders change every eight numbers: 8 to 15 give boris-1, 16 to 23 boris-2, and 24 to
    // 31 boris-0 again. The remainder added to `ts` tells messages apart that share a millisecond.
    return {
      id: `m${number}`,
      chatId: CHAT,
      senderAvatarId: number % 7 ? `did:kiv:boris-${(number >> 3) % 3}` : me.did!,
      senderName: 'Boris',
      type: 'text',
      content: `${number}. ${WORDS.repeat(number % 4)}`,
      createdAt,
      ts: createdAt.getTime() * 1000 + (number % 1000),
      status: 'sent',
      ...more,
    }
  }

  /** More messages arrive. */
  async function arrive(count: number, more: Partial<MessageView> = {}): Promise<void> {
    // `last` is raised before use and kept between calls, so numbering goes on where it stopped.
    // All rows of one call share `more`; an id in it would make them one message.
    const rows = Array.from({ length: count }, () => ({ message: message(++last, more) }))
    await db.persistMessages(rows)
    state.readCursors.queueRecount(CHAT)
  }

  const createdAt = new Date(start)
  for (const id of [CHAT, OTHER])
    await db.chats.put({
      id,
      name: 'Tea',
      createdAt,
      lastActivity: createdAt,
      unreadCount: 0,
      isArchived: false,
      isPinned: false,
    })
  await arrive(options.messages)
  const { read = options.messages } = options
  // When `read` is left out, everything counts as read; with 0 no cursor is set and all messages
  // from others are unread.
  if (read) await state.readCursors.advanceCursor(CHAT, message(read).ts, `m${read}`)
  await state.readCursors.recountChat(CHAT)

  const marked = vi.fn<(until: number) => void>()
  const seen = vi.fn<(ids: readonly string[]) => void>()
  const client = new LocalClient({
    chats: {
      db,
      localUserId: () => me.id,
      myDid: () => me.did!,
      pools: () => ({ slugs: ['dev'] }),
    },
    timeline: { db },
    receipts: { db },
    commands: {
      // Moves the real cursor as well as recording the mark, so that the unread count follows what
      // the list reports.
      async markRead({ chat, until }) {
        marked(until)
        await state.readCursors.advanceCursor(chat, until, `viewport-${until}`)
        return state.readCursors.position(chat)
      },
      sendReceipts: async ({ messages }) => seen(messages),
    } as Partial<CommandBackends> as CommandBackends,
  })
  const engine = {
    ...fakeEngine(),
    async loadCursor(chat: string) {
      await state.readCursors.loadCursor(chat)
    },
  }
  const { pinia, store } = storesOver(client, engine)
  await store.chatsReady

  const list = shallowRef<MessageListHandle>()
  // These are spread last over the default props, so a test can replace any of them. Each `open`
  // drops what the one before had passed.
  const inputs = shallowRef<Partial<MessageListInputs>>({})
  const isShown = shallowRef(false)
  const room = shallowReactive({ height: options.height ?? 600 })
  const app = createApp(() =>
    h('main', { style: `display: flex; width: 390px; height: ${room.height}px` }, [
      isShown.value &&
        h(MessageList, {
          ref: list,
          chatId: CHAT,
          currentUserId: me.id,
          currentUserDid: me.did,
          getUserName: (_, fallback) => fallback ?? 'Anna',
          getUserImage: () => undefined,
          unreadCount: store.ownerUnread(CHAT) ?? 0,
          ...inputs.value,
        }),
    ]),
  )
  app.use(pinia).use(IonicVue, { mode: 'ios' })
  const root = document.body.appendChild(document.createElement('div'))

  /** Opens the chat anew, as from the list. */
  async function open(more: Partial<MessageListInputs> = {}): Promise<void> {
    inputs.value = more
    // The store is connected before the list is rendered, so the list mounts on the right chat.
    await store.connectToChat(me.id, CHAT, me.name)
    isShown.value = true
    await nextTick()
  }
  /** Goes to another chat. */
  async function leave(): Promise<void> {
    isShown.value = false
    await store.connectToChat(me.id, OTHER, me.name)
    await nextTick()
  }

  // The app is unmounted first, so that no component still watches the state and stores cleared
  // after it.
  onTestFinished(() => {
    app.unmount()
    root.remove()
    state.messageListRegistry.clear()
    state.readCursors.clear()
    state.chatViewLanes.clear()
    disposePinia(pinia)
  })
  app.mount(root)

  const scroller = () => document.querySelector<HTMLElement>('.virtual-scroll-container')!
  const slots = () => [...scroller().querySelectorAll<HTMLElement>('[data-slot]')]
  const slot = (number: number) =>
    scroller().querySelector<HTMLElement>(`[data-slot="m${number}"]`)!
  const numberOf = (slot: HTMLElement) => Number(slot.dataset.slot!.slice(1))

  return {
    CHAT,
    db,
    me,
    state,
    store,
    marked,
    seen,
    room,
    slot,
    list: () => list.value!,
    open,
    leave,
    arrive,
    /** How far the chat is read. */
    position: () => state.readCursors.position(CHAT),
    keyOf: (number: number) => orderKeyOf(message(number)),
    scroller,
    /** The numbers of all rows, as they stand. */
    numbers: () => slots().map(numberOf),
    /** The numbers of the rows in view, if only in part. */
    touched() {
      const { top, bottom } = scroller().getBoundingClientRect()
      const isIn = (slot: HTMLElement) => {
        const row = slot.getBoundingClientRect()
        return row.bottom > top && row.top < bottom
      }
      return slots().filter(isIn).map(numberOf)
    },
    /** Those in view as a whole. */
    inView() {
      const { top, bottom } = scroller().getBoundingClientRect()
      const isIn = (slot: HTMLElement) => {
        // Measures the last child and not the slot, so other content in the slot does not count.
        // One pixel of tolerance absorbs fractional heights.
        const row = slot.lastElementChild!.getBoundingClientRect()
        return row.top >= top - 1 && row.bottom <= bottom + 1
      }
      return slots().filter(isIn).map(numberOf)
    },
    /** Where the text of a row stands on the screen. */
    topOf: (number: number) =>
      slot(number).querySelector('[data-testid="msg-text"]')!.getBoundingClientRect().top,
    textOf: (number: number) => slot(number).textContent,
    /** Scrolls as a person does. Answers how far that went; whatever else moves the rows is not in it. */
    async wheel(distance: number): Promise<number> {
      scroller().dispatchEvent(new WheelEvent('wheel', { deltaY: distance }))
      const before = scroller().scrollTop
      // A dispatched wheel event does not scroll by itself. The browser clamps the offset at
      // either end: with 120 pixels left, a distance of -500 answers -120.
      scroller().scrollTop += distance
      const moved = scroller().scrollTop - before
      // The timeout set inside the frame callback resumes after that frame's layout, when scroll
      // handlers and resize observers have run.
      await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)))
      return moved
    },
  }
}
