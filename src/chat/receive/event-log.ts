import { newEventRow } from '@/storage/log/new-event-row'
import { isNonEmptyString } from '@/base/values'
import { classifyStream, isMessageEnvelope } from '@/protocol/codes'
import type { ProtocolEvent, TransportEnvelope } from '@/protocol/types'
import { clearStorageFull, noteStorageFull } from '@/storage/cleanup/quota'
import type { RawEventRow } from '@/storage/schema'
import type { ChatContext } from '../chat-context'

/** Builds the log row for an event that has not been applied yet. */
export function toRawEventRow(transport: TransportEnvelope, event: ProtocolEvent): RawEventRow {
  const { id, c: chatId, ts: timestamp } = transport
  // In a message, `t` is the message being replied to, not a target to modify.
  const target = isMessageEnvelope(event) ? undefined : event.t
  return newEventRow({
    id,
    chatId,
    streamType: classifyStream(event.T),
    envelopeType: event.T,
    ...(isNonEmptyString(target) && { targetMessageId: target }),
    timestamp,
    envelope: JSON.stringify(transport),
  })
}

export const toReceivedEventRow = (
  transport: TransportEnvelope,
  event: ProtocolEvent,
): RawEventRow => ({
  ...toRawEventRow(transport, event),
  syncedAt: new Date(),
})

export const isWrittenHere = ({ isOwn, syncedAt }: RawEventRow): boolean => isOwn ?? !syncedAt

/**
 * Whether the chat is still on this device. It may have been deleted while its events waited for its lock, and they
 * must not bring its members back.
 */
export const isChatStored = async (
  { db }: Pick<ChatContext, 'db'>,
  chatId: string,
): Promise<boolean> => (await db.chats.where({ id: chatId }).count()) > 0

/**
 * Logs a received event unless it is already logged. Returns "terminal" if it was applied before.
 */
export async function logLiveEvent(
  context: ChatContext,
  row: RawEventRow,
): Promise<'new' | 'pending' | 'terminal'> {
  const result = await withStorageFullWarning(() => context.db.logRawEventIfAbsent(row))
  await releaseLogged(context, row.id)
  return result
}

/** Logs a received event as pending, to be applied by a later backlog sweep. */
export async function logUnappliedEnvelope(
  context: ChatContext,
  transport: TransportEnvelope,
  metadata: ProtocolEvent,
): Promise<void> {
  const row = toReceivedEventRow(transport, metadata)
  await withStorageFullWarning(() => context.db.logRawEventIfAbsent(row))
}

/** Releases an event from quarantine once it is logged. */
export async function releaseLogged(
  { quarantine }: Pick<ChatContext, 'quarantine'>,
  eventId: string,
): Promise<void> {
  if (quarantine.has(eventId)) await quarantine.release(eventId)
}

/**
 * Runs a write of received data. Raises the storage-full warning on a quota error and clears it on
 * success.
 */
export async function withStorageFullWarning<Result>(
  write: () => Promise<Result>,
): Promise<Result> {
  try {
    const result = await write()
    clearStorageFull('incoming-log')
    return result
  } catch (error) {
    noteStorageFull('incoming-log', error)
    throw error
  }
}

export const logOwnRawEvent = ({ db }: Pick<ChatContext, 'db'>, row: RawEventRow): Promise<void> =>
  db.saveRawEvent({ ...row, materialized: false })

export const markApplied = ({ db }: ChatContext, eventId: string): Promise<void> =>
  db.markEventsMaterialized([eventId])
