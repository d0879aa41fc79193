/*
 * Measures what a user waits for after loading the page: starting the services, opening a chat,
 * and opening chats while a relay pool connects. The stored fixture is filled once, and `page`
 * builds services over it with their own database connection, router and state. `listed` is the
 * common stopwatch for opening a chat, and `medianOfTen` applies it to ten small chats. One page,
 * `open`, stays initialized for the measures that need a running service, while the others create
 * a page and leave it when they are done.
 */
import { Dexie } from 'dexie'
import { watch } from 'vue'
import { storedPool } from '@dev/relay/stored-pool'
import { ChatService } from '@/chat/chat-service'
import { createChatState } from '@/chat/chat-state'
import { KeyStore } from '@/keys/sealed/key-store'
import type { MessageView } from '@/protocol/types'
import { WebSocketAdapter } from '@/relay/adapter'
import { PoolRouter } from '@/relay/router'
import { ChatDatabase, db } from '@/storage/database'
import { Outbox } from '@/storage/outbox'
import { newChatRow } from '@/storage/new-chat-row'
import type { SeatRow } from '@/storage/schema'
import { seatIdOf } from '@/storage/user/identities'
import { createClientKeys } from '@test/support/client-keys'
import { makeIdentity } from '@test/support/identity'
import { testPorts } from '@test/support/fakes/chat-ports'
import { bench } from '../bench'

const CHATS = 1000
const LONG = 'dev:chat:0'
const START = Date.UTC(2026, 0, 1)

const store = new KeyStore()
const avatar = await makeIdentity(db, 'anna', store)

// Fixture: 50,000 messages in one chat, 50 in each of the others, and one group of 500 members.
await db.chats.bulkPut(
  Array.from({ length: CHATS }, (_, at) =>
    newChatRow(`dev:chat:${at}`, {
      name: `Chat ${at}`,
      type: 'group',
      encryptionMode: 'none',
      participantAvatarId: avatar.id,
      createdAt: new Date(START),
      lastActivity: new Date(START + at),
    }),
  ),
)
const message = (chatId: string, at: number): MessageView => ({
  id: `${chatId} ${at}`,
  chatId,
  senderAvatarId: 'did:boris',
  type: 'text',
  content: 'Tea is ready, and the rain has stopped.',
  createdAt: new Date(START + at * 1000),
  ts: (START + at * 1000) * 1000,
  status: 'sent',
})
// One chat of 50,000 rows and 999 chats of 50 make 99,950 messages.
for (let chat = 0; chat < CHATS; chat++) {
  const chatId = `dev:chat:${chat}`
  const count = chatId === LONG ? 50_000 : 50
  await db.messagesView.bulkPut(Array.from({ length: count }, (_, at) => message(chatId, at)))
}
/**
 * Our own seats carry the real public key of the stored hot key; the other seats get a filler made
 * from the DID.
 */
const { publicKey: ownKey } = (await db.hotKeys.get(avatar.currentHotKeyId))!
const seat = (chat: number, did: string, key = did.padStart(124, 'k')): SeatRow => ({
  id: seatIdOf(`dev:chat:${chat}`, did, START),
  chatId: `dev:chat:${chat}`,
  avatarId: did,
  avatarDid: did,
  hotPublicKey: key,
  isActive: true,
  introducedAt: new Date(START),
})
// We have a seat in every chat. Chat 1 gets 499 more, which makes it the group of 500.
await db.chatIntroductions.bulkPut([
  ...Array.from({ length: CHATS }, (_, chat) => seat(chat, avatar.did, ownKey)),
  ...Array.from({ length: 499 }, (_, at) => seat(1, `did:${at}`)),
])

/** Creates the services of a freshly loaded page. */
function page(relay = '') {
  // A separate connection and new state keep data in memory from passing between pages. The key
  // store is the exception: all pages share it.
  const own = new ChatDatabase()
  const router = new PoolRouter({}, { db: own })
  const keys = createClientKeys(own, store)
  const service = new ChatService({
    db: own,
    adapter: new WebSocketAdapter(router),
    state: createChatState(),
    keys,
    outbox: new Outbox(),
    ports: testPorts(avatar),
  })
  /** Connects to the relay and resolves once all chats are subscribed. */
  const connect = async () => {
    const pool = await storedPool(relay)
    router.registerPool(pool)
    // The listener is registered before connecting, so a pool that becomes ready quickly isn't
    // missed.
    const ready = new Promise<void>((resolve) => router.onPoolReady(() => resolve()))
    await router.connectToServer(relay, [pool.id])
    await ready
  }
  // The database is closed last, after the parts that may still use it have been told to stop.
  const leave = () => {
    service.opening.cleanup()
    service.outbox.stop()
    router.halt()
    own.closeIntentionally()
  }
  return { service, connect, leave }
}

/** Opens a chat and returns the milliseconds until its newest rows are in the message list. */
async function listed({ opening, state }: ChatService, chatId: string): Promise<number> {
  const lists = state.messageListRegistry
  // The watch is set up before the chat is opened and reacts to a change in length, so the list
  // has to be empty at this point. A missing list or a length of zero keeps it waiting. With
  // `flush: 'sync'` it resolves during the change itself instead of in a later flush.
  const filled = new Promise<void>((resolve) => {
    const stop = watch(
      () => lists.trackVersions(chatId) && lists.get(chatId)?.length,
      (length) => {
        if (!length) return
        stop()
        resolve()
      },
      { flush: 'sync' },
    )
  })
  const start = performance.now()
  const opened = opening.openChat(chatId, avatar.id, avatar.name, avatar.did)
  await filled
  // The time is taken as soon as rows are listed, since `openChat` may have more to do. That rest
  // is awaited before closing, so it doesn't run into the next opening.
  const taken = performance.now() - start
  await opened
  opening.closeChat(chatId)
  // Without this, the next opening of the same chat would find its rows already in memory.
  lists.delete(chatId)
  return taken
}

async function medianOfTen(service: ChatService): Promise<number> {
  const taken: number[] = []
  for (let chat = 10; chat < 20; chat++) taken.push(await listed(service, `dev:chat:${chat}`))
  // For ten values, index 5 is the upper of the two middle ones. The comparison function is needed
  // because `sort` orders numbers as text by default.
  return taken.sort((a, b) => a - b)[5]!
}

/**
 * Opens ten chats while their pool is connecting. Returns the median opening time and the longest
 * task.
 */
async function whileConnecting(relay: string): Promise<{ median: number; longestTask: number }> {
  const { service, connect, leave } = page(relay)
  await service.initializeServices(avatar.id)
  // The zero makes the maximum 0 when no long task was seen; `Math.max` without arguments gives
  // minus infinity. Browsers report only tasks longer than 50 ms, so 0 means that none exceeded
  // that.
  const tasks = [0]
  const note = (entries: PerformanceEntryList) =>
    tasks.push(...entries.map(({ duration }) => duration))
  const observer = new PerformanceObserver((list) => note(list.getEntries()))
  observer.observe({ type: 'longtask' })
  // Deliberately not awaited here, so that the chats are opened while the connection is being
  // made.
  const connected = connect()
  const median = await medianOfTen(service)
  await connected
  // Leaves time for work that follows once the pool is ready, so that its long tasks are counted
  // too.
  await new Promise((resolve) => setTimeout(resolve, 500))
  // Fetches entries that are queued but not yet delivered; `disconnect` would discard them.
  note(observer.takeRecords())
  observer.disconnect()
  leave()
  return { median, longestTask: Math.max(...tasks) }
}

const open = page()
// Has to finish before the measures run, so that the one for a repeated call really makes a second
// call.
await open.service.initializeServices(avatar.id)

export default bench({
  in: 'chromium',
  measures: [
    {
      name: 'initializeServices with 1,000 chats and 100,000 messages',
      atMost: 5,
      async bare() {
        const start = performance.now()
        // Without a declared version, Dexie opens the database as it is stored and reads the
        // layout from it, so tables are reached by name.
        const plain = await new Dexie(db.name).open()
        await plain.table('chats').toArray()
        const taken = performance.now() - start
        plain.close()
        return taken
      },
      async ours() {
        // Building the page is left out of the time; only `initializeServices` is measured.
        const { service, leave } = page()
        const start = performance.now()
        await service.initializeServices(avatar.id)
        const taken = performance.now() - start
        leave()
        return taken
      },
    },
    {
      name: 'a repeated initializeServices call',
      atMost: 50,
      ours: () => open.service.initializeServices(avatar.id),
    },
    {
      name: 'a chat of 50,000 rows, until its newest are listed, ten times',
      atMost: 3,
      async bare() {
        for (let time = 0; time < 10; time++)
          await open.service.db.messagesView
            .where('[chatId+pos]')
            .between([LONG, Dexie.minKey], [LONG, Dexie.maxKey])
            .reverse()
            .limit(20)
            .toArray()
      },
      async ours() {
        let taken = 0
        // `listed` closes the chat and drops its list each time, so all ten openings fill it
        // again.
        for (let time = 0; time < 10; time++) taken += await listed(open.service, LONG)
        return taken
      },
    },
    {
      name: 'opening a chat while a pool with 1,000 chats becomes ready',
      atMost: 1.5,
      async bare(relay) {
        const { service, connect, leave } = page(relay)
        await service.initializeServices(avatar.id)
        await connect()
        // Waits until the work after connecting has had time to settle, so the baseline opens the
        // same ten chats on a quiet page.
        await new Promise((resolve) => setTimeout(resolve, 1000))
        const median = await medianOfTen(service)
        leave()
        return median
      },
      ours: async (relay) => (await whileConnecting(relay)).median,
    },
    {
      name: 'the longest task while that pool becomes ready',
      atMost: 50,
      ours: async (relay) => (await whileConnecting(relay)).longestTask,
    },
  ],
})
