import { computeChunkId, microsToDate } from '@/protocol/time'
import type { RawEventRow } from '../schema'

/** Builds the log row of an event that has not been applied yet. Its time decides its chunk. */
export function newEventRow(
  event: Omit<RawEventRow, 'wallClockTime' | 'chunkId' | 'materialized'>,
): RawEventRow {
  const { chatId, streamType, timestamp } = event
  const wallClockTime = microsToDate(timestamp)
  const chunkId = computeChunkId(chatId, streamType, wallClockTime)
  return { ...event, wallClockTime, chunkId, materialized: false }
}
