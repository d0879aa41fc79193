import type { ChatTables } from '../db/tables'
import { isPublicChannel } from '../is-public-channel'
import type { SeatRow } from '../schema'
import { getIntroductionByDid } from './identities'

type Seat = {
  [Field in 'isActive' | 'leftAt' | 'leftReason']?: SeatRow[Field] | undefined
}

/**
 * Returns when the user was removed from a chat, given the seats that their identities have there. Returns
 * undefined if one of them is a member, or if the last one to go left by itself.
 */
export function removedAt(seats: readonly (Seat | undefined)[]): Date | undefined {
  if (seats.some((seat) => seat?.isActive)) return undefined
  const exits = seats.filter((seat) => seat?.leftAt)
  const last = exits.sort((a, b) => Number(a?.leftAt) - Number(b?.leftAt)).at(-1)
  return last?.leftReason === 'removed' ? last.leftAt : undefined
}

/**
 * Returns when the user, who has these DIDs, was removed from a chat, if they are out because of that. Returns undefined
 * for a public channel, because they can go on reading it.
 */
export async function ownRemovalFrom(
  db: ChatTables,
  chatId: string,
  ownDids: Iterable<string>,
): Promise<Date | undefined> {
  const seats = Array.from(ownDids, (did) => getIntroductionByDid(db, chatId, did))
  const end = removedAt(await Promise.all(seats))
  return end && !isPublicChannel(await db.chats.get(chatId)) ? end : undefined
}
