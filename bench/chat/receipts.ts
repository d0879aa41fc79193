/*
 * Measures the time from storing one read receipt until the receipt cache has been given the
 * updated list. A single watch is opened during setup and stays open for all runs, passing each
 * value to the cache and then resolving the promise from `nextShown`. Each run must ask for that
 * promise before it writes, and must use a reader who has not yet read the newest message.
 */
import { sleep } from '@/base/sleep'
import { MAX_RECEIPT_MEMBERS, ReadReceiptCache } from '@/chat/signals/caches'
import { LocalClient } from '@/client/local/local-client'
import { ChatDatabase } from '@/storage/database'
import type { SeatRow } from '@/storage/schema'
import { seatIdOf } from '@/storage/user/identities'
import { bench } from '../bench'
import { timed } from '../support/timed'

const CHAT = 'dev:tea:2NEpo7TZRRrL'
/** The largest group whose members send receipts. */
const MEMBERS = MAX_RECEIPT_MEMBERS
const MESSAGES = 50
const START = Date.UTC(2026, 4, 1)

const didOf = (person: number) => `did:kiv:avatar-${person}`.padEnd(60, 'x')
/**
 * The id joins message and reader, so storing the same pair again replaces the row instead of
 * adding one.
 */
const receipt = (message: number, person: number) => ({
  id: `${message}:${didOf(person)}`,
  chatId: CHAT,
  messageId: String(message),
  senderDid: didOf(person),
  senderName: didOf(person),
  readAt: new Date(START + person * 1000),
})

const db = new ChatDatabase('bench-receipts')
// Rows left from an earlier run would include receipts that the measure is meant to add.
await Promise.all(db.tables.map((table) => table.clear()))
await db.chatIntroductions.bulkPut(
  Array.from({ length: MEMBERS }, (_, person): SeatRow => ({
    id: seatIdOf(CHAT, didOf(person), START),
    chatId: CHAT,
    avatarId: didOf(person),
    avatarDid: didOf(person),
    avatarName: `Member ${person}`,
    avatarImage: 'x'.repeat(10_000),
    hotPublicKey: 'k'.repeat(124),
    isActive: true,
    introducedAt: new Date(START),
  })),
)
await db.messagesView.bulkPut(
  Array.from({ length: MESSAGES }, (_, at) => ({
    id: String(at),
    chatId: CHAT,
    senderAvatarId: didOf(0),
    type: 'text',
    content: 'Tea?',
    createdAt: new Date(START + at),
    ts: (START + at) * 1000,
    status: 'sent' as const,
  })),
)
// The newest message has been read by half of the members.
for (let at = 0; at < MESSAGES; at++)
  await db.readReceiptsView.bulkPut(
    Array.from({ length: at === MESSAGES - 1 ? MEMBERS / 2 : MEMBERS }, (_, person) =>
      receipt(at, person),
    ),
  )

const cache = new ReadReceiptCache()
let showNext = (): void => {}
/**
 * Holds one waiter at a time: a second call before the next value replaces the first, whose
 * promise then never resolves.
 */
const nextShown = () => new Promise<void>((shown) => (showNext = shown))
/**
 * Requested before the watch starts, so the first value can't slip by unnoticed.
 */
const opened = nextShown()
new LocalClient({ receipts: { db } }).watch(
  'receipts',
  { chat: CHAT, limit: MESSAGES },
  (value) => {
    // The cache is updated before the waiter is released, which keeps this work within the
    // measured time.
    cache.showForChat(CHAT, value.receipts)
    showNext()
  },
)
await opened
/**
 * Members below this number have already read the newest message, so this is the first who has
 * not. It moves up by one with each run.
 */
let readers = MEMBERS / 2

export default bench({
  in: 'chromium',
  measures: [
    {
      name: `showing that one more of ${MEMBERS} members has read the newest of ${MESSAGES} messages`,
      atMost: 50,
      async ours() {
        // The next change is shown at once only after a pause.
        await sleep(1100)
        return timed(async () => {
          const shown = nextShown()
          await db.readReceiptsView.put(receipt(MESSAGES - 1, readers++))
          await shown
        })
      },
    },
  ],
})
