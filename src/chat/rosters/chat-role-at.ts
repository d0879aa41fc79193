/*
 * Combines membership periods, invites that carry roles, and the current seats into a lookup of
 * role levels by DID and time. The periods array itself serves as the cache key, so the result
 * lives as long as that array and is built anew for the next one.
 */
import type { ChatRoles } from '@/collections/service/deps'
import { sha256Hex } from '@/protocol/encoding'
import { DEFAULT_MEMBER_ROLE } from '@/protocol/trust/roles'
import { roleLevel } from '@/protocol/trust/rules'
import type { MessageView } from '@/protocol/types'
import type { ChatDatabase } from '@/storage/database'
import { orderKeyOf } from '@/storage/messages/order'
import type { ChatContext } from '../chat-context'
import { createRoleLevelLookup, type MembershipPeriod, type RoleGrant } from './periods'

/** Keyed by the cached periods, which are rebuilt whenever the chat's membership changes. */
const known = new WeakMap<readonly MembershipPeriod[], Promise<ChatRoles>>()

/** Returns who had which role in a chat at any time. A current member counts for all times. */
export async function chatRoleAt(
  { db, state }: Pick<ChatContext, 'db' | 'state'>,
  chatId: string,
): Promise<ChatRoles> {
  const periods = await state.membershipPeriods.getPeriods(chatId, db)
  let roles = known.get(periods)
  if (!roles) {
    // The promise is stored before it settles, so callers arriving during the read share it. A
    // failed read removes itself and the next call tries again.
    known.set(periods, (roles = readRoles(db, chatId, periods)))
    roles.catch(() => known.delete(periods))
  }
  return roles
}

async function readRoles(
  db: ChatDatabase,
  chatId: string,
  periods: readonly MembershipPeriod[],
): Promise<ChatRoles> {
  const [invites, seats] = await Promise.all([
    db.messagesView.where('[chatId+type]').equals([chatId, 'invite']).toArray(),
    db.chatIntroductions.where({ chatId }).toArray(),
  ])
  const grants = invites.flatMap(grantOf)
  const inPeriods = createRoleLevelLookup(periods, grants)
  const seated = seats
    .filter(({ isActive }) => isActive)
    .map(({ avatarDid, roles }) => {
      // Missing roles and an empty list both count as the default member role.
      return [avatarDid, roleLevel(roles?.length ? roles : [DEFAULT_MEMBER_ROLE])] as const
    })
  const current = new Map(seated)
  // A history limit erases the timeline rows from which the periods are built.
  const joined = seats.filter(({ isActive, hotPublicKey }) => isActive && hotPublicKey)
  // Anyone with a period stays known after leaving, whereas a seat counts only while it is active
  // and has a key.
  const members = new Set([
    ...periods.map(({ did }) => did),
    ...joined.map(({ avatarDid }) => avatarDid),
  ])
  // In JSON, the missing end of an open period becomes null, so closing a period changes the
  // fingerprint.
  const stays = periods.map(({ did, from, to, isCreator }) => [did, from, to, isCreator])
  return {
    levelAt: (did, ts) => inPeriods(did, ts) ?? current.get(did),
    knows: (did) => members.has(did),
    fingerprint: sha256Hex(JSON.stringify([stays, grants, seated])),
  }
}

function grantOf(invite: MessageView): RoleGrant[] {
  // Without a named inviter, the sender of the invite counts as the one who granted the role.
  const { avatarDid, inviterDid = invite.senderAvatarId, role } = invite.technicalData ?? {}
  if (!avatarDid) return []
  return [{ id: invite.id, ts: orderKeyOf(invite), by: inviterDid, subject: avatarDid, role }]
}
