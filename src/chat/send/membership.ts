import type { MessageView } from '@/protocol/types'
import { microsToDate } from '@/protocol/time'
import { orderKeyOf } from '@/storage/messages/order'
import type { ChatContext } from '../chat-context'
import type { MembershipVerdict } from '../membership/membership-context'
import { applyOwnMembershipEvent } from '../membership/join-validation'
import { newOutgoingMessage } from './new-outgoing-message'
import { type EventIdContext, newEventId } from './new-event-id'
import { publishOwnEvent } from './publish'

/** Builds the message for one of our own membership, key or chat-setting events. */
export const newSystemMessage = (
  context: ChatContext,
  chatId: string,
  senderAvatarId: string,
  act: Partial<MessageView> & Pick<MessageView, 'type' | 'content'>,
): MessageView =>
  newOutgoingMessage(context, chatId, {
    senderAvatarId,
    status: 'sent',
    encryptionLevel: 'none',
    ...act,
  })

/**
 * Moves our event just past `earlier` (on the relays' clock) unless it is later already. Members
 * would otherwise refuse it as stale whenever our clock is behind.
 */
export function datedAfter(
  context: EventIdContext,
  act: MessageView,
  earlier: Date | undefined,
): MessageView {
  const lag = earlier ? (earlier.getTime() + 1) * 1000 - orderKeyOf(act) : 0
  return lag > 0 ? postponed(context, act, lag) : act
}

/**
 * Like `datedAfter`, but on our own clock, on which `earlier` may come from another of our devices.
 * The event keeps its place on the relays' clock.
 */
export function signedAfter(
  context: EventIdContext,
  act: MessageView,
  earlier: Date | undefined,
): MessageView {
  const lag = earlier ? (earlier.getTime() + 1) * 1000 - act.ts : 0
  if (lag <= 0) return act
  return { ...postponed(context, act, lag), clockOffset: (act.clockOffset ?? 0) + lag }
}

function postponed(context: EventIdContext, act: MessageView, by: number): MessageView {
  const ts = act.ts + by
  const id = newEventId(context, { chatId: act.chatId, sender: act.senderAvatarId, ts })
  return { ...act, id, ts, createdAt: microsToDate(ts) }
}

export interface PublishMembershipOptions {
  /** Whether the event is shown in the timeline. Defaults to true. */
  isShown?: boolean
  /** Whether it is shown even before it can be applied. Defaults to true. */
  isShownWaiting?: boolean
}

/** Applies our membership event locally and then sends it, unless it is permanently rejected. */
export const publishMembershipEvent = (
  context: ChatContext,
  act: MessageView,
  { isShown = true, isShownWaiting = true }: PublishMembershipOptions = {},
): Promise<MembershipVerdict> =>
  publishOwnEvent(context, act, async () => {
    const verdict = await applyOwnMembershipEvent(context, act)
    if (isShown && (verdict.accepted || (verdict.retryable && isShownWaiting)))
      await context.db.saveMessage(act)
    return verdict
  })
