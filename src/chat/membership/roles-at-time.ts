import { DEFAULT_MEMBER_ROLE } from '@/protocol/trust/roles'
import { roleLevel } from '@/protocol/trust/rules'
import type { ChatDatabase } from '@/storage/database'
import { compareByOrderKey, orderKeyOf } from '@/storage/messages/order'
import { anySeatOf } from './any-seat-of'
import type { Seat } from './seats'

/** Returns the roles that a member had at time `at` (µs, on the relays' clock). */
export async function rolesAtTime(db: ChatDatabase, seat: Seat, at: number): Promise<string[]> {
  const isPresent = !seat.rolesAt || at / 1000 >= seat.rolesAt.getTime()
  return isPresent ? (seat.roles ?? []) : earlierRoles(db, seat, at)
}

/**
 * Replays the invites up to `at` to find a member's roles. An invite counts only if its sender
 * outranks the roles it replaces.
 */
async function earlierRoles(
  db: ChatDatabase,
  { chatId, avatarDid: did }: Seat,
  at: number,
): Promise<string[]> {
  const invites = await db.messagesView
    .where('[chatId+type]')
    .equals([chatId, 'invite'])
    .filter((invite) => invite.technicalData?.avatarDid === did && orderKeyOf(invite) <= at)
    .toArray()
  let roles = [DEFAULT_MEMBER_ROLE]
  for (const { senderAvatarId, technicalData } of invites.sort(compareByOrderKey)) {
    const { inviterDid = senderAvatarId, role = DEFAULT_MEMBER_ROLE } = technicalData ?? {}
    const inviter = await anySeatOf({ db }, chatId, inviterDid)
    if (roleLevel(inviter?.roles) > roleLevel(roles)) roles = [role]
  }
  return roles
}
