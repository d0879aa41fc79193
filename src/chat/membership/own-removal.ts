import { microsToDate } from '@/protocol/time'
import type { ChatContext } from '../chat-context'
import type { RosterMember } from '../rosters/roster'
import { isPublicChannel } from './is-public-channel'

type Seat = Partial<Pick<RosterMember, 'isActive' | 'leftAt' | 'leftReason'>>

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
 * Whether an event of this time (µs) is later than the user's removal from the chat. Guests with an older link,
 * and members who have yet to get the new key, still write under the one that the user has. What they write
 * waits in the log until the user is back, so that nothing new is shown or counted before.
 */
export async function isAfterOwnRemoval(
  { db, identities, state }: Pick<ChatContext, 'db' | 'identities' | 'state'>,
  chatId: string,
  time: number,
): Promise<boolean> {
  const roster = await state.membershipCache.ensureLoaded(chatId, db)
  const since = removedAt(identities.all().map(({ did }) => roster.get(did)))
  return (
    since !== undefined &&
    microsToDate(time) > since &&
    !isPublicChannel(await db.chats.get(chatId))
  )
}
