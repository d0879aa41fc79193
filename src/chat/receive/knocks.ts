import type { TransportEnvelope } from '@/protocol/types'
import type { ChatContext } from '../context'
import type { AcceptedKnock } from '../ports'
import { Listeners } from '@/base/listeners'

type KnockListeners = Listeners<[knock: AcceptedKnock]>

const listeners = new WeakMap<ChatContext, KnockListeners>()

/** Hears each knock that the own mailbox accepts. */
export function onKnock(
  context: ChatContext,
  listener: (knock: AcceptedKnock) => void,
): () => void {
  const all: KnockListeners =
    listeners.get(context) ?? new Listeners('[ChatService] Слушатель стуков отказал:')
  listeners.set(context, all)
  return all.add(listener)
}

/** Hands a knock to the own mailbox. One for another mailbox is dropped without a word. */
export async function takeKnock(context: ChatContext, transport: TransportEnvelope): Promise<void> {
  const knock = await context.ports.knocks.take(transport)
  if (!knock) return
  console.log(`[ChatService] Стук от ${knock.senderDid.slice(-12)}: ${knock.kind}`)
  await letKeeperIn(context, knock)
  listeners.get(context)?.emit(knock)
}

/** The introduction of a keeper bot needs no answer by the person. */
async function letKeeperIn({ ports }: ChatContext, knock: AcceptedKnock): Promise<void> {
  try {
    if (await ports.keepers.takeIntroduction(knock)) await ports.knocks.answer(knock.id, 'accepted')
  } catch (error) {
    console.error('[ChatService] Знакомство с хранителем не удалось:', error)
  }
}
