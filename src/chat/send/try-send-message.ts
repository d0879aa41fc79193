import type { MessageView } from '@/protocol/types'
import type { ChatContext, LoggedOwnEvent } from '../chat-context'
import { acceptByChatForm } from '../membership/channels'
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
  if (own) queueEnvelope(context, own.transport)
  else localOps.setEnvelopeState(id, 'unbuilt')
  return Boolean(own)
}

/**
 * Retries a pending message if its sender may still write in the chat. Returns false if it has to
 * keep waiting.
 */
export async function trySendMessage(
  context: ChatContext,
  { id, chatId, senderAvatarId }: MessageView,
): Promise<boolean> {
  try {
    const sender = await context.identities.findSender(senderAvatarId)
    const did = sender ? didOrAvatarId(sender) : senderAvatarId
    const right = await context.permissions.canSendMessage(chatId, did)
    // The members refuse what somebody posts in a channel without being its author.
    const isAccepted = await acceptByChatForm(context, chatId, { T: 'M', S: did })
    if (right.allowed && isAccepted) {
      const stored = await context.db.messagesView.get(id)
      if (stored) context.state.localOps.applyStoredChanges(stored)
      return await sendUnsent(context, id, await loggedBefore(context, id))
    }
    if (!right.allowed) console.warn(`[ChatService] Permission denied for send: ${right.reason}`)
  } catch (error) {
    console.error('[ChatService] Failed to send message:', error)
  }
  context.state.localOps.setEnvelopeState(id, 'unbuilt')
  return false
}
