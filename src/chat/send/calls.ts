import { splitEnvelope } from '@/protocol/events/envelope'
import { ProtocolV3Adapter } from '@/protocol/events/protocol-adapter'
import type { ProtocolEvent } from '@/protocol/types'
import type { ChatContext } from '../chat-context'
import { ACCEPTED } from '../membership/membership-context'
import { applyOwnLogged } from './publish'
import { isSealed, logSealedEvent, type SealedEvent, sealNewEvent } from './sealing'

/**
 * Publishes a call event that is kept in the history, and adds it to our own timeline. Members who have
 * received a sealed event already ignore it.
 */
export async function sendCallStreamEvent(
  context: ChatContext,
  event: ProtocolEvent | SealedEvent,
  chatId: string,
): Promise<void> {
  const sealed = isSealed(event) ? event : await sealNewEvent(context, event, chatId)
  const own = await logSealedEvent(context, sealed)
  await applyOwnLogged(context, own, async () => {
    const { metadata, content } = splitEnvelope(own.sent)
    const line = ProtocolV3Adapter.envelopeToMessage(metadata, content, own.transport)
    if (line) await context.db.saveMessage(line)
    // A call that the user joins stops being unread.
    context.state.readCursors.queueRecount(chatId)
    return ACCEPTED
  })
}

/** Signs and encrypts a call event ahead, because a page that is being closed has no time for that. */
export const sealCallStreamEvent = (
  context: ChatContext,
  event: ProtocolEvent,
  chatId: string,
): Promise<SealedEvent> => sealNewEvent(context, event, chatId)

/** Sends a sealed event at once, and does not log it. Returns false if there is no connection. */
export const sendSealedEvent = ({ wsAdapter }: ChatContext, { transport }: SealedEvent): boolean =>
  wsAdapter.sendTransportEnvelopeEphemeral(transport)
