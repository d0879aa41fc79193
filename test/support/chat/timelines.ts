/*
 * Runs the real message list over a test database, with a local client whose backends are small
 * in-process functions. `createStoresOver` sets the identity, connects the read cursors and waits
 * for the chats. `openTimelines` builds on it and mounts a Vue app whose render function reads a
 * few refs. The returned handle steers the page by changing those refs or the store's current
 * chat, and `close` has to run at the end to take the page and its state down.
 */
import '@ionic/vue/css/core.css'
import '@/styles/colours.css'
import '@/styles/base.css'
import { IonicVue } from '@ionic/vue'
import { disposePinia } from 'pinia'
import { createApp, h, nextTick, shallowReactive, shallowRef } from 'vue'
import { currentIdentity, setCurrentIdentity } from '@/account/current-user'
import { chatState } from '@/chat/chat-state'
import { personBlockKey } from '@/chat/devices/blocks'
import { LocalClient } from '@/client/local/local-client'
import type { CommandBackends } from '@/client/local/backends/command-backends'
import type { AvatarRow } from '@/keys/rows'
import type { ChatDatabase } from '@/storage/database'
import type { MessageListHandle, MessageListProps } from '@/views/messages/component-types'
import MessageList from '@/views/messages/MessageList.vue'
import { fakeEngine, createStores } from '../fakes/stores'

export interface TimelinesOptions {
  db: ChatDatabase
  me: AvatarRow
  /** Size of the timeline, in pixels. */
  width: number
  height: number
  /** Called with the ids of messages for which read receipts are sent. */
  onSeen?: (messageIds: readonly string[]) => void
  /** Turns stored history before a message into rows, and returns how many were added. */
  materialize?: (before: string) => Promise<number>
  /** The DIDs of the people whom the user has blocked. */
  blocked?: readonly string[]
}

/** Creates the page's stores over the chats of a database, without any network. */
export async function createStoresOver(options: Omit<TimelinesOptions, 'width' | 'height'>) {
  const { db, me, onSeen, materialize, blocked = [] } = options
  setCurrentIdentity(me)
  const state = chatState()
  state.readCursors.init(db, { current: currentIdentity })
  const commands: Partial<CommandBackends> = {
    async markRead({ chat, until, lateRead }) {
      // The id follows from the position alone, so marking 500 as read twice gives `viewport-500`
      // both times.
      const id = `viewport-${until}`
      await state.readCursors.advanceCursor(chat, until, id, 'local', lateRead)
      // Answers with the position that the cursors hold after the advance, instead of echoing
      // `until`.
      return state.readCursors.position(chat)
    },
    // Without the option, the answer is that 0 rows were added. A request without `before` reaches
    // the option as an empty string.
    materialize: async ({ before = '' }) => (await materialize?.(before)) ?? 0,
    sendReceipts: async ({ messages }) => onSeen?.(messages),
  }
  const client = new LocalClient({
    chats: {
      db,
      localUserId: () => me.id,
      myDid: () => me.did!,
      pools: () => ({ slugs: ['dev'] }),
    },
    timeline: { db },
    receipts: { db },
    reactions: { db },
    blocked: {
      values: async () => blocked.map((did) => ({ key: personBlockKey(did), state: { t: 1 } })),
      // The listener is dropped, so a later change to `blocked` is not announced to the client.
      onChanged: () => () => {},
    },
    commands,
  })
  const { pinia, store } = createStores(client, {
    ...fakeEngine(),
    // Stands after the spread, so it wins over a `loadCursor` of the fake engine. The store thus
    // loads the same cursors that `markRead` advances.
    async loadCursor(chat) {
      await state.readCursors.loadCursor(chat)
    },
  })
  await store.chatsReady
  return { pinia, store, state }
}

/** Mounts a message list that shows the chats of a database, without any network. */
export async function openTimelines(options: TimelinesOptions) {
  const { me, width, height } = options
  const { pinia, store, state } = await createStoresOver(options)
  const list = shallowRef<MessageListHandle>()
  // Being shallow, this triggers a render only when the whole object is replaced, as `open` does.
  const inputs = shallowRef<Partial<MessageListProps>>({})
  // The render function reads both fields, so assigning `room.width` or `room.height` resizes the
  // mounted list.
  const room = shallowReactive({ width, height })
  const isCovered = shallowRef(false)
  const app = createApp(() => {
    const chatId = isCovered.value ? undefined : store.currentChat?.id
    const style = { display: 'flex', width: `${room.width}px`, height: `${room.height}px` }
    if (!chatId) return h('main', { style })
    // The key makes Vue build a new list for each chat instead of reusing the old one with other
    // props. `inputs` is spread last, so a test can override the props above it.
    const timeline = h(MessageList, {
      key: chatId,
      ref: list,
      chatId,
      currentUserId: me.id,
      currentUserDid: me.did,
      getUserName: (_, fallback) => fallback ?? me.name,
      getUserImage: () => undefined,
      unreadCount: store.ownerUnread(chatId) ?? 0,
      ...inputs.value,
    })
    return h('main', { style }, [timeline])
  })
  app.use(pinia).use(IonicVue, { mode: 'ios' })
  const root = document.body.appendChild(document.createElement('div'))
  app.mount(root)

  return {
    state,
    store,
    room,
    // Holds a list only while one is mounted. When no chat is shown, the value is empty despite
    // the assertion.
    list: () => list.value!,
    // Searches the whole document, so close one timeline before opening the next, or the first
    // one's container is returned.
    scroller: () => document.querySelector<HTMLElement>('.virtual-scroll-container')!,
    /** Takes the list away for a moment, like a search panel does. */
    async cover(): Promise<void> {
      isCovered.value = true
      // Vue batches changes made in the same tick. Without this wait, the flag would be back to
      // false before a render, and the list would never be unmounted.
      await nextTick()
      isCovered.value = false
      await nextTick()
    },
    /** Switches to another chat. */
    async open(chatId: string, more: Partial<MessageListProps> = {}): Promise<void> {
      // Set before the chat is switched, so that the new list has these props from its first
      // render. The default of `{}` clears what the previous chat was given.
      inputs.value = more
      await store.connectToChat(me.id, chatId, me.name)
      await nextTick()
    },
    close(): void {
      // The app goes first, so that components unmount while the registries and stores that they
      // use still exist.
      app.unmount()
      root.remove()
      state.messageListRegistry.clear()
      state.readCursors.clear()
      state.chatViewLanes.clear()
      disposePinia(pinia)
    },
  }
}
