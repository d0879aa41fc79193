import { DIRECT_REFUSED_KIND, DIRECT_REQUEST_KIND } from '@/protocol/contact/knock-messages'
import type { ChatDatabase } from '@/storage/database'
import type { KnockRecord } from '@/storage/schema'
import { knockSubjectKey, offeredChat } from './knock-subjects'

export const KNOCK_PENDING_TTL_MS = 14 * 86_400_000
export const KNOCK_ANSWERED_TTL_MS = 86_400_000
export const KNOCK_MAX_PENDING_PER_SENDER = 5
export const KNOCK_MAX_PENDING_TOTAL = 200

/**
 * Which rows make room for a new one, first to last. A declined request is kept longer than its
 * repeats, so that they do not bring it back.
 */
const EVICTION_ORDER = ['repeat', 'accepted', 'declined', 'pending'] as const

type KnockSubject = Pick<KnockRecord, 'senderDid' | 'content'>

/** Of these kinds, only a sender's newest knock stays pending. */
const KINDS_SHOWN_ONCE: readonly string[] = [DIRECT_REQUEST_KIND, DIRECT_REFUSED_KIND]

/**
 * Stores a knock, unless it is stored already. Returns the new row. One transaction covers the
 * checks and the write, because several knocks can arrive at once.
 */
export async function storeKnock(
  db: ChatDatabase,
  knock: Omit<KnockRecord, 'status'>,
): Promise<KnockRecord | null> {
  const { knocks } = db
  const hasChat = await isChatStored(db, offeredChat(knock))
  return db.transaction('rw', knocks, async () => {
    const [ofSender, total] = await Promise.all([
      knocks.where({ senderDid: knock.senderDid }).toArray(),
      knocks.count(),
    ])
    if (ofSender.some(({ id }) => id === knock.id)) return null
    const status = isRepeat(knock, ofSender, hasChat) ? 'repeat' : 'pending'
    const row: KnockRecord = { ...knock, status }
    const evicted = await chooseEvicted(knocks, ofSender, total)
    const hidden = status === 'pending' ? olderPending(row, ofSender) : []
    await Promise.all([
      hidden.length && knocks.bulkPut(hidden.map((each) => ({ ...each, status: 'repeat' }))),
      // After that write, which may bring a row back.
      evicted.length && knocks.bulkDelete(evicted),
      knocks.put(row),
    ])
    if (evicted.length) console.log(`[KnockInbox] Knocks deleted to make room: ${evicted.length}`)
    return row
  })
}

const isChatStored = async ({ chats }: ChatDatabase, chatId: string | undefined) =>
  chatId !== undefined && (await chats.where({ id: chatId }).count()) > 0

/** Whether the same offer is waiting, was declined, or was accepted and its chat still exists. */
function isRepeat(
  knock: KnockSubject,
  ofSender: readonly KnockRecord[],
  hasChat: boolean,
): boolean {
  const known = new Set(sameSubject(knock, ofSender).map(({ status }) => status))
  return known.has('pending') || known.has('declined') || (known.has('accepted') && hasChat)
}

function sameSubject(knock: KnockSubject, ofSender: readonly KnockRecord[]): KnockRecord[] {
  const subject = knockSubjectKey(knock)
  return subject ? ofSender.filter((row) => knockSubjectKey(row) === subject) : []
}

const olderPending = (newest: KnockRecord, ofSender: readonly KnockRecord[]): KnockRecord[] =>
  KINDS_SHOWN_ONCE.includes(newest.kind)
    ? ofSender.filter(({ status, kind }) => status === 'pending' && kind === newest.kind)
    : []

/** Chooses which rows make room for one more knock of a sender. */
async function chooseEvicted(
  knocks: ChatDatabase['knocks'],
  ofSender: readonly KnockRecord[],
  total: number,
): Promise<string[]> {
  const surplus = (count: number, limit: number) => Math.max(0, count - limit + 1)
  const ranked = EVICTION_ORDER.flatMap((status) =>
    ofSender
      .filter((row) => row.status === status)
      .sort((a, b) => a.receivedAt.getTime() - b.receivedAt.getTime()),
  )
  const own = ranked.slice(0, surplus(ofSender.length, KNOCK_MAX_PENDING_PER_SENDER))
  const evicted = new Set(own.map(({ id }) => id))
  const wanted = evicted.size + surplus(total - evicted.size, KNOCK_MAX_PENDING_TOTAL)
  if (wanted === evicted.size) return [...evicted]

  // Read only the keys, since the rows hold whole messages.
  const [byAge, ...groups] = await Promise.all([
    knocks.orderBy('receivedAt').primaryKeys(),
    ...EVICTION_ORDER.map((status) => knocks.where({ status }).primaryKeys()),
  ])
  for (const group of groups) {
    const ids = new Set(group)
    for (const id of byAge) if (evicted.size < wanted && ids.has(id)) evicted.add(id)
  }
  return [...evicted]
}

/** Returns the pending knocks, newest first. */
export const pendingKnocks = async ({ knocks }: ChatDatabase): Promise<KnockRecord[]> =>
  (await knocks.where({ status: 'pending' }).sortBy('receivedAt')).reverse()

/** Answers a knock, and with it the pending rows of the same offer. */
export const answerPendingKnock = (
  db: ChatDatabase,
  id: string,
  status: 'accepted' | 'declined',
): Promise<void> =>
  db.transaction('rw', db.knocks, async () => {
    const row = await db.knocks.get(id)
    if (!row) return
    const ofSender = await db.knocks.where({ senderDid: row.senderDid }).toArray()
    const others = sameSubject(row, ofSender).filter((each) => each.status === 'pending')
    const ids = [id, ...others.map((each) => each.id)]
    await db.knocks.bulkUpdate(ids.map((key) => ({ key, changes: { status } })))
  })

/** Deletes expired rows and returns their number. */
export async function sweepExpiredKnocks(db: ChatDatabase, now: number): Promise<number> {
  const oldest = new Date(now - KNOCK_ANSWERED_TTL_MS)
  const deleted = await db.knocks
    .where('receivedAt')
    .below(oldest)
    .filter(
      ({ status, receivedAt }) =>
        status !== 'pending' || now - receivedAt.getTime() > KNOCK_PENDING_TTL_MS,
    )
    .delete()
  if (deleted) console.log(`[KnockInbox] Expired knocks deleted: ${deleted}`)
  return deleted
}
