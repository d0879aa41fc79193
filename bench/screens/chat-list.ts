import '@ionic/vue/css/core.css'
import '@/styles/colours.css'
import '@/styles/base.css'
import { IonApp, IonicVue, IonSplitPane } from '@ionic/vue'
import { createApp, effectScope, h, ref } from 'vue'
import { chatState } from '@/chat/chat-state'
import type { ChatRow, ContractClient } from '@/client/contract/types'
import { LocalClient } from '@/client/local/local-client'
import { i18n } from '@/locales'
import { shortDateLabel } from '@/locales/dates'
import { ChatDatabase } from '@/storage/database'
import { setUpChatStore } from '@/stores/chat'
import ChatSidebar from '@/views/chat/list/ChatSidebar.vue'
import { rowPreview } from '@/views/chat/list/row-preview'
import { fakeEngine } from '@test/support/fakes/stores'
import { bench } from '../bench'

const CHATS = 1000
const MESSAGES = 200
const GAP_MS = 10
/** The chat that receives the messages. */
const LIVELY = 'dev:chat-500:2NEpo7TZRRrL'
const START = Date.now()

// Fixture: a thousand stored chats, shown through the real client, store and sidebar

const db = new ChatDatabase('bench-chat-list')
await db.open()
const said = (text: string) => ({ kind: 'text', text, author: 'Boris' })
await db.chats.bulkPut(
  Array.from({ length: CHATS }, (_, at) => ({
    id: `dev:chat-${at}:2NEpo7TZRRrL`,
    name: `Chat ${at}`,
    type: 'group',
    createdAt: new Date(START),
    lastActivity: new Date(START - at * 3_600_000),
    lastMessageId: `message-${at}`,
    lastMessagePreview: '',
    lastMessage: said(`Tea is ready, and the rain has stopped. This is number ${at}.`),
    lastMessageSenderName: 'Boris',
    unreadCount: at % 5,
    isArchived: false,
    isPinned: false,
    encryptionMode: 'basic' as const,
  })),
)

let lists = 0
let drawnRows = 0
const counted = new WeakMap<ChatRow, ChatRow>()

/** Returns a copy of the row that counts its renders. Only the row component reads `isPinned`. */
function countedRow(row: ChatRow): ChatRow {
  const known = counted.get(row)
  if (known) return known
  const copy = Object.defineProperty({ ...row }, 'isPinned', {
    get() {
      drawnRows++
      return false
    },
  })
  counted.set(row, copy)
  return copy
}

const client = new LocalClient({
  chats: {
    db,
    localUserId: () => 'me',
    myDid: () => 'did:anna',
    pools: () => ({ slugs: ['dev'] }),
  },
})
const contract = {
  watch(view, params, deliver, options) {
    if (view !== 'chats') return client.watch(view, params, deliver, options)
    return client.watch('chats', {}, (rows) => {
      lists++
      ;(deliver as (rows: ChatRow[]) => void)(rows.map(countedRow))
    })
  },
} as ContractClient

const store = effectScope().run(() =>
  setUpChatStore({
    contract,
    state: chatState(),
    engine: async () => fakeEngine(),
    loadParticipants() {},
  }),
)!
await store.chatsReady

const isShown = ref(false)
createApp(() =>
  h(IonApp, () =>
    h(IonSplitPane, { contentId: 'main-content' }, () => [
      h(ChatSidebar, { chats: isShown.value ? store.chats.value : [] }),
      h('div', { id: 'main-content' }),
    ]),
  ),
)
  .use(IonicVue, { mode: 'ios' })
  .mount(document.body.appendChild(document.createElement('main')))

// Measurement helpers

const nextFrame = () => new Promise((resolve) => requestAnimationFrame(resolve))
const nextTask = () => new Promise((resolve) => setTimeout(resolve))

/**
 * Applies a change and returns the milliseconds until the frame that shows it has been rendered.
 */
async function untilDrawn(change: () => void): Promise<number> {
  await nextFrame()
  await nextTask()
  const start = performance.now()
  change()
  await nextFrame()
  await nextTask()
  return performance.now() - start
}

const plainList = document.body.appendChild(document.createElement('div'))
plainList.style.cssText = 'position: fixed; inset: 0 auto 0 0; width: 360px; overflow: auto'

function plainButton(chat: ChatRow): HTMLButtonElement {
  const { sender = '', text } = rowPreview(chat, [], i18n.global.t)
  const time = shortDateLabel(chat.lastActivity, 'en')
  const button = document.createElement('button')
  for (const words of [chat.title.slice(0, 1), chat.title, time, sender, text, chat.unreadCount])
    button.appendChild(document.createElement('span')).textContent = String(words)
  return button
}

/** Writes messages to one chat for two seconds and resolves when the last one is on screen. */
async function receiveMessages(): Promise<void> {
  isShown.value = true
  await nextFrame()
  const start = performance.now()
  for (let at = 1; at <= MESSAGES; at++) {
    await db.chats.update(LIVELY, {
      lastMessage: said(`Message ${at}`),
      lastActivity: new Date(),
      unreadCount: at,
    })
    await new Promise((next) => setTimeout(next, start + at * GAP_MS - performance.now()))
  }
  while (store.chats.value[0]?.unreadCount !== MESSAGES) await nextFrame()
  await nextFrame()
}

/** Returns the longest time, in milliseconds, for which `work` blocked the main thread. */
async function longestBlock(work: () => Promise<void>): Promise<number> {
  let longest = 0
  let last = performance.now()
  const { port1, port2 } = new MessageChannel()
  port1.onmessage = () => {
    const now = performance.now()
    longest = Math.max(longest, now - last)
    last = now
    port2.postMessage(0)
  }
  port2.postMessage(0)
  await work()
  port1.close()
  return longest
}

export default bench({
  in: 'chromium',
  measures: [
    {
      name: 'the first render of 1,000 chats',
      atMost: 3,
      async bare() {
        const taken = await untilDrawn(() =>
          plainList.replaceChildren(...store.chats.value.map(plainButton)),
        )
        plainList.replaceChildren()
        return taken
      },
      async ours() {
        isShown.value = false
        return untilDrawn(() => (isShown.value = true))
      },
    },
    {
      name: `the longest block while ${MESSAGES} messages arrive in 2 s for one of them`,
      atMost: 50,
      ours: () => longestBlock(receiveMessages),
    },
    {
      name: 'rows re-rendered per list update',
      atMost: 1,
      unit: 'rows',
      async ours() {
        await receiveMessages()
        lists = drawnRows = 0
        await receiveMessages()
        return drawnRows / lists
      },
    },
  ],
})
