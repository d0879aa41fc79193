import { omitNullish } from '@/base/values'
import { splitEnvelope } from '@/protocol/events/envelope'
import { ProtocolV3Adapter } from '@/protocol/events/protocol-adapter'
import { nowMicroseconds } from '@/protocol/time'
import type { ProtocolEvent } from '@/protocol/types'
import { clockOffsets } from '@/storage/messages/relay-clock'
import type { ChatContext } from '../chat-context'
import { ACCEPTED } from '../membership/membership-context'
import { publishOwnEnvelope } from './publish'

/** Publishes a call event that is kept in the history, and adds it to our own timeline. */
export async function sendCallStreamEvent(
  context: ChatContext,
  event: ProtocolEvent,
  chatId: string,
): Promise<void> {
  // Our own line needs the offset too, or it would stand apart from the messages if our clock is wrong.
  const o = clockOffsets.offsetFor(nowMicroseconds(), chatId)
  const timed = { ...event, ...omitNullish({ o }) }
  await publishOwnEnvelope(context, timed, chatId, undefined, async ({ transport }) => {
    const { metadata, content } = splitEnvelope(timed)
    const line = ProtocolV3Adapter.envelopeToMessage(metadata, content, transport)
    if (line) await context.db.saveMessage(line)
    // A call that the user joins stops being unread.
    context.state.readCursors.queueRecount(chatId)
    return ACCEPTED
  })
}
