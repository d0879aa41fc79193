import { isChatStored } from '@/chat/receive/event-log'
import {
  DIRECT_REFUSED_KIND,
  DIRECT_REQUEST_KIND,
  isDirectRequestKnock,
} from '@/protocol/contact/knock-messages'
import type { ChatDatabase } from '@/storage/database'
import type { KnockRecord } from '@/storage/schema'
import { goneSince } from '@/storage/user/identities'
import { knockSubjectKey, offeredChat } from './knock-subjects'
import { isRequestedReturn } from './return-request'

export const KNOCK_PENDING_TTL_MS = 14 * 86_400_000
export const KNOCK_ANSWERED_TTL_MS = 86_400_000
export const KNOCK_MAX_PENDING_PER_SENDER = 5
export const KNOCK_MAX_PENDING_TOTAL = 200

/**
 * Which rows make room for a new one, first to last; the pending ones come after them. A declined
 * request is kept longer than its repeats, so that they do not bring it back.
 */
const ANSWERED = ['repeat', 'accepted', 'declined'] as const

type NewKnock = Omit<KnockRecord, 'status'>
type KnockSubject = Pick<KnockRecord, 'senderDid' | 'content'>

/** Of these kinds, only a sender's newest knock stays pending. */
const KINDS_SHOWN_ONCE: readonly string[] = [DIRECT_REQUEST_KIND, DIRECT_REFUSED_KIND]

/** Stores a knock, unless it is stored already. Returns the new row. */
export async function storeKnock(db: ChatDatabase, knock: NewKnock): Promise<KnockRecord | null> {
  // Read other tables outside the transaction, which would keep others from writing to them.
  const spared = await oldestOfAcquaintances(db)
  const isRequested = await isRequestedReturn(db, knock)
  const outcome = await store(db, knock, spared, isRequested ? 'accepted' : undefined)
  if (outcome !== 'accepted before') return outcome
  const hasChat = await areBothIn(db, offeredChat(knock) ?? '', knock.senderDid)
  const row = await store(db, knock, spared, hasChat ? 'repeat' : 'pending')
  return row === 'accepted before' ? null : row
}

/** Whether the chat is stored, and neither we nor the other person have left it or were removed. */
async function areBothIn(db: ChatDatabase, chatId: string, peerDid: string): Promise<boolean> {
  if (!(await isChatStored({ db }, chatId))) return false
  const own = await db.avatars.toArray()
  for (const did of [peerDid, ...own.map((avatar) => avatar.did)]) {
    const seat = await db.getIntroductionByDid(chatId, did)
    if (seat && goneSince(seat)) return false
  }
  return true
}

/** How many strangers' knocks a search finds. Each new knock replaces one of them. */
const STRANGERS_TO_FIND = 20
/** How long a search's result is reused, so that a flood of knocks does not repeat the search. */
const RESULT_VALID_MS = 1000

interface SearchResult {
  spared: Promise<readonly string[]>
  uses: number
  foundAt: number
}

const lastResults = new WeakMap<ChatDatabase, SearchResult>()

/**
 * Returns the knocks of people the user knows that are older than the first few of strangers, which make
 * room before them. Returns none while there is room.
 */
function oldestOfAcquaintances(db: ChatDatabase): Promise<readonly string[]> {
  const now = performance.now()
  let result = lastResults.get(db)
  if (!result || result.uses === STRANGERS_TO_FIND || now - result.foundAt > RESULT_VALID_MS) {
    result = { spared: findOldestOfAcquaintances(db), uses: 0, foundAt: now }
    lastResults.set(db, result)
  }
  result.uses++
  return result.spared
}

const findOldestOfAcquaintances = (db: ChatDatabase): Promise<string[]> =>
  db.transaction('r', db.knocks, db.contacts, db.chatIntroductions, async () => {
    const byAge = await db.knocks.orderBy('receivedAt').primaryKeys()
    const spared: string[] = []
    if (byAge.length + STRANGERS_TO_FIND < KNOCK_MAX_PENDING_TOTAL) return spared
    let strangers = 0
    for (let at = 0, size = STRANGERS_TO_FIND; at < byAge.length; at += size, size *= 2) {
      const rows = await db.knocks.bulkGet(byAge.slice(at, at + size))
      const found = rows.filter((row) => row !== undefined)
      const known = await knownAmong(
        db,
        found.map(({ senderDid }) => senderDid),
      )
      for (const { id, senderDid } of found)
        if (known.has(senderDid)) spared.push(id)
        else strangers++
      if (strangers >= STRANGERS_TO_FIND) break
    }
    return spared
  })

/** Returns those of the people who are contacts or have had a seat in one of our chats. */
async function knownAmong(
  { contacts, chatIntroductions }: ChatDatabase,
  dids: readonly string[],
): Promise<ReadonlySet<string>> {
  const known = await Promise.all([
    contacts.where('avatarDid').anyOf(dids).uniqueKeys(),
    chatIntroductions.where('avatarDid').anyOf(dids).uniqueKeys(),
  ])
  return new Set(known.flat().map(String))
}

/**
 * One transaction covers the checks and the write, because several knocks can arrive at once.
 * Without `decided`, an offer that was accepted before is not stored.
 */
const store = (
  db: ChatDatabase,
  knock: NewKnock,
  spared: readonly string[],
  decided?: 'accepted' | 'repeat' | 'pending',
) =>
  db.transaction('rw', db.knocks, async (): Promise<KnockRecord | null | 'accepted before'> => {
    const { knocks } = db
    // Of the other senders only the keys, since the rows hold whole messages.
    const [ofSender, byAge, ...answered] = await Promise.all([
      knocks.where({ senderDid: knock.senderDid }).toArray(),
      knocks.orderBy('receivedAt').primaryKeys(),
      ...ANSWERED.map((status) => knocks.where({ status }).primaryKeys()),
    ])
    if (ofSender.some(({ id }) => id === knock.id)) return null
    const earlier = sameSubject(knock, ofSender)
    const known = new Set(earlier.map((row) => row.status))
    const isRepeat = known.has('declined') || (known.has('pending') && !hasNewNote(knock, earlier))
    if (!isRepeat && known.has('accepted') && !decided) return 'accepted before'

    const status = isRepeat && decided !== 'accepted' ? 'repeat' : (decided ?? 'pending')
    const row: KnockRecord = { ...knock, status }
    const hidden = status === 'pending' ? olderPending(row, ofSender) : []
    const evicted = chooseEvicted(ofSender, byAge, spared, answered)
    await Promise.all([
      hidden.length && knocks.bulkPut(hidden.map((each) => ({ ...each, status: 'repeat' }))),
      // After that write, which may bring a row back.
      evicted.length && knocks.bulkDelete(evicted),
      knocks.put(row),
    ])
    if (evicted.length) console.log(`[KnockInbox] Knocks deleted to make room: ${evicted.length}`)
    return row
  })

/** Returns those of a sender's knocks that offer the same chat as this one. */
export function sameSubject(knock: KnockSubject, ofSender: readonly KnockRecord[]): KnockRecord[] {
  const subject = knockSubjectKey(knock)
  return subject ? ofSender.filter((row) => knockSubjectKey(row) === subject) : []
}

/** Whether the sender has written something that none of the earlier knocks says. */
function hasNewNote({ content }: KnockSubject, earlier: readonly KnockRecord[]): boolean {
  const note = noteOf(content)
  return Boolean(note) && !earlier.some((row) => noteOf(row.content) === note)
}

/** Returns what the sender of a request has written to the user, if anything. */
export const noteOf = (content: KnockRecord['content']): string | undefined =>
  isDirectRequestKnock(content) ? content.note : undefined

const olderPending = (newest: KnockRecord, ofSender: readonly KnockRecord[]): KnockRecord[] =>
  KINDS_SHOWN_ONCE.includes(newest.kind)
    ? ofSender.filter(({ status, kind }) => status === 'pending' && kind === newest.kind)
    : []

/**
 * Chooses which rows make room for one more knock of a sender. Strangers go first, since anybody can
 * knock under as many identities as they like.
 */
function chooseEvicted(
  ofSender: readonly KnockRecord[],
  byAge: readonly string[],
  spared: readonly string[],
  answered: readonly (readonly string[])[],
): string[] {
  const surplus = (count: number, limit: number) => Math.max(0, count - limit + 1)
  const oldestFirst = (ids: readonly string[]) => {
    const wanted = new Set(ids)
    return byAge.filter((id) => wanted.has(id))
  }
  const last = new Set(spared)
  const others = byAge.filter((id) => !last.has(id))
  const inOrder = [...new Set([...answered.flatMap(oldestFirst), ...others, ...byAge])]
  const own = new Set(ofSender.map(({ id }) => id))
  const evicted = new Set(
    inOrder
      .filter((id) => own.has(id))
      .slice(0, surplus(ofSender.length, KNOCK_MAX_PENDING_PER_SENDER)),
  )
  const wanted = evicted.size + surplus(byAge.length - evicted.size, KNOCK_MAX_PENDING_TOTAL)
  for (const id of inOrder) if (evicted.size < wanted) evicted.add(id)
  return [...evicted]
}

/** Returns the pending knocks, newest first. */
export const pendingKnocks = async ({ knocks }: ChatDatabase): Promise<KnockRecord[]> =>
  (await knocks.where({ status: 'pending' }).sortBy('receivedAt')).reverse()

/** Marks a knock as accepted or declined, and the pending knocks that offer the same chat too. */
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

/** Returns the refusals that a person sent before that time and that are still shown. */
export const shownRefusals = (
  { knocks }: ChatDatabase,
  senderDid: string,
  before: Date,
): Promise<KnockRecord[]> =>
  knocks
    .where({ senderDid })
    .filter(
      ({ status, kind, receivedAt }) =>
        status === 'pending' && kind === DIRECT_REFUSED_KIND && receivedAt < before,
    )
    .toArray()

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
