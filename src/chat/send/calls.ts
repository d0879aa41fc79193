import { splitEnvelope } from '@/protocol/events/envelope'
import { ProtocolV3Adapter } from '@/protocol/events/protocol-adapter'
import type { ProtocolEvent } from '@/protocol/types'
import type { ChatContext } from '../chat-context'
import { ACCEPTED } from '../membership/membership-context'
import { publishOwnEnvelope } from './publish'
import { sealNewEvent } from './sealing'

/** Publishes a call event that is kept in the history, and adds it to our own timeline. */
export async function sendCallStreamEvent(
  context: ChatContext,
  event: ProtocolEvent,
  chatId: string,
): Promise<void> {
  await publishOwnEnvelope(context, event, chatId, undefined, async ({ transport, sent }) => {
    const { metadata, content } = splitEnvelope(sent)
    const line = ProtocolV3Adapter.envelopeToMessage(metadata, content, transport)
    if (line) await context.db.saveMessage(line)
    // A call that the user joins stops being unread.
    context.state.readCursors.queueRecount(chatId)
    return ACCEPTED
  })
}

/**
 * Signs and encrypts a call event ahead, because a page that is being closed has no time for that. The
 * returned function sends it at once, and returns false if there is no connection.
 */
export async function sealCallStreamEvent(
  context: ChatContext,
  event: ProtocolEvent,
  chatId: string,
): Promise<() => boolean> {
  const { transport } = await sealNewEvent(context, event, chatId)
  return () => context.wsAdapter.sendTransportEnvelopeEphemeral(transport)
}
