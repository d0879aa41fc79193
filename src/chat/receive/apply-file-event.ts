import type { SplitEvent } from '@/protocol/events/envelope'
import type { TransportEnvelope } from '@/protocol/types'
import type { ChatContext } from '../chat-context'
import { ACCEPTED } from '../membership/membership-context'
import { type ApplyOutcome, settleEvent } from './apply-message'

/** Applies the announcement, edit or deletion of a file. The caller holds the chat's lock. */
export async function applyFileEvent(
  context: ChatContext,
  { transport, metadata, content }: SplitEvent & { transport: TransportEnvelope },
): Promise<ApplyOutcome> {
  const { fileService: files, locks, seatWaits } = context
  if (!files) return 'unserved'
  const { id: eventId, c: chatId, ts } = transport
  const stamp = { eventId, ts }

  if (metadata.T === 'FA') {
    await files.handleFileAdded(metadata, content, chatId, stamp)
    // Edits and deletions of this file may be waiting in the log.
    await locks.afterChatUnlock(chatId, () => void seatWaits.wake(chatId))
  } else {
    const handle = metadata.T === 'FI' ? files.handleFileInfo : files.handleFileDeleted
    if ((await handle(metadata, chatId, stamp)) === 'waiting') return 'waiting'
  }
  return settleEvent(context, eventId, ACCEPTED)
}
