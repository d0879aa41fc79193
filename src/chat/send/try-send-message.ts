import type { MessageView } from '@/protocol/types'
import { orderKeyOf } from '@/storage/messages/order'
import type { ChatContext, LoggedOwnEvent } from '../chat-context'
import { acceptByChatForm } from '../membership/channels'
import { addMissedReaders } from './add-missed-readers'
import { announceFilesAgain } from './announce-files-again'
import { buildTransportAndRawEvent, loggedBefore } from './build-event'
import { queueEnvelope } from './queue-envelope'
import { didOrAvatarId } from '../own-identities'

/**
 * Builds and queues a pending message. Returns false if it cannot be built yet, and true if it was
 * queued or is no longer pending.
 */
export async function sendUnsent(
  context: ChatContext,
  id: string,
  built?: LoggedOwnEvent,
): Promise<boolean> {
  const { localOps } = context.state
  const message = localOps.getUnsent(id)
  if (!message) return true
  const own = built ?? (await buildTransportAndRawEvent(context, message))
  if (own && message.fileRefs?.length) await announceFilesAgain(context, message.chatId)
  if (own) queueEnvelope(context, own.transport)
  else localOps.setEnvelopeState(id, 'unbuilt')
  return Boolean(own)
}

/**
 * Retries a pending message if the members would accept it. Returns false if it has to keep waiting.
 */
export async function trySendMessage(context: ChatContext, message: MessageView): Promise<boolean> {
  const { id } = message
  const { db, state } = context
  try {
    if (await isAcceptedByMembers(context, message)) {
      const stored = await db.messagesView.get(id)
      if (stored) state.localOps.applyStoredChanges(stored)
      const built = await loggedBefore(context, id)
      const copy = built && (await addMissedReaders(context, built.rawEvent))
      return await sendUnsent(context, id, copy ? { ...built, transport: copy } : built)
    }
  } catch (error) {
    console.error('[ChatService] Failed to send message:', error)
  }
  state.localOps.setEnvelopeState(id, 'unbuilt')
  return false
}

/**
 * Whether the author of a message may write in the chat, or could when they wrote it: the members accept
 * what somebody wrote before a removal.
 */
export async function isAcceptedByMembers(
  context: ChatContext,
  message: MessageView,
): Promise<boolean> {
  const { chatId, senderAvatarId } = message
  const { db, keys, state } = context
  if (keys.hotKeyPending.awaitsOtherDevice(chatId)) return false
  const sender = await context.identities.findSender(senderAvatarId)
  const did = sender ? didOrAvatarId(sender) : senderAvatarId
  const right = await context.permissions.canSendMessage(chatId, did)
  const wasSeated = () =>
    state.membershipPeriods.seatedForEvent(chatId, did, orderKeyOf(message), db)
  if (!right.allowed && (right.seatKnown || !(await wasSeated()))) {
    console.warn(`[ChatService] Permission denied for send: ${right.reason}`)
    return false
  }
  // The members refuse what somebody posts in a channel without being its author.
  return acceptByChatForm(context, chatId, { T: 'M', S: did })
}
