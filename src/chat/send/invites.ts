import { logError } from '@/base/errors'
import { omitNullish } from '@/base/values'
import { isChatChannel } from '@/protocol/codes'
import { DEFAULT_MEMBER_ROLE } from '@/protocol/trust/roles'
import type { InviteMode } from '@/protocol/types'
import type { ChatContext } from '../chat-context'
import { accessChangesOf } from '../membership/access-changes'
import { anySeatOf } from '../membership/any-seat-of'
import { getSigningKeys } from './signing-keys'
import { datedAfter, newSystemMessage, publishMembershipEvent } from './membership'

export interface Invitee {
  inviteeDid: string
  inviteeName?: string
  inviteeHotPublicKey?: string
  role?: string
}

/** Publishes an invite event, which reserves a seat for the invitee before they join. */
export async function announceInvitee(
  context: ChatContext,
  chatId: string,
  { inviteeDid, inviteeName, inviteeHotPublicKey, role }: Invitee,
): Promise<void> {
  const inviterDid = await ownDid(context, chatId)
  const right = await context.permissions.canInvite(chatId, inviterDid)
  if (!right.allowed) throw new Error(`Cannot invite: ${right.reason}`)

  const isChannel = isChatChannel((await context.db.chats.get(chatId))?.type)
  const invite = newSystemMessage(context, chatId, inviterDid, {
    type: 'invite',
    content: `invited ${inviteeName || inviteeDid}`,
    technicalData: {
      type: 'invite',
      chatId,
      avatarDid: inviteeDid,
      inviterDid,
      ...omitNullish({
        avatarName: inviteeName,
        hotPublicKey: inviteeHotPublicKey ?? (await knownHotKey(context, inviteeDid)),
        // Omit the default role: a member may invite, but may only assign roles below their own.
        role: role === DEFAULT_MEMBER_ROLE && !isChannel ? undefined : role,
      }),
    },
  })
  // Their exit or their present role may come from a device whose clock is ahead of ours.
  const { leftAt = 0, rolesAt = 0 } = (await anySeatOf(context, chatId, inviteeDid)) ?? {}
  const dated = datedAfter(context, invite, new Date(Math.max(Number(leftAt), Number(rolesAt))))
  const { accepted, reason } = await publishMembershipEvent(context, dated)
  if (!accepted) throw new Error(`Invite announcement rejected: ${reason}`)
}

async function ownDid(context: ChatContext, chatId: string): Promise<string> {
  const did = (await context.identities.findSpeaker(chatId))?.did
  if (!did) throw new Error('No DID for current avatar')
  return did
}

/** Returns the hot key from the DID's most recent active seat in any chat. */
async function knownHotKey({ db }: ChatContext, did: string): Promise<string | undefined> {
  const seats = await db.chatIntroductions
    .where({ avatarDid: did })
    .filter(({ isActive, hotPublicKey }) => isActive && Boolean(hotPublicKey))
    .sortBy('introducedAt')
  return seats.at(-1)?.hotPublicKey
}

export type OwnInvitation =
  | { ok: true; inviteToken?: string; inviterDid?: string }
  | { ok: false; reason: string }

/** Invites another local identity into a chat, if the current identity is allowed to invite. */
export async function inviteOwnAvatar(
  context: ChatContext,
  chatId: string,
  avatarId: string,
): Promise<OwnInvitation> {
  const { db, keys, permissions } = context
  const [invitee, inviter, chat] = await Promise.all([
    db.avatars.get(avatarId),
    context.identities.findSpeaker(chatId),
    db.chats.get(chatId),
  ])
  if (!invitee?.did) return { ok: false, reason: 'invitee_without_did' }
  if (chat?.encryptionMode === 'none') return { ok: true }
  if (await permissions.getActiveIntroduction(chatId, invitee.did)) return { ok: true }
  if (!inviter?.did) return { ok: false, reason: 'no_current_did' }
  if (inviter.did === invitee.did) return { ok: true }
  const right = await permissions.canInvite(chatId, inviter.did)
  if (!right.allowed) return { ok: false, reason: right.reason || 'no_invite_permission' }

  const inviteeHotPublicKey = await keys.hotKeys.publicKey(avatarId)
  await announceInvitee(context, chatId, {
    inviteeDid: invitee.did,
    inviteeName: invitee.name,
    ...(inviteeHotPublicKey && { inviteeHotPublicKey }),
    role: DEFAULT_MEMBER_ROLE,
  })
  const hotKeys = await getSigningKeys(context, inviter, chatId)
  const inviteToken = await hotKeys.signInviteToken(inviter.id, chatId, inviter.did)
  return { ok: true, inviteToken, inviterDid: inviter.did }
}

/**
 * Sets whether an invite token is enough to join ("open") or a reserved seat is also needed
 * ("closed").
 */
export async function setChatInviteMode(
  context: ChatContext,
  chatId: string,
  inviteMode: InviteMode,
): Promise<void> {
  const chat = await context.db.chats.get(chatId)
  if (!chat) throw new Error(`Chat not found: ${chatId}`)
  if (chat.encryptionMode !== 'basic') throw new Error('Invite mode is fixed for this chat class')

  const change = newSystemMessage(context, chatId, await ownDid(context, chatId), {
    type: 'access_change',
    content: '',
    technicalData: { type: 'access_change', chatId, inviteMode },
  })
  // The later change wins, and the last one may come from a device whose clock is ahead of ours.
  const dated = datedAfter(context, change, new Date(accessChangesOf(chat).at(-1)?.at ?? 0))
  const { accepted, reason } = await publishMembershipEvent(context, dated)
  if (!accepted) throw new Error(`Invite mode change rejected: ${reason}`)
  // Guests who joined while the chat was closed were refused its history, and may now have it.
  if (inviteMode === 'open')
    context.sync?.requestSync(chatId).catch(logError('[ChatService] No sync after the opening:'))
}
