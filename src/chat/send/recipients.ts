import { perOwner } from '@/base/per-owner'
import type { AvatarRow } from '@/keys/rows'
import { classifyStream } from '@/protocol/codes'
import type { ProtocolEvent } from '@/protocol/types'
import type { RecipientSeat } from '@/keys/envelopes/recipient-keys'
import type { ChatRow, SeatRow } from '@/storage/schema'
import { watchTable } from '@/storage/db/watch-table'
import { createDidResolver } from '@/storage/messages/changes'
import { localAvatars } from '@/storage/user/local-avatars'
import type { ChatContext } from '../chat-context'

/**
 * Registers the keys of a chat's active members and returns the DIDs to encrypt an event of this type
 * for, including the sender.
 */
export async function enhancedRecipients(
  context: ChatContext,
  chatId: string,
  sender: AvatarRow | undefined,
  type: string,
): Promise<string[]> {
  const { envelopes, hotKeys } = context.keys
  const register = (seats: readonly RecipientSeat[]) =>
    envelopes.registerKeysFromIntroductions(seats, chatId)

  const seats = await seatsOf(context, chatId)
  const readers =
    classifyStream(type) === 'membership' ? seats : await withoutKeepers(context, chatId, seats)
  const { id, did: avatarDid } = sender ?? (await context.identities.findSender()) ?? {}
  const recipients = await register(readers)
  if (!id || !avatarDid || recipients.includes(avatarDid)) return recipients
  const hotPublicKey = (await hotKeys.publicKey(id)) ?? ''
  return [...recipients, ...(await register([{ avatarDid, hotPublicKey }]))]
}

/**
 * Returns the DIDs to encrypt an event's content for. All members can read it, except for a read
 * receipt: that one concerns only the authors of its messages, and the user's other devices. With a
 * wrapped key for every member, the receipts of a group would grow with the square of its size.
 */
export async function contentRecipients(
  context: ChatContext,
  chatId: string,
  sender: AvatarRow,
  event: ProtocolEvent,
): Promise<string[]> {
  const members = await enhancedRecipients(context, chatId, sender, event.T)
  if (event.T !== 'RR') return members
  const { db } = context
  const read = await db.messagesView.bulkGet(Array.isArray(event.rids) ? event.rids : [])
  const didOf = createDidResolver(await localAvatars(db))
  const concerned = new Set(read.map((message) => message && didOf(message.senderAvatarId)))
  return members.filter((did) => did === sender.did || concerned.has(did))
}

/**
 * In a direct chat, a keeper serves the history without being able to read it. Our own keepers are
 * known. The peer's keeper has a seat that it never joins, unlike the peer's other identities.
 */
async function withoutKeepers(
  { db }: ChatContext,
  chatId: string,
  seats: readonly RecipientSeat[],
): Promise<readonly RecipientSeat[]> {
  const chat = await db.chats.get(chatId)
  if ((chat?.type ?? chat?.classHint?.form) !== 'direct') return seats
  const keepers = new Set((await db.buddyBots.toArray()).map(({ buddyDid }) => buddyDid))
  const parties = [chat?.creatorDid, chat?.targetDid]
  return seats.filter(
    ({ avatarDid: did, hotPublicKey }) =>
      parties.includes(did) || (hotPublicKey && !keepers.has(did)),
  )
}

/** Returns the DID of the person to whom `ownDid` writes in a direct chat. */
export const directPeerOf = (
  { targetDid, creatorDid }: Partial<ChatRow> = {},
  ownDid: string | undefined,
): string | undefined => (targetDid && targetDid === ownDid ? creatorDid : targetDid)

/** Returns the DID of a direct chat's peer if we have no key to encrypt for them now. */
export function directPeerWithoutWrapKey(
  chat: Partial<ChatRow> | undefined,
  ownDid: string | undefined,
  recipients: readonly string[],
): string | undefined {
  const peer = directPeerOf(chat, ownDid)
  return peer && !recipients.includes(peer) ? peer : undefined
}

type Seats = Map<string, RecipientSeat>

interface KnownSeats {
  /** The keys of the chat's active seats, by seat id. */
  seats: Promise<Seats>
  /** Ids of seats, in any chat, that changed since `seats` was read. */
  changed: Set<string>
}

const seatsByChat = perOwner<ChatContext, Map<string, KnownSeats>>(() => {
  const chats = new Map<string, KnownSeats>()
  watchTable('chatIntroductions', (ids) => {
    if (!ids) return chats.clear()
    for (const { changed } of chats.values()) for (const id of ids) changed.add(id)
  })
  return chats
})

/**
 * Returns the keys of a chat's active seats. Seat rows contain pictures, so they are cached and
 * re-read only when they change.
 */
async function seatsOf(context: ChatContext, chatId: string): Promise<RecipientSeat[]> {
  const chats = seatsByChat(context)
  const known = chats.get(chatId) ?? { seats: readSeats(context, chatId), changed: new Set() }
  chats.set(chatId, known)
  if (known.changed.size) {
    const ids = [...known.changed]
    known.changed.clear()
    known.seats = known.seats.then((seats) => readAgain(context, chatId, seats, ids))
  }
  try {
    return [...(await known.seats).values()]
  } catch (error) {
    chats.delete(chatId)
    throw error
  }
}

const readSeats = async ({ db }: ChatContext, chatId: string): Promise<Seats> =>
  new Map((await db.getActiveIntroductions(chatId)).map((seat) => [seat.id, keysOf(seat)]))

async function readAgain(
  { db }: ChatContext,
  chatId: string,
  seats: Seats,
  ids: readonly string[],
): Promise<Seats> {
  const rows = await db.chatIntroductions.bulkGet([...ids])
  for (const [at, id] of ids.entries()) {
    const row = rows[at]
    if (row?.chatId === chatId && row.isActive) seats.set(id, keysOf(row))
    else seats.delete(id)
  }
  return seats
}

const keysOf = ({ avatarDid, hotPublicKey, wrapPublicKey }: SeatRow): RecipientSeat => ({
  avatarDid,
  hotPublicKey,
  wrapPublicKey,
})
