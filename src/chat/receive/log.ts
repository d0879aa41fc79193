import { classifyStream, isMessageEnvelope } from '@/protocol/codes'
import { isNonEmptyString } from '@/protocol/encoding'
import { computeChunkId, microsToDate } from '@/protocol/time'
import type { ProtocolEvent, TransportEnvelope } from '@/protocol/types'
import { clearStorageFull, noteStorageFull } from '@/storage/cleanup/quota'
import type { RawEventRow } from '@/storage/schema'
import type { ChatContext } from '../context'

/** The log's row of an event that is not applied yet. */
export function rawEventOf(transport: TransportEnvelope, event: ProtocolEvent): RawEventRow {
  const { id, c: chatId, ts: timestamp } = transport
  const streamType = classifyStream(event.T)
  const wallClockTime = microsToDate(timestamp)
  // A message names there what it answers.
  const target = isMessageEnvelope(event) ? undefined : event.t
  return {
    id,
    chatId,
    streamType,
    envelopeType: event.T,
    ...(isNonEmptyString(target) && { targetMessageId: target }),
    timestamp,
    wallClockTime,
    envelope: JSON.stringify(transport),
    chunkId: computeChunkId(chatId, streamType, wallClockTime),
    materialized: false,
  }
}

export const receivedRow = (transport: TransportEnvelope, event: ProtocolEvent): RawEventRow => ({
  ...rawEventOf(transport, event),
  syncedAt: new Date(),
})

/** Logs a received event. "terminal": it was applied before. */
export async function logLiveEvent(
  context: ChatContext,
  row: RawEventRow,
): Promise<'new' | 'pending' | 'terminal'> {
  const answer = await writingReceived(() => context.db.logRawEventIfAbsent(row))
  await followLogged(context, row, answer === 'new')
  return answer
}

/** Logs a received event that waits there until it can be applied. */
export async function logUnappliedEnvelope(
  context: ChatContext,
  transport: TransportEnvelope,
  metadata: ProtocolEvent,
): Promise<void> {
  const row = receivedRow(transport, metadata)
  const answer = await writingReceived(() => context.db.logRawEventIfAbsent(row))
  if (answer === 'new') context.ports.sync.onRawEvent(row)
}

/** What follows once the log carries a received event. */
export async function followLogged(
  { ports, quarantine }: ChatContext,
  row: RawEventRow,
  isNew = true,
): Promise<void> {
  if (isNew) ports.sync.onRawEvent(row)
  if (quarantine.has(row.id)) await quarantine.release(row.id)
}

/** Raises the warning of a full device when the write finds no room, and lowers it when it does. */
export async function writingReceived<Answer>(write: () => Promise<Answer>): Promise<Answer> {
  try {
    const answer = await write()
    clearStorageFull('incoming-log')
    return answer
  } catch (error) {
    noteStorageFull('incoming-log', error)
    throw error
  }
}

export async function logOwnRawEvent(context: ChatContext, row: RawEventRow): Promise<void> {
  await context.db.saveRawEvent({ ...row, materialized: false })
  context.ports.sync.onRawEvent(row)
}

export const markApplied = ({ db }: ChatContext, eventId: string): Promise<void> =>
  db.markEventsMaterialized([eventId])
