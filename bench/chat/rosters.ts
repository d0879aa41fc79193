/*
 * Measures loading membership from storage: the periods of one chat with many membership rows, and
 * `warmAll` over the seats of 1,000 chats. Both kinds of rows are written through `ChatDatabase`,
 * while the baselines fetch them through plain Dexie without processing them. New caches are made
 * for every pass, so nothing is remembered from the one before. `longestTask` runs the same
 * warming again, but looks at how long the main thread was held and not at the total.
 */
import { Dexie, type Table } from 'dexie'
import { EventStore } from '@/chat/event-store'
import { MEMBERSHIP_VIEW_TYPES, MembershipPeriodsCache } from '@/chat/rosters/periods'
import { MembershipCache } from '@/chat/rosters/membership-cache'
import type { MessageView } from '@/protocol/types'
import { ChatDatabase } from '@/storage/database'
import { NEWEST_VERSION, type SeatRow, TABLE_LAYOUT } from '@/storage/schema'
import { bench } from '../bench'

const CHATS = 1000
const MEMBERS = 50
const PEOPLE = 2000
const START = Date.UTC(2026, 4, 1)
const LARGE = 'dev:large:2NEpo7TZRRrL'

const didOf = (person: number) => `did:kiv:${String(person).padStart(44, 'x')}`
const keyOf = (person: number) => String(person).padStart(124, 'k')
/**
 * Built once, so all seats of a person refer to the same text. The number in front makes each
 * person's picture different.
 */
const pictures = Array.from({ length: PEOPLE }, (_, person) => String(person).padEnd(1000, 'p'))

/** Builds the nth seat. Each person is a member of several chats. */
function seat(at: number): SeatRow {
  const chat = Math.floor(at / MEMBERS)
  const chatId = `dev:chat-${chat}:2NEpo7TZRRrL`
  // Each chat takes 50 neighbouring people and the next chat starts 37 further on, so chat 0 has
  // persons 0 to 49 and chat 1 has 37 to 86. Within a chat nobody repeats. The 50,000 seats give
  // each of the 2,000 people 25 on average.
  const person = (chat * 37 + (at % MEMBERS)) % PEOPLE
  return {
    id: `intro-${chatId}-${didOf(person)}-${START + at}`,
    chatId,
    avatarId: didOf(person),
    avatarDid: didOf(person),
    avatarName: `Person ${person}`,
    avatarImage: pictures[person]!,
    hotPublicKey: keyOf(person),
    coldPublicKey: keyOf(person),
    roles: ['member'],
    isActive: true,
    introducedAt: new Date(START + at * 1000),
  }
}

/**
 * Builds the nth membership row. Of every ten, seven are joins, two are leaves and one is a
 * removal.
 */
function membershipRow(at: number): MessageView {
  // A leave or removal concerns someone who joined five rows earlier in the same ten: row 17 is
  // the leave of person 12, and row 19 the removal of person 14.
  const did = didOf(at % 10 < 7 ? at : at - 5)
  const type = at % 10 < 7 ? 'avatar_introduction' : at % 10 < 9 ? 'leave' : 'participant_removed'
  const createdAt = new Date(START + at * 1000)
  return {
    id: `${(at * 2654435761) % 2 ** 32}-${at}`,
    chatId: LARGE,
    senderAvatarId: did,
    type,
    content: '',
    createdAt,
    ts: createdAt.getTime() * 1000,
    status: 'sent',
    technicalData: {
      type,
      chatId: LARGE,
      timestamp: createdAt,
      bound: true,
      avatarDid: did,
      avatarName: `Person ${at}`,
      participantDid: did,
      inviterDid: didOf(0),
      removedBy: didOf(0),
      hotPublicKey: keyOf(at),
    },
  }
}

const db = new ChatDatabase('bench-rosters')
await db.messagesView.bulkPut(Array.from({ length: 1000 }, (_, at) => membershipRow(at)))
for (let start = 0; start < CHATS * MEMBERS; start += 1000)
  await db.chatIntroductions.bulkPut(Array.from({ length: 1000 }, (_, at) => seat(start + at)))

/** The same database opened with plain Dexie, for the baselines. */
const plain = new Dexie(db.name, { cache: 'disabled' }) as Dexie & {
  messagesView: Table<MessageView, string>
  chatIntroductions: Table<SeatRow, string>
}
plain.version(NEWEST_VERSION).stores(TABLE_LAYOUT)

async function warmAll(): Promise<void> {
  const warmed = await new MembershipCache(new EventStore()).warmAll(db)
  if (warmed !== CHATS) throw new Error(`${warmed} chats were loaded`)
}

/** Returns the longest time, in milliseconds, for which `work` blocked the main thread. */
async function longestTask(work: () => Promise<void>): Promise<number> {
  // A message is bounced through the channel for as long as `work` runs. Each delivery needs a
  // free main thread, so a long gap between two deliveries means that something held it in
  // between.
  const { port1, port2 } = new MessageChannel()
  let last = performance.now()
  let longest = 0
  // Assigning `onmessage` also starts the port; with `addEventListener` it would need a call to
  // `start`.
  port1.onmessage = () => {
    const now = performance.now()
    longest = Math.max(longest, now - last)
    last = now
    port2.postMessage(null)
  }
  port2.postMessage(null)
  await work()
  // Closing the port ends the loop, which would otherwise go on posting messages after the
  // measurement.
  port1.close()
  return longest
}

export default bench({
  in: 'chromium',
  measures: [
    {
      name: 'periods of a chat with 1,000 membership rows, 20 times',
      atMost: 1.5,
      async bare() {
        // Each turn reads all the membership types within one read transaction, with one index
        // lookup for each type.
        for (let turn = 0; turn < 20; turn++)
          await plain.transaction('r', plain.messagesView, () =>
            Promise.all(
              MEMBERSHIP_VIEW_TYPES.map((type) =>
                plain.messagesView.where('[chatId+type]').equals([LARGE, type]).toArray(),
              ),
            ),
          )
      },
      async ours() {
        for (let turn = 0; turn < 20; turn++) {
          const periods = new MembershipPeriodsCache(new MembershipCache(new EventStore()))
          await periods.getPeriods(LARGE, db)
        }
      },
    },
    {
      name: '`warmAll` over 1,000 chats of 50 members',
      atMost: 1.5,
      async bare() {
        await plain.chatIntroductions.toArray()
      },
      ours: warmAll,
    },
    { name: 'the longest task during `warmAll`', atMost: 50, ours: () => longestTask(warmAll) },
  ],
})
