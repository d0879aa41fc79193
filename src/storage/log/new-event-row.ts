import { computeChunkId, limitTime, microsToDate } from '@/protocol/time'
import type { RawEventRow } from '../schema'

type Place = Pick<RawEventRow, 'streamType' | 'timestamp' | 'wallClockTime' | 'chunkId'>

/** Builds the log row of an event that has not been applied yet. Its time decides its chunk. */
export const newEventRow = (
  event: Omit<RawEventRow, 'wallClockTime' | 'chunkId' | 'materialized'>,
): RawEventRow => ({ ...event, ...placeInLog(event), materialized: false })

/** Returns the fields that place an event of this stream and time (µs) in its chat's log. */
export function placeInLog({
  chatId,
  streamType,
  timestamp,
}: Pick<RawEventRow, 'chatId' | 'streamType' | 'timestamp'>): Place {
  const wallClockTime = microsToDate(timestamp)
  const chunkId = computeChunkId(chatId, streamType, wallClockTime)
  return { streamType, timestamp: limitTime(timestamp), wallClockTime, chunkId }
}
