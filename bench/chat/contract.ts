/*
 * Compares the local client's chat list, receipts, timeline and members view with simpler reads of
 * the same data. Top-level awaits fill one database through a plain Dexie connection before the
 * measures are exported, and `LocalClient` then reads those rows through `ChatDatabase`. The list
 * and receipt readers throw on a wrong count, so a short answer can't pass as a fast one.
 * `nextList` and the members measures return milliseconds they counted themselves, which keeps
 * setup and waiting out of the figure. The members measures use no stored rows: they drive a fake
 * roster source and a captured animation frame.
 */
import { Dexie, type Table } from 'dexie'
import { ChatRoster } from '@/chat/rosters/roster'
import { once } from '@/client/contract/once'
import type { ReceiptEntry } from '@/client/contract/types'
import { LocalClient } from '@/client/local/local-client'
import type { RosterSource } from '@/client/local/deps'
import { CHAT_LIST_GAP_MS } from '@/client/local/watches/chats'
import { membersViewOf } from '@/client/local/watches/members'
import type { MessageView } from '@/protocol/types'
import { ChatDatabase } from '@/storage/database'
import {
  type ChatRow,
  NEWEST_VERSION,
  type ReadReceiptRow,
  type SeatRow,
  TABLE_LAYOUT,
  type TableName,
  type TableRows,
} from '@/storage/schema'
import { seatIdOf } from '@/storage/user/identities'
import { bench } from '../bench'

const START = Date.UTC(2026, 4, 1)
const CHATS = 1000
/** Three in ten chats are direct chats. */
const isDirect = (at: number) => at % 10 < 3
const LARGE = 'dev:large:2NEpo7TZRRrL'
const READ = 'dev:read:2NEpo7TZRRrL'
const SMALL = 'dev:small:2NEpo7TZRRrL'

/**
 * Padding to 44 characters gives every DID the same length, and the filler is not a digit, so two
 * numbers can't produce the same DID.
 */
const didOf = (person: number) => `did:kiv:avatar-${String(person).padStart(44, 'x')}`
const ME = didOf(0)
const picture = 'p'.repeat(1000)

// Database fixture

const db = new ChatDatabase('bench-contract')
await db.open()

/** The same database opened with plain Dexie, for the baselines. */
const plain = new Dexie(db.name, { cache: 'disabled' }) as Dexie & {
  [Name in TableName]: Table<TableRows[Name][0], TableRows[Name][1]>
}
// The version and layout must be declared before the first query, because Dexie opens the database
// on demand. `db` has already been opened above, so its tables exist by then.
plain.version(NEWEST_VERSION).stores(TABLE_LAYOUT)

const chatId = (at: number) => `dev:chat-${at}:2NEpo7TZRRrL`

/**
 * 7919 shares no factor with 1,000, so the multiplication shuffles the activity times without
 * repeating one: chat 1 gets second 919 and chat 2 gets second 838. Unread counts stay between 0
 * and 4, which `nextList` relies on.
 */
const chatRow = (at: number): ChatRow => ({
  id: chatId(at),
  name: `Chat ${at}`,
  type: isDirect(at) ? 'direct' : 'group',
  ...(isDirect(at) && { targetDid: didOf(at + 1) }),
  creatorDid: ME,
  createdAt: new Date(START),
  lastActivity: new Date(START + ((at * 7919) % CHATS) * 1000),
  lastMessageId: `message-${at}`,
  lastMessagePreview: 'Tea?',
  lastMessage: { kind: 'text', text: 'Tea?', author: didOf(at + 1) },
  lastMessageSenderId: didOf(at + 1),
  avatar: picture,
  unreadCount: at % 5,
  isArchived: false,
  isPinned: false,
  encryptionMode: 'enhanced',
})

const seat = (chat: string, person: number): SeatRow => ({
  id: seatIdOf(chat, didOf(person), START),
  chatId: chat,
  avatarId: didOf(person),
  avatarDid: didOf(person),
  avatarName: `Person ${person}`,
  avatarImage: picture,
  hotPublicKey: 'k'.repeat(124),
  coldPublicKey: 'k'.repeat(124),
  roles: [person ? 'member' : 'creator'],
  isActive: true,
  introducedAt: new Date(START),
})

/** The seats of a chat: ours, plus one other in a direct chat or nine in a group. */
const seatsIn = (at: number) =>
  Array.from({ length: isDirect(at) ? 2 : 10 }, (_, place) => seat(chatId(at), place && at + place))

/**
 * Seats come to 7,600: 300 direct chats of two and 700 groups of ten. In a group the others are
 * the people numbered just after the chat, so chat 3 holds person 0 and persons 4 to 12. Contacts
 * start at person 1, which leaves us out, and every fourth one has a nickname.
 */
async function fillChats(): Promise<void> {
  const all = Array.from({ length: CHATS }, (_, at) => at)
  await plain.chats.bulkPut(all.map(chatRow))
  await plain.chatIntroductions.bulkPut(all.flatMap(seatsIn))
  await plain.contacts.bulkPut(
    Array.from({ length: 300 }, (_, at) => ({
      id: `contact-${at}`,
      localUserId: 'me',
      avatarDid: didOf(at + 1),
      ...(at % 4 === 0 && { nickname: `Friend ${at}` }),
      group: 'other',
      lastKnownName: `Person ${at + 1}`,
      publicKeys: [],
      addedAt: new Date(START),
      commonChats: [chatId(at)],
    })),
  )
}

const messageId = (chat: string, at: number) => `${chat}-${at}`

/**
 * `ts` is in microseconds, about 1.8e15 here, which is still below the largest exact integer. The
 * genesis message gets position 0 and so sorts before all the others in the `[chatId+pos]` index.
 */
function message(chat: string, at: number): MessageView {
  const createdAt = new Date(START + at * 1000)
  const ts = createdAt.getTime() * 1000
  return {
    id: messageId(chat, at),
    chatId: chat,
    senderAvatarId: didOf(at % 5),
    type: at ? 'text' : 'genesis',
    content: 'Would you like some tea this morning?',
    createdAt,
    ts,
    pos: at ? ts : 0,
    status: 'sent',
    isDeleted: false,
  }
}

/**
 * Five readers per message means that the newest 50 messages have 250 receipts, the number that
 * `receiptsIn` expects.
 */
const receiptsOf = (chat: string, at: number): ReadReceiptRow[] =>
  Array.from({ length: 5 }, (_, reader) => ({
    id: `${messageId(chat, at)}:${didOf(reader)}`,
    chatId: chat,
    messageId: messageId(chat, at),
    senderDid: didOf(reader),
    senderName: '',
    readAt: new Date(START + at * 1000 + reader),
  }))

/**
 * Adds no row to `chats`, so these extra chats don't change the count that `firstList` checks,
 * even though person 0 gets a seat in those with receipts.
 */
async function fillMessages(chat: string, count: number, areRead: boolean): Promise<void> {
  if (areRead)
    await plain.chatIntroductions.bulkPut([0, 1, 2, 3, 4].map((reader) => seat(chat, reader)))
  // Writing in batches limits the size of one transaction. With receipts, a full batch is 2,000
  // messages and 10,000 receipt rows; a count of 200 makes a single short batch.
  for (let start = 0; start < count; start += 2000) {
    const places = Array.from({ length: Math.min(2000, count - start) }, (_, at) => start + at)
    await plain.messagesView.bulkPut(places.map((at) => message(chat, at)))
    if (areRead) await plain.readReceiptsView.bulkPut(places.flatMap((at) => receiptsOf(chat, at)))
  }
}

await fillChats()
await fillMessages(SMALL, 200, true)
await fillMessages(READ, 20_000, true)
await fillMessages(LARGE, 100_000, false)

// Client under test

const client = new LocalClient({
  chats: { db, localUserId: () => 'me', myDid: () => ME, pools: () => ({ slugs: ['dev'] }) },
  timeline: { db },
  receipts: { db },
})

async function firstList(): Promise<void> {
  const rows = await once(client, 'chats', {})
  if (rows.length !== CHATS) throw new Error(`${rows.length} chats are listed`)
}

let writes = 0

/**
 * Returns the milliseconds from a write to one chat until the updated list arrives, minus the
 * list's throttle interval.
 */
async function nextList(): Promise<number> {
  // The counter makes the value new for each call. The first is 1001, which no fixture row has, so
  // an older list can't be mistaken for the updated one.
  const unreadCount = 1000 + ++writes
  // Both start as functions that do nothing, because the watcher may run before the real ones are
  // assigned.
  let listed = () => {}
  let stop = () => {}
  const first = new Promise<void>((resolve) => {
    stop = client.watch('chats', {}, (rows) => {
      resolve()
      if (rows.some((row) => row.unreadCount === unreadCount)) listed()
    })
  })
  // The first list is awaited before the write, so loading it is not part of the measured time.
  await first
  // `listed` must be replaced before the write. Otherwise the update could arrive while it still
  // does nothing, and the wait would never end.
  const next = new Promise<void>((resolve) => (listed = resolve))
  await db.chats.update(chatId(500), { unreadCount })
  const start = performance.now()
  await next
  stop()
  return performance.now() - start - CHAT_LIST_GAP_MS
}

/** A single read is too fast to time reliably, so reads are repeated. */
const TURNS = 20

async function repeated(work: () => Promise<unknown>): Promise<void> {
  for (let turn = 0; turn < TURNS; turn++) await work()
}

/**
 * The bounds cover every position within one chat, and walking the index backwards lets the limit
 * stop after the 50 highest positions. Nothing is read until a caller runs the collection.
 */
const newestRows = (chat: string) =>
  plain.messagesView
    .where('[chatId+pos]')
    .between([chat, Dexie.minKey], [chat, Dexie.maxKey])
    .reverse()
    .limit(50)

const bareReceipts = () =>
  plain.transaction('r', plain.messagesView, plain.readReceiptsView, async () => {
    // Only the message ids are needed to look up receipts, so the message rows themselves are not
    // loaded.
    const ids = await newestRows(READ).primaryKeys()
    await Promise.all(
      ids.map((id) =>
        plain.readReceiptsView.where('[chatId+messageId]').equals([READ, id]).toArray(),
      ),
    )
  })

async function receiptsIn(chat: string): Promise<ReceiptEntry[]> {
  const { receipts } = await once(client, 'receipts', { chat, limit: 50 })
  if (receipts.length !== 250) throw new Error(`${receipts.length} receipts are shown`)
  return receipts
}

// Member list

const JOINS = 500
/** Building the member list once is too fast to time reliably, so it is repeated. */
const BURSTS = 40

/** Creates a fake roster source to which members can be added one by one. */
function joinedChat() {
  const roster = new ChatRoster()
  let changed = () => {}
  const source: RosterSource = {
    myDid: () => ME,
    active: () => roster.getActive(),
    former: () => roster.getFormer(),
    loaded: () => true,
    ensure() {},
    keyRotation: () => undefined,
    // Keeps one listener only; a later registration replaces the earlier one.
    onChanged(listener) {
      changed = listener
      return () => {}
    },
  }
  const join = (person: number) =>
    roster.addMember({
      did: didOf(person),
      name: `Person ${person}`,
      joinedAt: new Date(START),
      roles: [person ? 'member' : 'creator'],
    })
  // `join` changes the roster silently, and listeners hear of it only through `tell`. The arrow
  // function looks up `changed` at call time; handing out `changed` itself would pass on the
  // initial empty function.
  return { source, join, tell: () => changed() }
}

const nextFrame = () => new Promise((resolve) => requestAnimationFrame(resolve))

/** Returns the milliseconds that the members view spends on a burst of joins within one frame. */
async function burst(): Promise<number> {
  const { source, join, tell } = joinedChat()
  let taken = 0
  const timed = (work: () => void) => {
    const start = performance.now()
    work()
    taken += performance.now() - start
  }
  // Requesting a frame wakes another thread of the browser. The baseline's frame is not timed either.
  const { requestAnimationFrame } = globalThis
  const draws: FrameRequestCallback[] = []
  // Frame callbacks are collected instead of scheduled, so that they can be run and timed by hand.
  // `push` returns the new length, which serves as the frame's handle.
  globalThis.requestAnimationFrame = (draw) => draws.push(draw)
  const members = new LocalClient({ membership: source })
  let shown = 0
  const stop = members.watch('members', { chat: LARGE }, ({ active }) => (shown = active.length))
  // The roster is filled outside the clock, so only the handling of the 500 notices is timed.
  for (let person = 0; person < JOINS; person++) join(person)
  timed(() => {
    for (let person = 0; person < JOINS; person++) tell()
  })
  // Must be restored before `nextFrame`, whose own callback would otherwise land in `draws` and
  // leave the await hanging.
  globalThis.requestAnimationFrame = requestAnimationFrame
  await nextFrame()
  timed(() => draws.forEach((draw) => draw(performance.now())))
  stop()
  if (shown !== JOINS) throw new Error(`${shown} members are shown`)
  return taken
}

export default bench({
  in: 'chromium',
  measures: [
    {
      name: 'the first chat list of 1,000 chats',
      atMost: 2,
      async bare() {
        await Promise.all([
          plain.chats.toArray(),
          plain.contacts.where({ localUserId: 'me' }).toArray(),
          plain.chatIntroductions.where({ avatarDid: ME }).toArray(),
        ])
      },
      ours: firstList,
    },
    {
      name: 'the list update after a write to one chat',
      atMost: 0.1,
      bare: firstList,
      ours: nextList,
    },
    {
      name: `receipts of 50 messages in a chat of 20,000, ${TURNS} times`,
      atMost: 2,
      bare: () => repeated(bareReceipts),
      ours: () => repeated(() => receiptsIn(READ)),
    },
    {
      name: 'the same against a chat of 200',
      atMost: 1.5,
      // Both sides make the same client call for 250 receipts, so the difference comes from the
      // length of the chat: 200 messages against 20,000.
      bare: () => repeated(() => receiptsIn(SMALL)),
      ours: () => repeated(() => receiptsIn(READ)),
    },
    {
      name: `the newest 50 of 100,000 messages, ${TURNS} times`,
      atMost: 2,
      bare: () =>
        repeated(() => db.getChatMessageViews(LARGE, { limit: 50, includeDeleted: true })),
      ours: () => repeated(() => once(client, 'timeline', { chat: LARGE, limit: 50 })),
    },
    {
      name: `the members view handling 500 joins in one frame, ${BURSTS} times`,
      atMost: 1.2,
      // Builds the view once per turn, while `burst` sends 500 notices, so the comparison shows
      // whether a burst costs about as much as one build.
      async bare() {
        let taken = 0
        for (let turn = 0; turn < BURSTS; turn++) {
          const { source, join } = joinedChat()
          for (let person = 0; person < JOINS; person++) join(person)
          await nextFrame()
          const start = performance.now()
          membersViewOf(source, LARGE)
          taken += performance.now() - start
        }
        return taken
      },
      async ours() {
        let taken = 0
        for (let turn = 0; turn < BURSTS; turn++) taken += await burst()
        return taken
      },
    },
  ],
})
