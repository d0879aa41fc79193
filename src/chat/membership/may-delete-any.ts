import { DEFAULT_MEMBER_ROLE } from '@/protocol/trust/roles'
import { roleLevel, rolesGrantPermission } from '@/protocol/trust/rules'
import type { ChatDatabase } from '@/storage/database'
import { compareByOrderKey, orderKeyOf } from '@/storage/messages/order'
import type { ChatRow } from '@/storage/schema'
import { anySeatOf } from './any-seat-of'

/**
 * Whether the DID could delete others' messages at time `at` (µs, on the relays' clock), even if they have left since.
 */
export async function mayDeleteAny(
  db: ChatDatabase,
  { id: chatId }: Pick<ChatRow, 'id'>,
  did: string,
  at: number,
): Promise<boolean> {
  const seat = await anySeatOf({ db }, chatId, did)
  if (!seat) return false
  const isPresent = !seat.rolesAt || at / 1000 >= seat.rolesAt.getTime()
  const roles = isPresent ? seat.roles : await earlierRoles(db, chatId, did, at)
  return rolesGrantPermission(roles, 'msg:delete_any')
}

/**
 * Replays the invites up to `at` to find a member's roles. An invite counts only if its sender
 * outranks the roles it replaces.
 */
async function earlierRoles(
  db: ChatDatabase,
  chatId: string,
  did: string,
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
