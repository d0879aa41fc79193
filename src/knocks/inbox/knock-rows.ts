import { DIRECT_REFUSED_KIND, DIRECT_REQUEST_KIND } from '@/protocol/contact/knock-messages'
import type { ChatDatabase } from '@/storage/database'
import type { KnockRecord } from '@/storage/schema'
import { knockSubjectKey, offeredChat } from './knock-subjects'

export const KNOCK_PENDING_TTL_MS = 14 * 86_400_000
export const KNOCK_ANSWERED_TTL_MS = 86_400_000
export const KNOCK_MAX_PENDING_PER_SENDER = 5
export const KNOCK_MAX_PENDING_TOTAL = 200

type KnockStatus = KnockRecord['status']

/**
 * Which rows make room for a new one, first to last. A declined request is kept longer than its
 * repeats, so that they do not bring it back.
 */
const EVICTION_ORDER: readonly (readonly KnockStatus[])[] = [
  ['repeat'],
  ['accepted', 'declined'],
  ['pending'],
]

/** Of these kinds, only a sender's newest knock stays pending. */
const KINDS_SHOWN_ONCE: readonly string[] = [DIRECT_REQUEST_KIND, DIRECT_REFUSED_KIND]

/**
 * Stores a knock, unless it is stored already. Returns the new row. One transaction covers the
 * checks and the write, because several knocks can arrive at once.
 */
export const storeKnock = (
  db: ChatDatabase,
  knock: Omit<KnockRecord, 'status'>,
): Promise<KnockRecord | null> =>
  db.transaction('rw', db.knocks, db.chats, async () => {
    if (await db.knocks.get(knock.id)) return null
    const status = (await isRepeat(db, knock)) ? 'repeat' : 'pending'
    await evictOverflow(db, knock.senderDid)
    const row: KnockRecord = { ...knock, status }
    await db.knocks.put(row)
    if (status === 'pending' && KINDS_SHOWN_ONCE.includes(row.kind)) await hideOlderPending(db, row)
    return row
  })

/** Whether the same offer is waiting, was declined, or was accepted and its chat still exists. */
async function isRepeat(
  db: ChatDatabase,
  knock: Pick<KnockRecord, 'senderDid' | 'content'>,
): Promise<boolean> {
  const known = new Set((await rowsOfSubject(db, knock)).map(({ status }) => status))
  if (known.has('pending') || known.has('declined')) return true
  return known.has('accepted') && Boolean(await db.chats.get(offeredChat(knock) ?? ''))
}

async function rowsOfSubject(
  db: ChatDatabase,
  knock: Pick<KnockRecord, 'senderDid' | 'content'>,
): Promise<KnockRecord[]> {
  const subject = knockSubjectKey(knock)
  if (!subject) return []
  const rows = await db.knocks.where({ senderDid: knock.senderDid }).toArray()
  return rows.filter((row) => knockSubjectKey(row) === subject)
}

async function hideOlderPending(db: ChatDatabase, newest: KnockRecord): Promise<void> {
  await db.knocks
    .where({ senderDid: newest.senderDid })
    .filter((row) => row.status === 'pending' && row.kind === newest.kind && row.id !== newest.id)
    .modify({ status: 'repeat' })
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
    const others = (await rowsOfSubject(db, row)).filter((each) => each.status === 'pending')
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

/** Makes room for one more knock of this sender. */
async function evictOverflow({ knocks }: ChatDatabase, senderDid: string): Promise<void> {
  const ofSender = knocks.where({ senderDid })
  const surplus = (count: number, limit: number) => Math.max(0, count - limit + 1)
  const senderSurplus = surplus(await ofSender.count(), KNOCK_MAX_PENDING_PER_SENDER)
  const victims = new Set<string>()
  if (senderSurplus) {
    const rows = await ofSender.sortBy('receivedAt')
    const ranked = EVICTION_ORDER.flatMap((group) =>
      rows.filter(({ status }) => group.includes(status)),
    )
    for (const { id } of ranked.slice(0, senderSurplus)) victims.add(id)
  }

  const left = surplus((await knocks.count()) - victims.size, KNOCK_MAX_PENDING_TOTAL)
  if (left) {
    const wanted = victims.size + left
    const byAge = await knocks.orderBy('receivedAt').primaryKeys()
    for (const group of EVICTION_ORDER) {
      if (victims.size >= wanted) break
      const ids = new Set(await knocks.where('status').anyOf(group).primaryKeys())
      for (const id of byAge) if (victims.size < wanted && ids.has(id)) victims.add(id)
    }
  }
  if (!victims.size) return
  await knocks.bulkDelete([...victims])
  console.log(`[KnockInbox] Knocks deleted to make room: ${victims.size}`)
}
