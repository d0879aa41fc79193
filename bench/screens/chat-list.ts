/*
 * Measures the chat list with 1,000 chats and 20 folders: its first render, a change of one chat,
 * and a stream of messages, from the database and from a local node. Loading fills two databases,
 * builds the stores on a real client and mounts the app with the sidebar hidden. The `chats` watch
 * is intercepted: lists pass through `countedRow` into `deliverList`, which also lets helpers hand
 * a list to the store directly. The counters `lists` and `drawnRows` are shared, so measures that
 * report them reset them first.
 */
import '@ionic/vue/css/core.css'
import '@/styles/colours.css'
import '@/styles/base.css'
import { IonApp, IonicVue, IonSplitPane } from '@ionic/vue'
import { createApp, h, nextTick, ref } from 'vue'
import type { ChatRow, ContractClient } from '@/client/contract/types'
import { LocalClient } from '@/client/local/local-client'
import { i18n } from '@/locales'
import { shortDateLabel } from '@/locales/dates'
import { chatPictureDataUrl } from '@/media/pictures/chat-picture'
import { ChatDatabase, db as pageDatabase } from '@/storage/database'
import { useFolderStore } from '@/stores/folders'
import { matchesFolder } from '@/stores/folders/folder-rules'
import ChatSidebar from '@/views/chat/list/ChatSidebar.vue'
import { rowPreview } from '@/views/chat/list/row-preview'
import { createStores } from '@test/support/fakes/stores'
import { scriptedNode } from '@test/support/scripted-node'
import { bench } from '../bench'
import { drawPlain, plainElement } from '../support/drawing'
import { nextFrame, untilDrawn } from '../support/frame-timing'

const CHATS = 1000
const FOLDERS = 20
const CHANGES = 20
const MESSAGES = 200
const GAP_MS = 10
/** The chat that receives the messages. */
const LIVELY = 'dev:chat-500:2NEpo7TZRRrL'
const START = Date.now()

// Fixture: a thousand stored chats, every fifth with a picture, and twenty folders, shown through
// the real client, stores and sidebar

/** Returns a JPEG of random noise, about 50 KiB in size. */
function noisePicture(): string {
  const side = 240
  const canvas = Object.assign(document.createElement('canvas'), { width: side, height: side })
  // Every fourth byte is the alpha value and stays 255, so the picture is opaque. Noise compresses
  // badly, which keeps the JPEG large.
  const pixels = Uint8ClampedArray.from({ length: side * side * 4 }, (_, at) =>
    at % 4 === 3 ? 255 : Math.random() * 256,
  )
  canvas.getContext('2d')!.putImageData(new ImageData(pixels, side), 0, 0)
  return canvas.toDataURL('image/jpeg', 0.9)
}

const chatId = (at: number) => `dev:chat-${at}:2NEpo7TZRRrL`
const CONDITIONS = [['unread'], ['unmuted', 'unread'], ['creator'], ['personal'], []]
// The five sets of conditions repeat, so folders 0, 5, 10 and 15 ask for unread chats. Each folder
// also includes ten chats by id: folder 3 has chats 30 to 39.
await pageDatabase.chatFolders.bulkPut(
  Array.from({ length: FOLDERS }, (_, at) => ({
    id: `folder-${at}`,
    name: `Folder ${at}`,
    order: at,
    conditions: CONDITIONS[at % CONDITIONS.length]!.map((type) => ({ type })),
    includedChatIds: Array.from({ length: 10 }, (_chat, nth) => chatId(at * 10 + nth)),
    excludedChatIds: [],
  })),
)

const db = new ChatDatabase('bench-chat-list')
await db.open()
const said = (text: string) => ({ kind: 'text', text, author: 'Boris' })
// Chats are an hour apart with chat 0 the newest, so chat 500 starts in the middle of the list.
// Spreading `false` adds nothing, which leaves four of five chats without an avatar.
await db.chats.bulkPut(
  Array.from({ length: CHATS }, (_, at) => ({
    id: chatId(at),
    ...(at % 5 === 0 && { avatar: noisePicture() }),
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
/**
 * Maps a row to its one copy. An unchanged row object thus yields the same copy in the next list;
 * a new copy each time would look like a change and make rows render again. Weak keys let replaced
 * rows be collected.
 */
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
/**
 * Assigned when the store starts its `chats` watch, so it must not be called before the stores
 * exist.
 */
let deliverList: (rows: ChatRow[]) => void
const contract: Pick<ContractClient, 'watch' | 'supports' | 'onAnnounced'> = {
  supports: client.supports,
  onAnnounced: client.onAnnounced,
  watch(view, params, deliver, options) {
    // Other views go to the real client untouched.
    if (view !== 'chats') return client.watch(view, params, deliver, options)
    deliverList = deliver as typeof deliverList
    return client.watch('chats', {}, (rows) => {
      lists++
      deliverList(rows.map(countedRow))
    })
  },
}

const { pinia, store } = createStores(contract as ContractClient)
// The first list must be in the store before any run reads `allChats`.
await store.chatsReady
const folderStore = useFolderStore()
folderStore.initialize()
// The folders appear some time after `initialize`, so this checks once per frame until all 20 are
// there.
while (folderStore.userFolders.length < FOLDERS) await nextFrame()

/**
 * Mounting the app without the sidebar leaves its first render to the measure, which switches this
 * on.
 */
const isShown = ref(false)
createApp(() =>
  h(IonApp, () =>
    h(IonSplitPane, { contentId: 'main-content' }, () => [
      isShown.value && h(ChatSidebar, { chats: store.allChats }),
      h('div', { id: 'main-content' }),
    ]),
  ),
)
  .use(pinia)
  .use(IonicVue, { mode: 'ios' })
  .mount(document.body.appendChild(document.createElement('main')))

// Measurement helpers

function plainButton(chat: ChatRow): HTMLElement {
  // Uses the app's own functions for preview, date and picture, so the baseline shows similar
  // content without the components.
  const { sender = '', text } = rowPreview(chat, [], i18n.global.t)
  const time = shortDateLabel(chat.lastActivity, 'en')
  const texts = [chat.title.slice(0, 1), chat.title, time, sender, text, chat.unreadCount]
  const button = plainElement('button', texts)
  const src = chatPictureDataUrl(chat)
  if (src) button.append(Object.assign(new Image(40, 40), { loading: 'lazy', src }))
  return button
}

/** Returns the mean milliseconds of `work`, since a single run is near the clock's resolution. */
async function meanTime(work: (turn: number) => unknown): Promise<number> {
  let total = 0
  for (let turn = 0; turn < CHANGES; turn++) {
    // Waiting for a frame is left out of the time and separates a change from the drawing of the
    // previous one.
    await nextFrame()
    const start = performance.now()
    await work(turn)
    total += performance.now() - start
  }
  return total / CHANGES
}

/** Delivers a list in which one chat got a message and moved to the top, and lays out the page. */
async function changeOneChat(turn: number): Promise<void> {
  const rows = store.allChats
  // The index grows with the turn, so the changed chats come from positions 100 to 119.
  const at = 100 + turn
  const changed = { ...rows[at]!, lastMessage: said(`News ${turn}`), unreadCount: turn + 1 }
  // `toSpliced` returns a copy without the old row, so the store's array is not modified and the
  // length stays 1,000. The database is bypassed and keeps its old values.
  deliverList([changed, ...rows.toSpliced(at, 1)])
  await nextTick()
  // After `nextTick` Vue has updated the DOM; reading a rectangle then forces the browser to lay
  // it out at once, within the measured time.
  document.body.getBoundingClientRect()
}

/**
 * Writes to the database and leaves delivery to the client's watch. The unread count doubles as
 * the number of the message, by which `receiveMessages` recognizes the last one.
 */
const storeMessage = (at: number) =>
  db.chats.update(LIVELY, {
    lastMessage: said(`Message ${at}`),
    lastActivity: new Date(),
    unreadCount: at,
  })

/** Adds messages to one chat for two seconds and resolves when the last one is on screen. */
async function receiveMessages(addMessage: (at: number) => unknown = storeMessage): Promise<void> {
  isShown.value = true
  await nextFrame()
  const start = performance.now()
  for (let at = 1; at <= MESSAGES; at++) {
    await addMessage(at)
    // Waits for a fixed point in time, not for a fixed pause: message 50 is due 500 ms after the
    // start, message 200 after 2,000 ms. If a message is late, the delay is negative and the next
    // one follows immediately, so lateness does not add up.
    await new Promise((next) => setTimeout(next, start + at * GAP_MS - performance.now()))
  }
  // Needs the lively chat at the top with a count of 200, so the last message must have reached
  // the store. The extra frame below lets it be drawn.
  while (store.chats[0]?.unreadCount !== MESSAGES) await nextFrame()
  await nextFrame()
}

// The same list, from a local node

const { client: mirror, receive: receiveFrame } = scriptedNode()
/** The tag of the current watch. The client counts them up. */
let tag = 0

/**
 * Times are in microseconds here, hence the factor 1000.
 */
const nodeRow = (at: number, text: string, unread = 0) => ({
  id: chatId(at),
  title: `Chat ${at}`,
  kind: 'group',
  encryption: 'basic',
  classKnown: true,
  unread,
  last: { ts: (START - at * 3_600_000) * 1000, author: 'Boris', message: said(text) },
})

/** Replaces the list by that of a node, and then receives a patch for each message. */
async function receivePatches(): Promise<void> {
  // Each call opens a watch of its own and feeds the same store as the database does. It is
  // stopped at the end, so that old watches do not deliver along with new ones.
  const stop = mirror.watch('chats', {}, (rows) => {
    lists++
    deliverList(rows.map(countedRow))
  })
  const chats = Array.from({ length: CHATS }, (_, at) => nodeRow(at, 'Tea is ready'))
  // Must go up exactly once per watch to stay equal to the client's own count; frames with another
  // tag would not belong to this watch.
  tag++
  receiveFrame({ view: tag, seq: 0, state: { chats } })
  await nextFrame()
  // Reset after the snapshot has had a frame to be drawn, so only the patches count.
  lists = drawnRows = 0
  await receiveMessages((at) => {
    // The row keeps its old time, so its new place comes from the patch, which removes it and puts
    // it back. Index 500 must stay the chat of `LIVELY`, or the wait in `receiveMessages` would
    // not end.
    const rows = [nodeRow(500, `Message ${at}`, at)]
    const ops = [
      { op: 'remove', ids: [LIVELY] },
      { op: 'range', rows },
    ]
    // Messages count from 1, so the sequence continues from the snapshot's 0.
    receiveFrame({ patch: tag, seq: at, ops })
  })
  stop()
}

/** Returns the longest time, in milliseconds, for which `work` blocked the main thread. */
async function longestBlock(work: () => Promise<void>): Promise<number> {
  let longest = 0
  let last = performance.now()
  const { port1, port2 } = new MessageChannel()
  // Every message sends the next, so the handler runs whenever the thread is free, and a long gap
  // between two runs means that it was busy. A task of 60 ms shows up as a gap of at least 60 ms.
  // Nested timers would be less precise, as browsers delay them by a few milliseconds.
  port1.onmessage = () => {
    const now = performance.now()
    longest = Math.max(longest, now - last)
    last = now
    port2.postMessage(0)
  }
  port2.postMessage(0)
  await work()
  // Ends the loop, which would otherwise keep the thread busy during later measures.
  port1.close()
  return longest
}

export default bench({
  in: 'chromium',
  measures: [
    {
      name: 'the first render of 1,000 chats and the rail',
      atMost: 3,
      bare: () => drawPlain(() => store.allChats.map(plainButton)),
      async ours() {
        // Earlier runs leave the sidebar shown, so it is hidden first to get a true first render.
        isShown.value = false
        return untilDrawn(
          () => (isShown.value = true),
          () => Boolean(document.querySelector('[data-chat-id]')?.checkVisibility()),
        )
      },
    },
    {
      name: 'the main thread blocked by a change of one chat',
      atMost: 3,
      bare: () =>
        meanTime(() => {
          // Checks 1,000 chats against 20 folders, which makes 20,000 calls per turn.
          const { allChats } = store
          let matches = 0
          for (const folder of folderStore.userFolders)
            for (const chat of allChats) if (matchesFolder(chat, folder, 'me')) matches++
          return matches
        }),
      ours: () => meanTime(changeOneChat),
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
        // The first round shows the sidebar if needed and brings the chat to the top. Only the
        // second is counted: 200 renders over 200 lists give 1, whereas a list that redrew ten
        // rows each time would give 10.
        await receiveMessages()
        lists = drawnRows = 0
        await receiveMessages()
        return drawnRows / lists
      },
    },
    {
      name: `the longest block while ${MESSAGES} patches of a local node arrive in 2 s`,
      atMost: 50,
      ours: () => longestBlock(receivePatches),
    },
    {
      name: 'rows re-rendered per patch of a local node',
      atMost: 1,
      unit: 'rows',
      async ours() {
        // The counters are reset inside, after the snapshot, so no extra round is needed.
        await receivePatches()
        return drawnRows / lists
      },
    },
  ],
})
