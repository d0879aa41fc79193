import type { ChatContext } from '../chat-context'

/**
 * Takes back the event that created a deleted message or file, and what has changed that since, unless a
 * connection has carried them already. They also leave the log, because the others would otherwise get them
 * with the chat's history. Returns whether the event itself was still waiting.
 *
 * The deletion must be sent nevertheless: another tab or an earlier page may have sent the event.
 */
export async function withdrawEvent(
  { db, wsAdapter }: Pick<ChatContext, 'db' | 'wsAdapter'>,
  eventId: string,
  targetMessageId = eventId,
): Promise<boolean> {
  const changes = await db.rawEvents
    .where({ targetMessageId })
    .filter(({ envelopeType }) => envelopeType === 'E' || envelopeType === 'FI')
    .primaryKeys()
  const withdrawn = [eventId, ...changes].filter(wsAdapter.withdrawEnvelope)
  await db.deleteRawEventsTracked(withdrawn)
  return withdrawn.includes(eventId)
}

/** Takes back the announcement of a deleted file in the same way. */
export async function withdrawFile(
  context: Pick<ChatContext, 'db' | 'wsAdapter' | 'state'>,
  fileId: string,
): Promise<void> {
  const { unsentChanges } = context.state
  const announcement = unsentChanges.eventIdOf(fileId)
  if (announcement && (await withdrawEvent(context, announcement, fileId)))
    unsentChanges.remove(announcement)
}
