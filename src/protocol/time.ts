import { STREAM_TYPES } from './codes'
import type { StreamType } from './types'

/**
 * The most by which the relays' clocks correct this device's, one day. If they differ by more, either of them may
 * be wrong, so this device's clock is left alone and the user is told.
 */
export const MAX_CORRECTION_US = 86_400_000_000
let last = 0

/**
 * Returns Unix time in microseconds. Strictly increasing, even if the wall clock goes back. Only a clock that
 * was more than a day fast is followed back, or all events would be dated in the future until the page is
 * reloaded.
 */
export function nowMicroseconds(): number {
  const now = Date.now() * 1000
  last = now < last - MAX_CORRECTION_US ? now : Math.max(now, last + 1)
  return last
}

/**
 * Resolves with the promise's result, or with undefined after `ms`. The work is not cancelled on
 * timeout.
 */
export async function resolveWithin<Result>(
  ms: number,
  work: Promise<Result>,
): Promise<Result | undefined> {
  let timer: ReturnType<typeof setTimeout> | undefined
  const timeUp = new Promise<undefined>((resolve) => {
    timer = setTimeout(() => resolve(undefined), ms)
  })
  return Promise.race([work, timeUp]).finally(() => clearTimeout(timer))
}

const FIRST_MS = Date.parse('0001-01-01')
const LAST_MS = Date.parse('9999-12-31')

/**
 * Limits an event's time (µs) to the years 1 to 9999, whose days have the form YYYY-MM-DD. Senders
 * choose the times of their events, and any other day would break chunk ids and database queries.
 */
export const limitTime = (micros: number): number =>
  Math.max(FIRST_MS * 1000, Math.min(micros, LAST_MS * 1000))

/** Converts microseconds to a `Date` in the years 1 to 9999. */
export const microsToDate = (micros: number): Date => new Date(limitTime(micros) / 1000)

/** Returns the UTC day of a date as YYYY-MM-DD, limited like `limitTime`. */
export const utcDayOf = (time: Date): string =>
  new Date(Math.max(FIRST_MS, Math.min(time.getTime(), LAST_MS))).toISOString().slice(0, 10)

/** Truncates a clock offset to whole microseconds. Adding 0 turns -0 into 0. */
export const truncateClockOffset = (offset: number): number => Math.trunc(offset) + 0

/** The largest timestamp that a `Date` can hold, in milliseconds. */
export const MUTE_FOREVER = 8.64e15

const HOUR = 3_600_000
const MUTE_SPANS = { hour: HOUR, day: 24 * HOUR, week: 168 * HOUR, month: 720 * HOUR }

export type MutePreset = 'off' | 'forever' | keyof typeof MUTE_SPANS

export function muteUntilFromPreset(preset: MutePreset, now: number): number {
  if (preset === 'off') return 0
  return preset === 'forever' ? MUTE_FOREVER : now + MUTE_SPANS[preset]
}

export const isMuteActive = (until: number | null | undefined, now: number): boolean =>
  Boolean(until) && until! > now

/** The parts of a chunk id: chat, stream, UTC day, and sequence number within that day. */
export interface ChunkIdParts {
  chatId: string
  streamType: StreamType
  /** YYYY-MM-DD */
  date: string
  seq: number
}

export const buildChunkId = (
  chatId: string,
  streamType: StreamType,
  date: string,
  seq: number,
): string => [chatId, streamType, date, seq].join(':')

export const computeChunkId = (chatId: string, streamType: StreamType, when: Date): string =>
  buildChunkId(chatId, streamType, utcDayOf(when), 0)

export function parseChunkId(text: string): ChunkIdParts | null {
  const pieces = text.split(':')
  const [stream, date, number] = pieces.splice(-3)
  const chatId = pieces.join(':')
  const streamType = STREAM_TYPES.find((known) => known === stream)
  const seq = Number.parseInt(number ?? '', 10)
  if (!chatId || !streamType || !date || !/^\d{4}-\d\d-\d\d$/.test(date) || Number.isNaN(seq))
    return null
  return { chatId, streamType, date, seq }
}
