import type { TransportEnvelope } from '@/protocol/types'
import type { ChatContext } from '../chat-context'
import type { AcceptedKnock } from '../ports'
import { Listeners } from '@/base/listeners'

type KnockListeners = Listeners<[knock: AcceptedKnock]>

const listeners = new WeakMap<ChatContext, KnockListeners>()

/** Subscribes to the knocks that our mailbox accepts. Returns an unsubscribe function. */
export function onKnock(
  context: ChatContext,
  listener: (knock: AcceptedKnock) => void,
): () => void {
  const all: KnockListeners =
    listeners.get(context) ?? new Listeners('[ChatService] Слушатель стуков отказал:')
  listeners.set(context, all)
  return all.add(listener)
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
  listeners.get(context)?.emit(knock)
}
