import type { SplitEvent } from '@/protocol/events/envelope'
import { readFileDeleted } from '@/protocol/events/file-events'
import type { TransportEnvelope } from '@/protocol/types'
import type { ChatContext } from '../../chat-context'
import { ACCEPTED } from '../../membership/membership-context'
import { closeNoticesOfDeletedFile } from '../../signals/notices'
import { type ApplyOutcome, settleEvent } from './apply-message'

/** Applies the announcement, edit or deletion of a file. The caller holds the chat's lock. */
export async function applyFileEvent(
  context: ChatContext,
  { transport, metadata, content }: SplitEvent & { transport: TransportEnvelope },
): Promise<ApplyOutcome> {
  const { fileService: files, locks } = context
  if (!files) return 'unserved'
  const { id: eventId, c: chatId, ts } = transport
  const stamp = { eventId, ts }

  if (metadata.T === 'FA') {
    const fileId = await files.handleFileAdded(metadata, content, chatId, stamp)
    const row = fileId && (await files.getFileMetadata(fileId))
    if (row) context.mediaPreloaderReady.current?.evaluateFile(row)
    await locks.afterChatUnlock(chatId, () => retryWaitingEvents(context, chatId))
  } else {
    const handle = metadata.T === 'FI' ? files.handleFileInfo : files.handleFileDeleted
    if ((await handle(metadata, chatId, stamp)) === 'waiting') return 'waiting'
    const deleted = metadata.T === 'FD' && readFileDeleted(metadata)
    if (deleted) await closeNoticesOfDeletedFile(context, deleted.fileId)
  }
  return settleEvent(context, eventId, ACCEPTED)
}

/**
 * Edits and deletions of an announced file may be waiting. The log is asked, because another tab may
 * have left them there.
 */
async function retryWaitingEvents({ db, seatWaits }: ChatContext, chatId: string): Promise<void> {
  const pending = db.rawEvents.where('[chatId+pending]').equals([chatId, 1])
  if (!(await pending.limit(1).primaryKeys()).length) return
  seatWaits.noteLogWaiting(chatId)
  void seatWaits.wake(chatId)
}
