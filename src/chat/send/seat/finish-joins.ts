import { logError } from '@/base/errors'
import { chatIsLeft } from '@/storage/log/events'
import type { ChatContext } from '../../chat-context'
import { anySeatOf } from '../../membership/any-seat-of'
import { isPublicChannel } from '@/storage/is-public-channel'
import { ensureIntroduced, hasNewLink } from './introduction'
import { returnByNewerLink } from './return-by-newer-link'

/**
 * Finishes the joins that the closing of a page has cut short. Until then, nobody lets the user into these
 * chats.
 */
export async function finishJoins(context: ChatContext): Promise<void> {
  const { db, identities, state } = context
  await state.membershipCache.warmAll(db)
  const own = new Set(identities.all().map(({ did }) => did))
  const isSeated = (chatId: string) =>
    state.membershipCache
      .get(chatId)
      ?.getActiveDids()
      .some((did) => own.has(did))
  const unfinished = await db.chats
    .filter(({ id, inviteToken, linkOpenedAsMember }) =>
      Boolean(linkOpenedAsMember || (inviteToken && !isSeated(id))),
    )
    .toArray()
  for (const chat of unfinished) {
    const { id } = chat
    // The user has just opened this link. The code that handles it sends the join and reports whether that worked.
    if (hasNewLink(context, id)) continue
    // Not awaited, because it waits until the keys are unlocked.
    returnByNewerLink(context, chat).catch(logError('[ChatService] The link was not used:'))
    const avatar = await identities.seatIdentityOf(id)
    if (avatar) await finishJoin(context, id, avatar.id)
  }
}

/** Joins a chat if this identity has opened its invite, but has not joined it yet. */
export async function finishJoin(
  context: ChatContext,
  chatId: string,
  avatarId: string,
): Promise<void> {
  const { db, membership } = context
  const [chat, avatar] = await Promise.all([db.chats.get(chatId), db.avatars.get(avatarId)])
  if (!avatar?.did || !chat || chatIsLeft(chat)) return
  if (await db.getJoinedIntroduction(chatId, avatarId, avatar.did)) return
  // Readers of a public channel stay unannounced.
  if (isPublicChannel(chat)) return
  const seat = await anySeatOf(context, chatId, avatar.did)
  // Only the device that opened the invite link has its token. But if the user was removed and invited again
  // while away, the members await a join from any device.
  if (!chat.inviteToken && !seat?.awaitedSince) return
  // Do not rejoin for a user who has left or was removed, unless they have already joined again and wait to
  // be let in. `chatIsLeft` is not enough: leaving closes the seat first, and marks the chat's row a moment
  // later.
  const isGone = seat?.leftReason !== undefined
  if (isGone && !(await membership.hasPendingJoinFrom(chatId, avatar.did))) return
  console.log(`[ChatService] The join of ${chatId} was not finished`)
  await ensureIntroduced(context, avatar, chatId).catch((error: unknown) =>
    console.warn(`[ChatService] Nor can it be now:`, error),
  )
}
