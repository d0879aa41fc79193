import { Dexie } from 'dexie'
import { perOwner } from '@/base/per-owner'
import type { AvatarRow } from '@/keys/rows'
import { ProtocolV3Adapter } from '@/protocol/events/protocol-adapter'
import type { MessageView } from '@/protocol/types'
import { orderKeyOf } from '@/storage/messages/order'
import type { ChatContext } from '../../chat-context'
import { anySeatOf } from '../../membership/any-seat-of'
import { acceptByChatForm } from '../../membership/channels'
import { sendPendingMessage } from '../../send/blocked-chats'
import { isWrittenHere } from '../event-log'
import { isAcceptedByMembers } from '../../send/try-send-message'

/** By chat, the user's identity whose right to post there was withdrawn. */
const refusedAuthorsOf = perOwner<object, Map<string, AvatarRow>>(() => new Map())

/** How long before the right was withdrawn a post may have been written to be looked for (a week). */
const LONGEST_WAIT_US = 604_800_000_000

/**
 * Puts the user's own messages back among the unsent ones. The members refuse them, unless the user
 * regains the right to write in the chat: then they are sent once more.
 */
export async function holdOwnMessages(
  context: ChatContext,
  chatId: string,
  ids: readonly string[],
): Promise<void> {
  const { db, state, locks } = context
  await db.messagesView.bulkUpdate(ids.map((key) => ({ key, changes: { status: 'pending' } })))
  for (const id of ids) state.messageListRegistry.get(chatId)?.markUnsent(id)
  await state.localOps.rehydratePending(db)
  await locks.afterChatUnlock(chatId, async () => {
    for (const message of state.localOps.getMessagesForRetry())
      if (ids.includes(message.id)) await sendPendingMessage(context, message)
  })
}

/**
 * Holds what a relay has accepted from the user after the right to post in a channel was withdrawn, such
 * as from a device that was offline then. The members refuse it even if it was written before. Must be
 * called for each event that gives one of the user's identities a role or ends its membership. See also
 * `holdPostIfRefused`.
 */
export async function holdRefusedPosts(
  context: ChatContext,
  chatId: string,
  own: AvatarRow,
): Promise<void> {
  const { db, state } = context
  const { did } = own
  const refusedAuthors = refusedAuthorsOf(db)
  if (await acceptByChatForm(context, chatId, { T: 'M', S: did }))
    return void refusedAuthors.delete(chatId)
  refusedAuthors.set(chatId, own)
  const seat = await anySeatOf(context, chatId, did)
  const since = Number((seat?.isActive ? seat.rolesAt : seat?.leftAt) ?? 0) * 1000
  const refused = await db.messagesView
    .where('[chatId+pos]')
    .between([chatId, since - LONGEST_WAIT_US], [chatId, Dexie.maxKey])
    .filter((row) => isAcceptedPost(row, own) && (row.acceptedAt ?? row.pos ?? 0) >= since)
    .primaryKeys()
  if (refused.length) await holdOwnMessages(context, chatId, refused)

  const changes = await db.rawEvents
    .where('[chatId+timestamp]')
    .between([chatId, since - LONGEST_WAIT_US], [chatId, Dexie.maxKey])
    .filter(({ acceptedAt = 0 }) => acceptedAt >= since)
    .toArray()
  for (const { id, targetMessageId = id } of changes) state.unsentChanges.add(targetMessageId, id)
}

/**
 * Holds what this device has written since another of the user's devices changed the hot key. The members have
 * refused it, and accept it only once this device has the new key to sign it with.
 */
export async function holdSignedWithOldKey(
  context: ChatContext,
  chatId: string,
  did: string,
): Promise<void> {
  const { db } = context
  const [own, seat] = await Promise.all([
    db.avatars.where({ did }).first(),
    anySeatOf(context, chatId, did),
  ])
  if (!own || !seat?.hotKeyAt) return
  const written = await db.rawEvents
    .where('[chatId+timestamp]')
    .between([chatId, seat.hotKeyAt.getTime() * 1000], [chatId, Dexie.maxKey])
    .filter(isWrittenHere)
    .primaryKeys()
  const messages = await db.messagesView.bulkGet(written)
  const refused = messages.flatMap((row) => (row && isAcceptedPost(row, own) ? row.id : []))
  if (refused.length) await holdOwnMessages(context, chatId, refused)
}

/**
 * Holds a message that a relay has just accepted, if the user's right to post was withdrawn before. Must
 * be called after each acceptance, which may be confirmed only after the withdrawal has been applied.
 */
export async function holdPostIfRefused(
  context: ChatContext,
  chatId: string,
  messageId: string,
): Promise<void> {
  const author = await refusedAuthor(context, chatId)
  const message = author && (await context.db.messagesView.get(messageId))
  if (message && isAcceptedPost(message, author))
    await holdOwnMessages(context, chatId, [messageId])
}

/**
 * Holds a message that a relay has just accepted, if the user was no member any more when they wrote it. The exit may
 * have been applied at the same moment, also by another tab, so that it has not found the message among the sent ones.
 */
export async function holdPostAfterExit(context: ChatContext, message: MessageView): Promise<void> {
  const { id, chatId, senderAvatarId } = message
  const author = await context.identities.findSender(senderAvatarId)
  if (!author || !isAcceptedPost(message, author)) return
  const { isActive, leftAt } = (await anySeatOf(context, chatId, author.did)) ?? {}
  if (leftAt && !isActive && orderKeyOf(message) >= leftAt.getTime() * 1000)
    await holdOwnMessages(context, chatId, [id])
}

/**
 * Holds a message that a relay has just accepted, if its author has joined by a link and no member has let
 * them in: the members refuse it until then, and may never do so. Returns whether it is held.
 */
export async function holdPostOfGuest(
  context: ChatContext,
  chatId: string,
  messageId: string,
): Promise<boolean> {
  const { db, state } = context
  const message = state.localOps.getUnsent(messageId) ?? (await db.messagesView.get(messageId))
  const isPost = message && ProtocolV3Adapter.messageTypeToEnvelopeType(message.type) === 'M'
  if (!isPost || message.isDeleted || !(await db.chats.get(chatId))?.inviteToken) return false
  if (await isAcceptedByMembers(context, message)) return false
  await holdOwnMessages(context, chatId, [messageId])
  return true
}

/** Does the same as `holdPostIfRefused` for an edit, deletion or file event. */
export async function holdChangeIfRefused(
  context: ChatContext,
  chatId: string,
  eventId: string,
): Promise<void> {
  if (!(await refusedAuthor(context, chatId))) return
  const { targetMessageId = eventId } = (await context.db.rawEvents.get(eventId)) ?? {}
  context.state.unsentChanges.add(targetMessageId, eventId)
}

/** Returns the user's identity whose posts the members refuse, unless it has just regained the right. */
async function refusedAuthor(context: ChatContext, chatId: string): Promise<AvatarRow | undefined> {
  const author = refusedAuthorsOf(context.db).get(chatId)
  if (author && !(await acceptByChatForm(context, chatId, { T: 'M', S: author.did }))) return author
}

const isAcceptedPost = (
  { senderAvatarId, status, type, isDeleted }: MessageView,
  { id, did }: AvatarRow,
): boolean =>
  [id, did].includes(senderAvatarId) &&
  status === 'sent' &&
  !isDeleted &&
  ProtocolV3Adapter.messageTypeToEnvelopeType(type) === 'M'
