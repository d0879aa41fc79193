import { combineStops } from '@/base/combine-stops'
import { logError } from '@/base/errors'
import type { ChatContext } from '../chat-context'
import { announceChatMembership } from '../devices/chat-list-sync'
import { anySeatOf } from '../membership/any-seat-of'
import { ensureChatAssembled } from '../membership/assembly'
import { evaluateParticipation } from '../participation/evaluate-participation'
import { reachMissedMembers } from '../send/add-missed-readers'
import { resendChanges } from '../send/blocked-chats'
import { moveMuteToSeat } from '../send/mute'
import { announceMissedProfile } from '../send/seat/announce-missed-profile'
import {
  announcePendingProfile,
  announcePendingProfiles,
} from '../send/seat/announce-pending-profile'
import { finishJoins } from '../send/seat/finish-joins'
import { returnByNewerLink } from '../send/seat/return-by-newer-link'
import { settleKeyRotationLater } from './connecting'

/** Follows membership changes and the unlocking of our keys. Returns an unsubscribe function. */
export function followMembershipChanges(context: ChatContext): () => void {
  const { keyStore, hotKeyPending } = context.keys
  const announceProfiles = () =>
    void announcePendingProfiles(context).catch(logError('[ChatService] Profiles not announced:'))
  return combineStops(
    context.membershipChanges.onReceived((chatId) => afterMembershipChange(context, chatId)),
    context.membershipChanges.onOwn((chatId) => afterOwnMembershipChange(context, chatId)),
    context.membershipChanges.onKeyDue((chatId) => settleKeyRotationLater(context, chatId)),
    context.membershipChanges.onKeyGiven((chatId) => shareKeyAfterReturn(context, chatId)),
    // A profile that was changed while the keys were locked or being replaced could not be announced.
    keyStore.onOpened(announceProfiles),
    // Nor could a join be signed. Those from before the services start are finished by them.
    keyStore.onOpened(() => {
      if (context.servicesUp)
        finishJoins(context).catch(logError('[ChatService] Joins not finished:'))
    }),
    hotKeyPending.onChanged(announceProfiles),
  )
}

/**
 * Follows up on a membership change: re-evaluates our participation and retries waiting events.
 * Must not be called under the chat's lock.
 */
async function afterMembershipChange(context: ChatContext, chatId: string): Promise<void> {
  const part = await evaluateParticipation(context, chatId).catch(
    logError(`[ChatService] Шаг участия не удался для ${chatId}:`),
  )
  if (part === 'gone') return
  await stopWaitingIfRemoved(context, chatId)
  // Another device has uninstalled a pack of the user's own, and with it left the pack's chat.
  if (part === 'leaving' && (await context.stickers?.hasPack(chatId)))
    await context.stickers?.uninstallPack(chatId)
  // Not awaited, because assembling the chat may wait on the network.
  ensureChatAssembled(context, chatId).catch(
    logError(`[ChatService] Проверка сборки чата не удалась для ${chatId}:`),
  )
  sendMissing(context, chatId).catch(logError(`[ChatService] Own seat in ${chatId} not read:`))
  followSeats(context, chatId)
  reachMissedMembers(context, chatId).catch(logError('[ChatService] Members not reached:'))
  await context.seatWaits.wake(chatId)
}

/**
 * A device that hears the members before it has the chat's history takes the user for a guest, whom they have yet to
 * give their key. Once it learns that they have removed the user, it waits for that no longer.
 */
async function stopWaitingIfRemoved(context: ChatContext, chatId: string): Promise<void> {
  const { identities, membership, state } = context
  if (!state.keylessChats.has(chatId)) return
  const did = (await identities.seatIdentityOf(chatId))?.did
  const seat = did && (await anySeatOf(context, chatId, did))
  if (!seat || seat.isActive || seat.leftReason !== 'removed') return
  if (!(await membership.hasPendingJoinFrom(chatId, did))) state.keylessChats.delete(chatId)
}

/**
 * Gives the user's other devices the key with which the members have let the user in again. These devices may still
 * count the user as removed, and only that key opens what tells them otherwise.
 */
function shareKeyAfterReturn(context: ChatContext, chatId: string): void {
  if (!context.state.returns.has(chatId)) return
  announceChatMembership(context, chatId).catch(
    logError('[ChatService] The other devices were not given the new key:'),
  )
}

/** Sends what our seat or the other person of a direct chat still lacks, if the change has made that possible. */
async function sendMissing(context: ChatContext, chatId: string): Promise<void> {
  const chat = await context.db.chats.get(chatId)
  if (!chat) return
  import('../send/seat/repeat-refused-join')
    .then(({ repeatRefusedJoin }) => repeatRefusedJoin(context, chat))
    .catch(logError('[ChatService] The join was not repeated:'))
  if (chat.missedByPeerSince) repeatForPeer(context, chatId)
  returnByNewerLink(context, chat).catch(logError('[ChatService] The newer link was not used:'))
  const announce = chat.isProfileUnannounced
    ? announcePendingProfile(context, chat)
    : announceMissedProfile(context, chatId)
  announce.catch(logError('[ChatService] Profile not announced:'))
  resendChanges(context, (id) => id === chatId).catch(logError('[ChatService] Edits not resent:'))
}

/** Repeats what the other person of a direct chat could not read while out of it, if they are back. */
function repeatForPeer(context: ChatContext, chatId: string): void {
  import('../send/repeat-for-returned-peer')
    .then(({ repeatForReturnedPeer }) => repeatForReturnedPeer(context, chatId))
    .catch(logError(`[ChatService] Returned peer not told in ${chatId}:`))
}

/** Does so in all chats: when somebody returned, the page may have been closed or the keys locked. */
export async function repeatForPeers(context: ChatContext): Promise<void> {
  const chats = context.db.chats.filter(({ missedByPeerSince }) => Boolean(missedByPeerSince))
  for (const chatId of await chats.primaryKeys()) repeatForPeer(context, chatId)
}

function afterOwnMembershipChange(context: ChatContext, chatId: string): void {
  evaluateParticipation(context, chatId)
    // While the user was out of the chat, it was not assembled.
    .then(() => ensureChatAssembled(context, chatId))
    .catch(logError(`[ChatService] Шаг участия не удался для ${chatId}:`))
  followSeats(context, chatId)
  resendChanges(context, (id) => id === chatId).catch(logError('[ChatService] Edits not resent:'))
}

/** Does what any change of the chat's seats may call for, wherever it was made. */
function followSeats(context: ChatContext, chatId: string): void {
  tellOfOpening(context, chatId)
  context.fileService
    ?.retryAfterSeatChange(chatId)
    .catch(logError('[ChatService] Downloads were not tried again:'))
  moveMuteToSeat(context, chatId).catch(logError('[ChatService] The mute was not announced:'))
}

function tellOfOpening(context: ChatContext, chatId: string): void {
  import('../rotation/reopened-chat')
    .then(({ callRefusedGuests }) => callRefusedGuests(context, chatId))
    .catch(logError('[ChatService] Guests were not told that the chat is open:'))
}
