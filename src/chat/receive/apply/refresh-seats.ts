import type { SeatRow } from '@/storage/schema'
import type { ChatContext } from '../../chat-context'

/**
 * Takes stored seats into the caches after they were rewritten for another reason than a new membership event. The
 * members with these DIDs have no other seats than the given ones.
 */
export function refreshSeats(
  { permissions, state }: Pick<ChatContext, 'permissions' | 'state'>,
  chatId: string,
  dids: readonly string[],
  seats: readonly SeatRow[],
): void {
  const { membershipCache, membershipPeriods } = state
  for (const did of dids) {
    membershipCache.get(chatId)?.remove(did)
    permissions.invalidateParticipant(chatId, did)
  }
  membershipCache.mergeSeats(chatId, seats)
  membershipCache.touch(chatId)
  membershipPeriods.invalidate(chatId)
}
