import { logError } from '@/base/errors'
import { Listeners } from '@/base/listeners'
import {
  DIRECT_REQUEST_NOTE_LIMIT,
  isDirectRefusedKnock,
  isDirectRequestKnock,
} from '@/protocol/contact/knock-messages'
import type { PeerCard } from '@/protocol/contact/cards'
import { nameInSeat } from '@/protocol/crypto/did'
import type { ChatDatabase } from '@/storage/database'
import { liveQuery } from '@/storage/db/live-query'
import type { KnockRecord } from '@/storage/schema'
import { findNamedSeats } from '@/storage/user/identities'
import { answersElsewhere, knockedAt, withoutBlockedChats } from './inbox/answers-elsewhere'
import { answerPendingKnock, pendingKnocks, shownRefusals } from './inbox/knock-rows'

/** A pending knock as the chat list shows it. */
export interface KnockViewRow {
  id: string
  from: { id: string; name: string }
  text?: string
  /** Set on a refusal of our own request: its reason, such as "blocked". */
  refusal?: string
  /** ISO 8601 timestamp. */
  at: string
}

export interface KnockSendParams {
  /** The person's DID. */
  to: string
  chat?: string
  /** The chat name that the person is shown. */
  name?: string
  text?: string
  /** True if the user has already agreed to share the chat's keys. */
  confirmed?: boolean
  card?: PeerCard
}

export interface KnockFeedDeps {
  db: ChatDatabase
  /** Accepts a knock and returns the id of the joined chat. */
  accept: (id: string) => Promise<string>
  decline: (id: string) => Promise<void>
  /** Knocks for a direct chat and returns its id. */
  send: (params: KnockSendParams) => Promise<string>
}

/** The pending knocks for the screens, kept up to date with the table, whichever tab changes it. */
export function createKnockFeed({ db, accept, decline, send }: KnockFeedDeps) {
  const listeners = new Listeners<[]>('[knocks] Feed:')
  let rows: KnockViewRow[] = []
  let stop: (() => void) | undefined

  const read = async () => {
    const pending = await withoutBlockedChats(db, await pendingKnocks(db))
    // Later requests for a declined chat are new ones if the user has entered it since, perhaps on another device.
    const declined = await db.knocks.where({ status: 'declined' }).toArray()
    const answers = new Map([
      ...(await answersElsewhere(db, [...pending, ...declined])),
      ...(await endedRefusals(db, pending)),
    ])
    const open = pending.filter(({ id }) => !answers.has(id))
    const refusing = await refusingPeers(db, open)
    return { answers, next: open.flatMap((knock) => knockViewRow(knock, refusing) ?? []) }
  }
  const show = ({ answers, next }: Awaited<ReturnType<typeof read>>) => {
    rows = next
    listeners.emit()
    for (const [id, answer] of answers)
      answerPendingKnock(db, id, answer).catch(logError('[knocks] Answer not taken over:'))
  }
  const warn = (error: unknown) => console.warn('[knocks] Not read:', error)

  return {
    peek: () => rows,
    refresh: () => read().then(show, warn),
    onChanged(listener: () => void): () => void {
      const remove = listeners.add(listener)
      stop ??= liveQuery(read).subscribe({ next: show, error: warn }).unsubscribe
      return () => {
        remove()
        if (listeners.size) return
        stop?.()
        stop = undefined
      }
    },
    accept,
    decline,
    async send(params: KnockSendParams): Promise<string> {
      const askedAt = new Date()
      const chatId = await send(params)
      // An earlier refusal may no longer hold: the person may have unblocked the user.
      for (const { id } of await shownRefusals(db, params.to, askedAt)) await decline(id)
      return chatId
    },
  }
}

/**
 * Returns as dismissed the refusals by those who have joined our direct chat since. Otherwise they would be shown
 * again once that chat is deleted.
 */
async function endedRefusals(
  db: ChatDatabase,
  knocks: readonly KnockRecord[],
): Promise<[id: string, answer: 'declined'][]> {
  const refusals = knocks.filter(({ content }) => isDirectRefusedKnock(content))
  if (!refusals.length) return []
  const dids = refusals.map(({ senderDid }) => senderDid)
  const seats = await db.chatIntroductions.where('avatarDid').anyOf(dids).toArray()
  const joined = seats.filter(({ hotPublicKey }) => hotPublicKey)
  const chats = await db.chats.bulkGet(joined.map(({ chatId }) => chatId))
  const direct = joined.filter((_, at) => chats[at]?.type === 'direct')
  const hasEnded = (refusal: KnockRecord) =>
    direct.some(
      // A seat is dated by the invite, if there was one, but a join also announces the name.
      ({ avatarDid, introducedAt, profileAt = introducedAt }) =>
        avatarDid === refusal.senderDid && profileAt.getTime() > knockedAt(refusal),
    )
  return refusals.filter(hasEnded).map(({ id }) => [id, 'declined'])
}

/** Returns the names of those who refused us and with whom we have a direct chat, by DID. */
async function refusingPeers(
  db: ChatDatabase,
  knocks: readonly KnockRecord[],
): Promise<ReadonlyMap<string, string>> {
  const refusing = knocks.filter(({ content }) => isDirectRefusedKnock(content))
  const dids = refusing.map(({ senderDid }) => senderDid)
  if (!dids.length) return new Map()
  const chats = await db.chats.filter(({ type }) => type === 'direct').toArray()
  const peers = new Set(chats.flatMap(({ createdBy, targetDid }) => [createdBy, targetDid]))
  // A refusal carries no name, but we may know the person from another chat.
  const named = await findNamedSeats(db, dids)
  const nameOf = (did: string) => {
    // We may have met the person only by their contact card. The direct chat bears the name from there.
    const avatarName =
      named.get(did)?.seat.avatarName ?? chats.find(({ targetDid }) => targetDid === did)?.name
    return nameInSeat({ avatarDid: did, ...(avatarName && { avatarName }) })
  }
  return new Map(dids.filter((did) => peers.has(did)).map((did) => [did, nameOf(did)]))
}

/** Returns undefined for a knock that is neither a request nor a refusal by somebody we wrote to. */
function knockViewRow(
  { id, senderDid, senderName = '', content, receivedAt }: KnockRecord,
  refusing: ReadonlyMap<string, string>,
): KnockViewRow | undefined {
  const row = { id, from: { id: senderDid, name: senderName }, at: receivedAt.toISOString() }
  if (isDirectRequestKnock(content)) {
    // A hostile sender need not keep to the limit.
    const text = content.note?.slice(0, DIRECT_REQUEST_NOTE_LIMIT)
    return { ...row, ...(text && { text }) }
  }
  const name = refusing.get(senderDid)
  if (!isDirectRefusedKnock(content) || name === undefined) return undefined
  return { ...row, from: { id: senderDid, name }, refusal: content.reason }
}
