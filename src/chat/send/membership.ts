import type { MessageView } from '@/protocol/types'
import type { ChatContext } from '../context'
import type { MembershipVerdict } from '../membership/context'
import { applyOwnMembershipEvent } from '../membership/gate'
import { newMessage } from './messages'
import { keepLine, publishOwnEvent } from './own'

/** The record of an own act that changes the chat itself. */
export const ownAct = (
  context: ChatContext,
  chatId: string,
  senderAvatarId: string,
  act: Partial<MessageView> & Pick<MessageView, 'type' | 'content'>,
): MessageView =>
  newMessage(context, chatId, { senderAvatarId, status: 'sent', encryptionLevel: 'none', ...act })

export interface PublishingOptions {
  /** Whether it gets a line in the timeline; it does unless told otherwise. */
  isShown?: boolean
}

/** Changes who belongs to a chat, here first. What this device refuses for good is not sent. */
export const publishMembership = (
  context: ChatContext,
  act: MessageView,
  { isShown = true }: PublishingOptions = {},
): Promise<MembershipVerdict> =>
  publishOwnEvent(context, act, async () => {
    const verdict = await applyOwnMembershipEvent(context, act)
    if (isShown && (verdict.accepted || verdict.retryable)) await keepLine(context, act)
    return verdict
  })
