import { perOwner } from '@/base/per-owner'
import type { TransportEnvelope } from '@/protocol/types'
import type { ChatContext } from '../chat-context'
import type { AcceptedKnock } from '../ports'
import { Listeners } from '@/base/listeners'

const listenersOf = perOwner<ChatContext, Listeners<[knock: AcceptedKnock]>>(
  () => new Listeners('[ChatService] Слушатель стуков отказал:'),
)

/** Subscribes to the knocks that our mailbox accepts. Returns an unsubscribe function. */
export function onKnock(
  context: ChatContext,
  listener: (knock: AcceptedKnock) => void,
): () => void {
  return listenersOf(context).add(listener)
}

/**
 * Passes a knock to our mailbox and notifies listeners. Knocks for other mailboxes are silently
 * dropped.
 */
export async function handleKnock(
  context: ChatContext,
  transport: TransportEnvelope,
): Promise<void> {
  const { knocks } = context.ports
  if (!knocks)
    return console.warn('[ChatService] Knock dropped, nothing handles knocks:', transport.id)
  const knock = await knocks.take(transport)
  if (!knock) return
  console.log(`[ChatService] Стук от ${knock.senderDid.slice(-12)}: ${knock.kind}`)
  listenersOf(context).emit(knock)
}
