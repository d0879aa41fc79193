/*
 * Compares the functions that store, read, count and delete messages with simpler work on the same
 * tables. Measures that add messages get a new database for each run, while those on the chat of
 * 50,000 share one database, opened both through `ChatTables` and plainly. The rows for the write
 * baseline come from running `persistMessages` once at import, so both sides store the same
 * content. The fixtures are built in full before any measure starts.
 */
import { Dexie, type Table } from 'dexie'
import type { MessageView } from '@/protocol/types'
import { advanceReadCursor } from '@/storage/messages/read-cursors'
import {
  NEWEST_VERSION,
  TABLE_LAYOUT,
  type ChatRow,
  type TableName,
  type TableRows,
} from '@/storage/schema'
import { ChatTables } from '@/storage/db/tables'
import { persistMessages, type TimelineEntry } from '@/storage/messages/timeline'
import { countUnread } from '@/storage/messages/unread'
import { getChatMessageViews } from '@/storage/messages/message-queries'
import { newChatRow } from '@/storage/new-chat-row'
import { seatIdOf } from '@/storage/user/identities'
import { bench } from '../bench'
import { timed } from '../support/timed'

const CHAT = 'dev:tea:2NEpo7TZRRrL'
const LARGE = 'dev:large:2NEpo7TZRRrL'
const START = Date.UTC(2025, 4, 1)
const WORDS = 'утро чай дождь поезд билет письмо coffee river window evening garden letter'.split(
  ' ',
)

/** Opens the same tables with plain Dexie, without our hooks and caches. */
function plainDatabase(name: string) {
  const library = new Dexie(name, { cache: 'disabled' })
  // The version and layout match those of `ChatTables`, so this handle can open a database which
  // that class created.
  library.version(NEWEST_VERSION).stores(TABLE_LAYOUT)
  return library as Dexie & { [Name in TableName]: Table<TableRows[Name][0], TableRows[Name][1]> }
}

const chatRow = (id: string): ChatRow => newChatRow(id, { name: id, createdAt: new Date(START) })

/**
 * Everything follows from `at`, so a second call with the same number describes the same stored
 * message, which `deletingNewest` relies on. The words are picked by `(at * 7 + word * word) %
 * 12`, where 12 is the length of WORDS. For message 1 this gives 7, 8, 11 and 4, so the text
 * begins with "river window letter билет".
 */
const message = (at: number, chatId = CHAT): MessageView => ({
  id: `${chatId}-${at}`,
  chatId,
  senderAvatarId: `did:kiv:avatar-${at % 20}`,
  type: 'text',
  content: Array.from({ length: 12 }, (_, word) => WORDS[(at * 7 + word * word) % 12]).join(' '),
  createdAt: new Date(START + at * 1000),
  ts: (START + at * 1000) * 1000,
  status: 'sent',
  encryptionLevel: 'enhanced',
})

const entries = Array.from({ length: 2000 }, (_, at): TimelineEntry => {
  const sent = message(at)
  // The filler makes each envelope about one kilobyte long.
  const envelope = JSON.stringify({ v: 3, id: sent.id, c: CHAT, ts: sent.ts, e: 'x'.repeat(900) })
  return { message: sent, envelope, timestamp: sent.ts }
})

let databases = 0

/**
 * Opens a fresh database for each run, because rows deleted by an earlier run would slow down
 * reads.
 */
async function inNewStore<Database extends ChatTables | ReturnType<typeof plainDatabase>>(
  open: (name: string) => Database,
): Promise<Database> {
  const db = open(`bench-${databases++}`)
  await db.chats.put(chatRow(CHAT))
  // The twenty people are the ones that `message` uses as senders through `at % 20`, so each
  // sender has an introduction.
  await db.chatIntroductions.bulkPut(
    Array.from({ length: 20 }, (_, at) => ({
      id: seatIdOf(CHAT, `did:kiv:avatar-${at}`, START),
      chatId: CHAT,
      avatarId: `did:kiv:avatar-${at}`,
      avatarDid: `did:kiv:avatar-${at}`,
      avatarName: `Person ${at}`,
      hotPublicKey: '',
      isActive: true,
      introducedAt: new Date(START),
    })),
  )
  return db
}
const ourDatabase = () => inNewStore((name) => new ChatTables(name))

/** Returns the rows that `persistMessages` produces, for the baseline to write directly. */
async function finishedRows() {
  const db = await ourDatabase()
  await persistMessages(db, entries)
  const ids = entries.map(({ message: { id } }) => id)
  // `bulkGet` returns rows in the order of the ids, so a slice of `events` or `rows` covers the
  // same messages as that slice of `entries`.
  const [events, days, rows, chats] = await Promise.all([
    db.rawEvents.bulkGet(ids),
    db.chunkCache.toArray(),
    db.messagesView.bulkGet(ids),
    db.chats.toArray(),
  ])
  return { events: events.map((row) => row!), days, rows: rows.map((row) => row!), chats }
}
const finished = await finishedRows()

/** Builds a measure that writes `count` messages in batches of `size`. */
const writing = (size: number, count: number) => ({
  bare: async () => {
    // The database is created and filled before the clock starts.
    const db = await inNewStore(plainDatabase)
    return timed(async () => {
      // Each batch writes its own slice of events and rows, plus the finished days and chats in
      // full, in a single transaction. Batches of 100 make 20 transactions for 2,000 messages.
      // `count` must not exceed the 2,000 prepared entries.
      for (let at = 0; at < count; at += size)
        await db.transaction('rw', ['rawEvents', 'chunkCache', 'messagesView', 'chats'], () =>
          Promise.all([
            db.rawEvents.bulkPut(finished.events.slice(at, at + size)),
            db.chunkCache.bulkPut(finished.days),
            db.messagesView.bulkPut(finished.rows.slice(at, at + size)),
            db.chats.bulkPut(finished.chats),
          ]),
        )
    })
  },
  ours: async () => {
    const db = await ourDatabase()
    return timed(async () => {
      for (let at = 0; at < count; at += size)
        await persistMessages(db, entries.slice(at, at + size))
    })
  },
})

const ME = 'did:kiv:me'

/** Times 500 messages arriving in a closed chat with 4,500 unread, calling `after` for each. */
const arriving = (after: (db: ChatTables) => Promise<unknown>) => async () => {
  const db = await ourDatabase()
  await db.messagesView.bulkPut(Array.from({ length: 4500 }, (_, at) => message(at)))
  // The cursor is put one microsecond before the first message, so all 4,500 count as unread.
  await advanceReadCursor(db, CHAT, ME, START * 1000 - 1, '')
  // The first call is not timed, so whatever it has to work out once stays out of the result. The
  // baseline passes an empty function, and the ratio therefore shows the cost of counting alone.
  await after(db)
  return timed(async () => {
    for (let at = 4500; at < 5000; at++) {
      await persistMessages(db, [{ message: message(at) }])
      await after(db)
    }
  })
}

// Fixture: a chat of 50,000 messages

const large = new ChatTables('bench-large')
/**
 * A second connection to the database of `large`, so that both sides read the same rows.
 */
const plainLarge = plainDatabase('bench-large')

async function fill(chatId: string, count: number): Promise<void> {
  await large.chats.put(chatRow(chatId))
  for (let start = 0; start < count; start += 1000) {
    // The last batch may be smaller: a count of 50 gives a single batch of 50.
    const size = Math.min(1000, count - start)
    const messages = Array.from({ length: size }, (_, at) => message(start + at, chatId))
    await large.messagesView.bulkPut(messages.map((each) => ({ ...each, isDeleted: false })))
  }
}
await fill(LARGE, 50_000)

const DELETIONS = 40

/** Times deleting the newest messages one by one, then restores them. */
async function deletingNewest(chatId: string, count: number): Promise<number> {
  // Goes from the newest message backwards, so a chat of 50 loses numbers 49 to 10. The chat must
  // have at least DELETIONS messages.
  const newest = Array.from({ length: DELETIONS }, (_, at) => message(count - 1 - at, chatId))
  // The rows are saved before the deletions change them and are put back at the end, so the next
  // run finds the same messages.
  const rows = await large.messagesView.bulkGet(newest.map(({ id }) => id))
  // Makes the chat point to its newest message, so the first deletion hits the one that it names
  // as its last.
  await large.chats.update(chatId, { lastMessageId: newest[0]!.id })
  const taken = await timed(async () => {
    for (const target of newest) {
      const deletion = { ...target, id: `d-${target.id}`, type: 'message_delete' }
      await persistMessages(large, [{ message: { ...deletion, targetMessageId: target.id } }])
    }
  })
  await large.messagesView.bulkPut(rows.map((row) => row!))
  return taken
}

export default bench({
  in: 'chromium',
  measures: [
    { name: '2,000 messages with envelopes, 100 per call', atMost: 1.4, ...writing(100, 2000) },
    { name: '500 messages with envelopes, one per call', atMost: 2, ...writing(1, 500) },
    {
      name: 'the newest 100 rows of a chat of 50,000, 200 times',
      atMost: 1.2,
      // The index orders a chat's rows by position, so reading it backwards from the end finds the
      // newest hundred without touching the rest.
      async bare() {
        for (let turn = 0; turn < 200; turn++)
          await plainLarge.messagesView
            .where('[chatId+pos]')
            .between([LARGE, Dexie.minKey], [LARGE, Dexie.maxKey])
            .reverse()
            .limit(100)
            .toArray()
      },
      async ours() {
        for (let turn = 0; turn < 200; turn++) await getChatMessageViews(large, LARGE)
      },
    },
    {
      name: '500 messages into a closed chat with 4,500 unread, counted after each',
      atMost: 1.3,
      bare: arriving(async () => {}),
      ours: arriving((db) => countUnread(db, CHAT, ME, 'me')),
    },
    {
      name: `deleting the newest message of a chat of 50,000, ${DELETIONS} times`,
      atMost: 1.5,
      // The baseline deletes with the same code in a chat of only 50 messages. The ratio thus
      // shows whether the cost grows with the size of the chat, not how the code compares with
      // plain Dexie.
      async bare() {
        await fill(CHAT, 50)
        return deletingNewest(CHAT, 50)
      },
      ours: () => deletingNewest(LARGE, 50_000),
    },
  ],
})
