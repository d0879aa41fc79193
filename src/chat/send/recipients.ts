import type { AvatarRow } from '../../keys/ports'
import type { RecipientSeat } from '../../keys/recipient-keys'
import { watchTable } from '../../storage/watch-table'
import type { ChatContext } from '../context'
import { senderOf } from './identity'

/** Who can read what is sealed for each member. The sender always can. */
export async function enhancedRecipients(
  context: ChatContext,
  chatId: string,
  sender?: AvatarRow,
): Promise<string[]> {
  const { envelopes, hotKeys } = context.keys
  const register = (seats: readonly RecipientSeat[]) =>
    envelopes.registerKeysFromIntroductions(seats, chatId)

  const seats = seatsOf(context, chatId)
  const { id, did: avatarDid } = sender ?? (await senderOf(context)) ?? {}
  const recipients = await register(await seats)
  if (!id || !avatarDid || recipients.includes(avatarDid)) return recipients
  const hotPublicKey = (await hotKeys.publicKey(id)) ?? ''
  return [...recipients, ...(await register([{ avatarDid, hotPublicKey }]))]
}

/** The other person of a direct chat, while nothing can be sealed for them. */
export async function directPeerWithoutWrapKey(
  context: ChatContext,
  chatId: string,
  recipients: readonly string[],
): Promise<string | undefined> {
  const { targetDid } = (await context.db.chats.get(chatId)) ?? {}
  return targetDid && !recipients.includes(targetDid) ? targetDid : undefined
}

interface KnownSeats {
  /** The roster's, when the seats were read. */
  version: number
  seats: Promise<RecipientSeat[]>
}

const seatsByChat = new WeakMap<ChatContext, Map<string, KnownSeats>>()

/** The active seats' keys. Their rows hold pictures, so they are read once for each change. */
function seatsOf(context: ChatContext, chatId: string): Promise<RecipientSeat[]> {
  const chats = seatsByChat.get(context) ?? new Map<string, KnownSeats>()
  if (!seatsByChat.has(context)) {
    seatsByChat.set(context, chats)
    // The roster does not hear of members whom another tab has seated.
    watchTable('chatIntroductions', () => chats.clear())
  }
  const version = context.state.membershipCache.versionOf(chatId)
  const known = chats.get(chatId)
  if (known?.version === version) return known.seats
  const seats = readSeats(context, chatId)
  chats.set(chatId, { version, seats })
  seats.catch(() => chats.delete(chatId))
  return seats
}

async function readSeats({ db }: ChatContext, chatId: string): Promise<RecipientSeat[]> {
  const seats = await db.getActiveIntroductions(chatId)
  return seats.map(({ avatarDid, hotPublicKey, wrapPublicKey }) => ({
    avatarDid,
    hotPublicKey,
    wrapPublicKey,
  }))
}
