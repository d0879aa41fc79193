import type { AvatarRow } from '@/keys/rows'
import type { RecipientSeat } from '@/keys/envelopes/recipient-keys'
import type { ChatRow, SeatRow } from '@/storage/schema'
import { watchTable } from '@/storage/db/watch-table'
import type { ChatContext } from '../chat-context'
import { findSender } from './sender'

/**
 * Registers the keys of a chat's active members and returns the DIDs to encrypt for, including the
 * sender.
 */
export async function enhancedRecipients(
  context: ChatContext,
  chatId: string,
  sender?: AvatarRow,
): Promise<string[]> {
  const { envelopes, hotKeys } = context.keys
  const register = (seats: readonly RecipientSeat[]) =>
    envelopes.registerKeysFromIntroductions(seats, chatId)

  const seats = seatsOf(context, chatId)
  const { id, did: avatarDid } = sender ?? (await findSender(context)) ?? {}
  const recipients = await register(await seats)
  if (!id || !avatarDid || recipients.includes(avatarDid)) return recipients
  const hotPublicKey = (await hotKeys.publicKey(id)) ?? ''
  return [...recipients, ...(await register([{ avatarDid, hotPublicKey }]))]
}

/** Returns the DID of a direct chat's peer if we have no key to encrypt for them yet. */
export const directPeerWithoutWrapKey = (
  { targetDid }: Partial<ChatRow> = {},
  recipients: readonly string[],
): string | undefined => (targetDid && !recipients.includes(targetDid) ? targetDid : undefined)

type Seats = Map<string, RecipientSeat>

interface KnownSeats {
  /** The keys of the chat's active seats, by seat id. */
  seats: Promise<Seats>
  /** Ids of seats, in any chat, that changed since `seats` was read. */
  changed: Set<string>
}

const seatsByChat = new WeakMap<ChatContext, Map<string, KnownSeats>>()

/**
 * Returns the keys of a chat's active seats. Seat rows contain pictures, so they are cached and
 * re-read only when they change.
 */
async function seatsOf(context: ChatContext, chatId: string): Promise<RecipientSeat[]> {
  const chats = seatsByChat.get(context) ?? followSeats(context)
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

function followSeats(context: ChatContext): Map<string, KnownSeats> {
  const chats = new Map<string, KnownSeats>()
  seatsByChat.set(context, chats)
  watchTable('chatIntroductions', (ids) => {
    if (!ids) return chats.clear()
    for (const { changed } of chats.values()) for (const id of ids) changed.add(id)
  })
  return chats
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
