import { compareStrings } from '@/base/values'
import { sha256Hex } from '@/protocol/encoding'
import type {
  CollectionDescription,
  RecordPointer,
  RecordState,
} from '@/protocol/events/collection-events'
import { stateNumber } from './checks'

export const DAY_MICROS = 86_400_000_000
export const STATE_PARTITIONS = 16

/** Whether a time is further ahead than an honest member's clock. */
export const isTooFarAhead = (ts: number, now: number): boolean => ts > now + DAY_MICROS

export const pointerKey = ({ y, i, c }: RecordPointer): string =>
  c ? `${y}:${c}/${i}` : `${y}:${i}`

export const valueId = (chatId: string, owner: string, name: string, key: string): string =>
  [chatId, owner, name, key].join('\0')

/** Writes of the same slot replace each other while they wait to be sent. */
export const writeSlot = valueId

export const stateKey = (owner: string, name: string, chunk: number): string =>
  [owner, name, chunk].join('\0')

export const chunkOf = (ts: number, days: number): number => Math.floor(ts / (days * DAY_MICROS))

export const withinHorizon = (
  chunk: number,
  { h, p }: CollectionDescription,
  now: number,
): boolean => h === 0 || (chunk + 1) * p * DAY_MICROS > now - h * DAY_MICROS

export const chunkHash = (ids: readonly string[]): string =>
  ids.length ? sha256Hex([...new Set(ids)].sort().join(':')) : ''

export const keyPartition = (key: string): number =>
  Number.parseInt(sha256Hex(key).slice(0, 8), 16) % STATE_PARTITIONS

interface Dated {
  id: string
  ts: number
}

/** Orders records from oldest to newest. */
export const compareRecords = (a: Dated, b: Dated): number =>
  a.ts - b.ts || compareStrings(a.id, b.id)

/** Returns the state that a key has after a newer record, or undefined if that removes it. */
export function mergeState(
  { r, sk }: CollectionDescription,
  current: RecordState | undefined,
  incoming: RecordState | undefined,
): RecordState | undefined {
  if (!incoming || !current || r === 'l') return incoming
  const [held, offered] = [stateNumber(sk, current), stateNumber(sk, incoming)]
  return held === undefined || (offered !== undefined && offered > held) ? incoming : current
}

/** Dates our write after every record of its key and after its declaration, whatever our clock says. */
export const bindingTimeFor = (now: number, newest = 0, declaredAt = 0): number =>
  Math.max(now, newest + 1, declaredAt + 1)
