/*
 * Remembers how far a message or file has been read, with one record per text in the personal
 * store. Saving rounds the offset down, compares it with the spot already stored, and writes only
 * if the two differ. Reading and comparing both go through parseReadingSpot, so a malformed record
 * counts as no spot at all.
 */
import { asFiniteNumber } from '@/base/values'
import { fieldsOf } from '@/protocol/encoding'
import { stripKeyPrefix, type PersonalRecordBody, type PersonalRecordStore } from './record-store'

/** Reading spots are rounded down to this many characters, so that scrolling rarely writes. */
export const SPOT_STEP = 100

/** A long text: a message or a file. */
export interface LongreadTarget {
  kind: 'message' | 'file'
  id: string
}

const longreadKey = ({ kind, id }: LongreadTarget) => `${kind === 'message' ? 'msg' : 'file'}:${id}`

/**
 * Returns undefined for an unknown prefix and for a bare 'msg:' or 'file:', because stripKeyPrefix
 * wants something after the prefix.
 */
export function parseLongreadKey(key: string): LongreadTarget | undefined {
  const [message, file] = [stripKeyPrefix('msg:', key), stripKeyPrefix('file:', key)]
  if (message) return { kind: 'message', id: message }
  return file ? { kind: 'file', id: file } : undefined
}

export const readingSpotBody = (
  { kind, id }: LongreadTarget,
  spot: number,
): PersonalRecordBody => ({
  t: { y: kind, i: id },
  s: { c: spot },
})

/**
 * The target comes from the value's own key, not from its body. A missing key becomes the string
 * 'undefined', which matches neither prefix.
 */
export function parseReadingSpot(value: unknown): (LongreadTarget & { spot: number }) | undefined {
  const { key, state } = fieldsOf(value)
  const [target, spot] = [parseLongreadKey(String(key)), asFiniteNumber(fieldsOf(state).c)]
  return target && spot !== undefined && spot >= 0 ? { ...target, spot } : undefined
}

/**
 * For example, 257 becomes 200 and 99 becomes 0. Negative, infinite and NaN offsets also give 0.
 */
export const roundSpot = (offset: number): number =>
  Number.isFinite(offset) && offset > 0 ? Math.floor(offset / SPOT_STEP) * SPOT_STEP : 0

export async function readingSpotOf(
  store: PersonalRecordStore,
  target: LongreadTarget,
): Promise<number | undefined> {
  if (!target.id) return undefined
  const { chat, owner } = await store.where()
  return parseReadingSpot(await store.value(chat, owner, longreadKey(target)))?.spot
}

/** Resolves to true if a record was written. */
export async function saveReadingSpot(
  store: PersonalRecordStore,
  target: LongreadTarget,
  offset: number,
  length: number,
): Promise<boolean> {
  // Written as a negation so that a NaN length is refused too. A text of exactly 100 characters is
  // not saved.
  if (!target.id || !(length > SPOT_STEP)) return false
  const spot = roundSpot(offset)
  // Without a stored spot this compares undefined with a number, so even a spot of 0 is written
  // the first time.
  if ((await readingSpotOf(store, target)) === spot) return false
  const { chat, owner } = await store.where()
  const body = readingSpotBody(target, spot)
  await store.write(chat, { owner, name: 'longread', key: longreadKey(target), body })
  return true
}
