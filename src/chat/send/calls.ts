import { opaqueId } from '@/protocol/encoding'
import { splitEnvelope } from '@/protocol/events/envelope'
import { ProtocolV3Adapter } from '@/protocol/events/messages'
import type { ProtocolEvent } from '@/protocol/types'
import type { ChatContext } from '../context'
import { ACCEPTED } from '../membership/context'
import { keepLine, publishOwnEnvelope } from './own'

/** Publishes what the timeline keeps of a call. */
export async function sendCallStreamEvent(
  context: ChatContext,
  event: ProtocolEvent,
  chatId: string,
): Promise<void> {
  await publishOwnEnvelope(context, event, chatId, opaqueId(), async ({ transport }) => {
    const { metadata, content } = splitEnvelope(event)
    const line = ProtocolV3Adapter.envelopeToMessage(metadata, content, transport)
    if (line) await keepLine(context, line)
    return ACCEPTED
  })
}
