import { STREAM_TYPES } from './codes'
import type { StreamType } from './types'

let last = 0

/** Microseconds since 1970; rises with every call, also when the wall clock goes back. */
export function nowMicroseconds(): number {
  last = Math.max(Date.now() * 1000, last + 1)
  return last
}

/** What the work gives, or nothing when the time is up: then it goes on by itself. */
export async function atMost<Answer>(
  ms: number,
  work: Promise<Answer>,
): Promise<Answer | undefined> {
  let timer: ReturnType<typeof setTimeout> | undefined
  const timeUp = new Promise<undefined>((resolve) => {
    timer = setTimeout(() => resolve(undefined), ms)
  })
  return Promise.race([work, timeUp]).finally(() => clearTimeout(timer))
}

/** The largest time that a date can hold, in milliseconds. */
const LAST_DATE = 8.64e15

/** A time from outside may lie beyond all dates; the last one stands for it. */
export const microsToDate = (micros: number): Date =>
  new Date(Math.max(-LAST_DATE, Math.min(micros / 1000, LAST_DATE)))

/** Cuts a clock offset to whole microseconds, toward zero and never to -0. */
export const truncateClockOffset = (offset: number): number => Math.trunc(offset) + 0

export const MUTE_FOREVER = LAST_DATE

const HOUR = 3_600_000
const MUTE_SPANS = { hour: HOUR, day: 24 * HOUR, week: 168 * HOUR, month: 720 * HOUR }

export type MutePreset = 'off' | 'forever' | keyof typeof MUTE_SPANS

export function muteUntilFromPreset(preset: MutePreset, now: number): number {
  if (preset === 'off') return 0
  return preset === 'forever' ? MUTE_FOREVER : now + MUTE_SPANS[preset]
}

export const isMuteActive = (until: number | null | undefined, now: number): boolean =>
  Boolean(until) && until! > now

/** Where a piece of a chat's history belongs: one stream, one UTC day, one part of it. */
export interface ChunkPlace {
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
  buildChunkId(chatId, streamType, when.toISOString().slice(0, 10), 0)

export function parseChunkId(text: string): ChunkPlace | null {
  const pieces = text.split(':')
  const [stream, date, number] = pieces.splice(-3)
  const chatId = pieces.join(':')
  const streamType = STREAM_TYPES.find((known) => known === stream)
  const seq = Number.parseInt(number ?? '', 10)
  if (!chatId || !streamType || !date || !/^\d{4}-\d\d-\d\d$/.test(date) || Number.isNaN(seq))
    return null
  return { chatId, streamType, date, seq }
}
