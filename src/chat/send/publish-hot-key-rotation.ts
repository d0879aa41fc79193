import type { AvatarRow } from '@/keys/rows'
import { errorMessageOf } from '@/base/errors'
import type { ChatContext } from '../chat-context'
import { anySeatOf } from '../membership/any-seat-of'
import { newSystemMessage, publishMembershipEvent, signedAfter } from './membership'

export interface HotKeyRotation {
  previousHotPublicKey: string
  newHotPublicKey: string
  coldPublicKey: string
  coldKeyProof: string
}

export interface RotationReport {
  published: string[]
  refused: { chatId: string; reason: string }[]
}

/** Announces the current identity's new hot key in every chat that it has joined. */
export async function publishHotKeyRotation(
  context: ChatContext,
  rotation: HotKeyRotation,
): Promise<RotationReport> {
  const avatar = await context.identities.requireSender()
  const report: RotationReport = { published: [], refused: [] }
  for (const chatId of await joinedChats(context, avatar.did)) {
    const reason = await tryPublishRotation(context, chatId, avatar, rotation)
    if (reason === undefined) report.published.push(chatId)
    else report.refused.push({ chatId, reason })
  }
  return report
}

/**
 * Returns the chats with an active seat or a pending join of the DID. A rotation that follows a
 * pending join waits behind it in the log.
 */
async function joinedChats(
  { db, membership }: Pick<ChatContext, 'db' | 'membership'>,
  did: string,
): Promise<Set<string>> {
  const seats = await db.chatIntroductions.where({ avatarDid: did }).toArray()
  const chatIds = new Set(seats.filter(({ isActive }) => isActive).map(({ chatId }) => chatId))
  for (const chatId of await db.chatsWithPendingEvents())
    if (!chatIds.has(chatId) && (await membership.hasPendingJoinFrom(chatId, did)))
      chatIds.add(chatId)
  return chatIds
}

async function tryPublishRotation(
  context: ChatContext,
  chatId: string,
  { did, name }: AvatarRow,
  rotation: HotKeyRotation,
): Promise<string | undefined> {
  const seat = await anySeatOf(context, chatId, did)
  const change = newSystemMessage(context, chatId, did, {
    type: 'key_rotation',
    content: `${name} rotated their encryption keys`,
    technicalData: {
      type: 'key_rotation',
      avatarDid: did,
      ...rotation,
      signature: rotation.coldKeyProof,
      timestamp: new Date().toISOString(),
    },
  })
  // The members keep the key that was announced last, perhaps by a device whose clock is ahead of ours.
  const announcement = signedAfter(context, change, seat?.hotKeyAt)
  try {
    const { accepted, retryable, reason } = await publishMembershipEvent(context, announcement)
    return accepted || retryable ? undefined : (reason ?? 'отказ без причины')
  } catch (error) {
    console.error(`[ChatService] K в ${chatId} не довёлся:`, error)
    // A logged event counts as published: other members will receive it through sync.
    const isLogged = await context.db.rawEvents.get(announcement.id)
    return isLogged ? undefined : (errorMessageOf(error) ?? String(error))
  }
}
