/*
 * Keeps two in-memory views of account collections, one of owned packs and one of sticker use per
 * device. A snapshot replaces a view as a whole, while a local write changes the view at once and
 * then sends the record without waiting for it. The same parsers serve snapshots and local hits,
 * so both follow the same rules.
 */
import { asFiniteNumber, asNonEmptyString as text } from '@/base/values'
import { fieldsOf } from '@/protocol/encoding'
import { nowMicroseconds } from '@/protocol/time'
import type { AccountRecords, AccountSnapshot, SharedThing } from './account-records'
import { type PersonalRecordBody, type PersonalValue, stripKeyPrefix } from './record-store'

type KeyedState = Pick<PersonalValue, 'key' | 'state'>

/** The sticker packs that the account has made. */
export class SharedPacks implements SharedThing {
  readonly name = 'stickerpacks'
  #owned = new Map<string, number>()

  constructor(private readonly records: AccountRecords) {}

  /**
   * A copy, so callers can't change the state that `write` compares against.
   */
  owned = (): Map<string, number> => new Map(this.#owned)

  apply({ values }: AccountSnapshot): void {
    this.#owned = ownedPackTimes(values)
  }

  write(chatId: string, isOwned: boolean): void {
    // Marking an owned pack again would otherwise replace its time with a later one.
    if (!chatId || this.#owned.has(chatId) === isOwned) return
    const t = nowMicroseconds()
    if (isOwned) this.#owned.set(chatId, t)
    else this.#owned.delete(chatId)
    const body = { t: { y: 'chat', i: chatId }, s: { t } }
    // An undefined body stands for removal, so giving up a pack sends no state.
    void this.records.write(this.name, `chat:${chatId}`, isOwned ? body : undefined)
  }
}

export const parsePackKey = (key: string): string | undefined => stripKeyPrefix('chat:', key)

/** Maps the chat id of each pack that the account made to the time it was marked (µs). */
export const ownedPackTimes = (values: readonly KeyedState[]): Map<string, number> =>
  new Map(
    values.flatMap(({ key, state }) => {
      // A time of 0 still counts as owned, hence the comparison with undefined.
      const [id, at] = [parsePackKey(key), asFiniteNumber(fieldsOf(state).t)]
      return id && at !== undefined ? [[id, at]] : []
    }),
  )

// ── Use ──

/** How much one device has used a sticker. */
export interface StickerHit {
  device: string
  file: string
  pack: string
  score: number
  updatedAtMs: number
}

/** How much the account's devices have used each sticker. */
export class SharedHits implements SharedThing {
  readonly name = 'stickerhits'
  #hits = new Map<string, StickerHit>()

  constructor(private readonly records: AccountRecords) {}

  all = (): StickerHit[] => Array.from(this.#hits.values(), (hit) => ({ ...hit }))

  apply({ values }: AccountSnapshot): void {
    const hits = parseStickerHits(values)
    this.#hits = new Map(hits.map((hit) => [stickerHitKey(hit.device, hit.file), hit]))
  }

  write(device: string, file: string, pack: string, score: number, time: number): void {
    const key = stickerHitKey(device, file)
    const body = stickerHitBody(file, pack, score, time)
    // Reading the new record back applies the checks of `apply` before anything is stored or sent:
    // a negative score or an empty pack ends here.
    const [hit] = parseStickerHits([{ key, state: body.s }])
    if (!hit) return
    this.#hits.set(key, hit)
    void this.records.write(this.name, key, body)
  }
}

/**
 * The device must hold no colon, because parsing ends it at the first one: `hit:a:b:c` gives
 * device `a` and file `b:c`.
 */
export const stickerHitKey = (device: string, file: string): string => `hit:${device}:${file}`

export function parseStickerHitKey(key: string): { device: string; file: string } | undefined {
  const [, device, file] = /^hit:([^:]+):(.+)$/s.exec(key) ?? []
  return device && file ? { device, file } : undefined
}

/**
 * `time` is in microseconds; parsing turns 1,500,600 into 1501 ms.
 */
export const stickerHitBody = (
  file: string,
  pack: string,
  score: number,
  time: number,
): PersonalRecordBody => ({ t: { y: 'file', i: file }, s: { s: score, u: time, p: pack } })

/** Leaves out the records that cannot be used. */
export const parseStickerHits = (values: readonly KeyedState[]): StickerHit[] =>
  values.flatMap(({ key, state }) => {
    const { s, u, p } = fieldsOf(state)
    const [names, score, time, pack] = [
      parseStickerHitKey(key),
      asFiniteNumber(s),
      asFiniteNumber(u),
      text(p),
    ]
    if (!names || score === undefined || score < 0 || time === undefined || !pack) return []
    return { ...names, pack, score, updatedAtMs: Math.round(time / 1000) }
  })
