import { omitNullish } from '@/protocol/encoding'
import type { MessageView } from '@/protocol/types'
import { orderKeyOf, sortByOrderKey } from '@/storage/messages/order'

/** The most rows of a list whose window names no limit. */
export const LIST_DEFAULT_MAX = 500

/** The longest that the reading of a window takes. */
const WINDOW_READING_MS = 10_000

/** A message as lists hold it. */
export interface MessageRow extends MessageView {
  orderKey?: number
  /** Its author's clock says that it is older than the chat. */
  tsUntrusted?: true
  /** Rises each time the list replaces the row. */
  _v?: number
}

/** New members of a row; undefined takes one away. */
export type RowPatch = { [Name in keyof MessageRow]?: MessageRow[Name] | undefined }

export interface ListBounds {
  /** Older messages exist than the list holds. */
  olderBeyond: boolean
  newerBeyond: boolean
  /** The most rows that the list keeps. */
  max: number
}

/** What a window of the stored history tells beside its rows. */
export interface WindowBounds extends Omit<ListBounds, 'max'> {
  max?: number
  /**
   * When the window was asked for (ms). Own messages written since stay listed. Without it, all do
   * that no window has held yet.
   */
  askedAt?: number
}

/** What the list heard of a message before the stored history could tell. */
interface News {
  /** When it last came (ms). */
  at: number
  /** How the message looked until then; undefined: not there. */
  outdated: readonly (MessageRow | undefined)[]
}

const NOT_THERE: News['outdated'] = [undefined]

/** The ordered messages of one chat. */
export class ChatMessageCache {
  #rows: MessageRow[] = []
  readonly #places = new Map<string, number>()
  /** The messages that rows of the list answer. */
  readonly #answered = new Set<string>()
  #newestKey = -Infinity
  /** Own messages that no window has held yet. They are no part of what the bounds speak of. */
  #own = new Set<string>()
  readonly #news = new Map<string, News>()
  #bounds: ListBounds | undefined
  #version = 0
  #items: readonly MessageRow[] | undefined

  /** `changed` is called with every change. */
  constructor(private readonly changed: () => void = () => {}) {}

  /** All rows; another array after each change. */
  get items(): readonly MessageRow[] {
    return (this.#items ??= [...this.#rows])
  }

  get length(): number {
    return this.#rows.length
  }

  get version(): number {
    return this.#version
  }

  get bounds(): Readonly<ListBounds> | undefined {
    return this.#bounds
  }

  get = (id: string): MessageRow | undefined => this.#rows[this.#places.get(id) ?? -1]
  has = (id: string): boolean => this.#places.has(id)
  getIndex = (id: string): number | undefined => this.#places.get(id)
  slice = (from?: number, to?: number): MessageRow[] => this.#rows.slice(from, to)
  filter = (test: (row: MessageRow) => boolean): MessageRow[] => this.#rows.filter(test)
  getOldestTimestamp = (): Date | undefined => this.#rows[0]?.createdAt
  getNewestTimestamp = (): Date | undefined => this.#rows.at(-1)?.createdAt

  /** Lists a message wherever the window stands, as own ones are. False: it is listed already. */
  insert(row: MessageRow): boolean {
    if (this.has(row.id)) return false
    const key = orderKeyOf(row)
    const isNewest = key > this.#newestKey && !this.#answered.has(row.id)
    const place = this.#rows.push(row) - 1
    if (isNewest) this.#note(row, place, key)
    else this.#sort()
    if (row.status === 'pending') this.#own.add(row.id)
    else this.#news.set(row.id, { at: Date.now(), outdated: NOT_THERE })
    this.touch()
    return true
  }

  /** Lists a message that arrived, unless others that the list does not hold lie between. */
  admit(row: MessageRow): boolean {
    const bounds = this.#bounds
    if (!bounds) return this.insert(row)
    if (this.has(row.id)) return false
    const held = this.#rows.filter(({ id }) => !this.#own.has(id)).map(orderKeyOf)
    if (!held.length) return this.insert(row)

    const key = orderKeyOf(row)
    if (bounds.newerBeyond && key > Math.max(...held)) return false
    if (key < Math.min(...held)) {
      if (bounds.olderBeyond) return false
      if (held.length >= bounds.max) {
        this.setBounds({ ...bounds, olderBeyond: true })
        return false
      }
    }
    this.insert(row)
    this.#dropExcess()
    return true
  }

  /**
   * Makes the list what a window of the stored history holds. Own messages that are not sent, or
   * were written since it was asked for, stay; those older than the window come back with one that
   * reaches them. What came while the window was read stays too.
   */
  applyWindow(rows: readonly MessageRow[], window: WindowBounds): void {
    const { newerBeyond, max = this.#bounds?.max ?? LIST_DEFAULT_MAX, askedAt = 0 } = window
    const before = this.#rows
    const held = this.#renewed(
      rows.map((row) => (this.#isOutdated(row.id, row) && this.get(row.id)) || row),
    )
    sortByOrderKey(held)
    const excess = held.splice(0, Math.max(0, held.length - max))
    const olderBeyond = window.olderBeyond || excess.length > 0

    const ids = new Set(rows.map(({ id }) => id))
    const start = olderBeyond && held.length ? Math.min(...held.map(orderKeyOf)) : -Infinity
    const isWaiting = (row: MessageRow) =>
      (row.status === 'pending' && !row.isDeleted) ||
      (this.#own.has(row.id) && row.createdAt.getTime() >= askedAt)
    const isNew = ({ id }: MessageRow) => !newerBeyond && this.#isOutdated(id, undefined)
    const others = before.filter((row) => !ids.has(row.id) && orderKeyOf(row) > start)
    const own = others.filter(isWaiting)

    this.#rows = [...held, ...others.filter((row) => isWaiting(row) || isNew(row))]
    this.#own = new Set(own.map(({ id }) => id))
    this.#sort()
    const isMoved = this.#bind({ olderBeyond, newerBeyond, max })
    const isSame =
      before.length === this.length && before.every((row, place) => row === this.#rows[place])
    if (isMoved || !isSame) this.touch()
  }

  /** Takes newer copies of known rows, and lists the others. */
  merge(rows: readonly MessageRow[]): { inserted: number; updated: number } {
    const known = rows.filter(({ id }) => this.has(id))
    const others = rows.filter(({ id }) => !this.has(id))
    for (const row of known) {
      this.#own.delete(row.id)
      this.#replace(row)
    }
    const inserted = this.#bounds
      ? others.filter((row) => this.admit(row)).length
      : this.insertBulk(others)
    if (known.length && !inserted) this.touch()
    return { inserted, updated: known.length }
  }

  replaceAll(rows: readonly MessageRow[]): void {
    this.#rows = this.#renewed(rows)
    this.#own.clear()
    this.#news.clear()
    this.#sort()
    this.touch()
  }

  update(id: string, patch: RowPatch): boolean {
    const row = this.get(id)
    if (!row) return false
    this.#replace(patched(row, patch))
    if (this.get(id) !== row) this.#noteNews(id, row)
    this.touch()
    return true
  }

  /** Lists many rows with one sorting. Answers how many were new. */
  insertBulk(rows: readonly MessageRow[]): number {
    const added = this.#renewed(rows.filter(({ id }) => !this.has(id)))
    if (!added.length) return 0
    this.#rows = [...this.#rows, ...added]
    this.#sort()
    this.touch()
    return added.length
  }

  setBounds(bounds: ListBounds): void {
    const isMoved = this.#bind(bounds)
    if (!this.#dropExcess() && isMoved) this.touch()
  }

  /** Drops the oldest rows. */
  trimStart(count: number): number {
    return this.#cut(0, count)
  }

  /** Drops the newest rows. */
  trimEnd(count: number): number {
    return this.#cut(Math.max(0, this.length - count), count)
  }

  /** Nobody looks at a list without bounds: its newest rows are enough. They are cut now and then. */
  trimUnseen(): void {
    if (!this.#bounds && this.length > 2 * LIST_DEFAULT_MAX)
      this.trimStart(this.length - LIST_DEFAULT_MAX)
  }

  clear(): void {
    this.replaceAll([])
  }

  /** Counts a change. */
  touch(): void {
    this.#version++
    this.#items = undefined
    this.changed()
  }

  /** True when the list now says something else of its ends. */
  #bind(bounds: ListBounds): boolean {
    const before = this.#bounds
    this.#bounds = { ...bounds }
    return before?.olderBeyond !== bounds.olderBeyond || before.newerBeyond !== bounds.newerBeyond
  }

  #cut(from: number, count: number): number {
    const dropped = this.#rows.splice(from, count).length
    if (!dropped) return 0
    this.#reindex()
    this.touch()
    return dropped
  }

  #dropExcess(): boolean {
    if (!this.#bounds) return false
    let room = this.#bounds.max
    const last = this.#rows.findLastIndex(({ id }) => !this.#own.has(id) && room-- === 0)
    if (last < 0) return false
    this.#bounds = { ...this.#bounds, olderBeyond: true }
    return this.trimStart(last + 1) > 0
  }

  #replace(next: MessageRow): void {
    const at = this.#places.get(next.id)!
    const row = this.#rows[at]!
    this.#rows[at] = renewed(row, next)
    const isMoved = orderKeyOf(row) !== orderKeyOf(next) || row.replyToId !== next.replyToId
    if (isMoved) this.#sort()
  }

  /** Each row once; those that are listed count on from there. */
  #renewed(rows: readonly MessageRow[]): MessageRow[] {
    const byId = new Map(rows.map((row) => [row.id, row]))
    return Array.from(byId.values(), (row) => renewed(this.get(row.id), row))
  }

  #sort(): void {
    sortByOrderKey(this.#rows)
    this.#reindex()
  }

  #reindex(): void {
    this.#places.clear()
    this.#answered.clear()
    this.#newestKey = -Infinity
    for (const [place, row] of this.#rows.entries()) this.#note(row, place)
    for (const id of this.#own) if (!this.has(id)) this.#own.delete(id)
    for (const id of this.#news.keys()) if (!this.has(id)) this.#news.delete(id)
  }

  #noteNews(id: string, before: MessageRow): void {
    const at = Date.now()
    const known = this.#news.get(id)
    const isRecent = known && at - known.at < WINDOW_READING_MS
    this.#news.set(id, { at, outdated: [...(isRecent ? known.outdated : []), before] })
  }

  /** Whether a window was read before the last news of a message, which it shows like this. */
  #isOutdated(id: string, shown: MessageRow | undefined): boolean {
    const news = this.#news.get(id)
    if (!news) return false
    const isRecent = Date.now() - news.at < WINDOW_READING_MS
    if (isRecent && news.outdated.some((row) => looksSame(row, shown))) return true
    this.#news.delete(id)
    return false
  }

  #note(row: MessageRow, place: number, key = orderKeyOf(row)): void {
    this.#places.set(row.id, place)
    if (row.replyToId) this.#answered.add(row.replyToId)
    if (key > this.#newestKey) this.#newestKey = key
  }
}

export const patched = (row: MessageRow, patch: RowPatch): MessageRow =>
  // Nobody takes away what every row must have.
  omitNullish({ ...row, ...patch }) as MessageRow

/** What only the database needs. A message gets it when it is stored, after it was drawn. */
const UNSEEN = {
  originalContent: undefined,
  editCount: undefined,
  pos: undefined,
  sending: undefined,
  terms: undefined,
  _v: undefined,
}

/** The row to list in place of another: the same one when it looks the same, so that it is not drawn again. */
function renewed(before: MessageRow | undefined, row: MessageRow): MessageRow {
  if (!before) return row
  return looksSame(before, row) ? before : { ...row, _v: (before._v ?? 0) + 1 }
}

const looksSame = (a: MessageRow | undefined, b: MessageRow | undefined): boolean =>
  a && b ? isSame({ ...a, ...UNSEEN }, { ...b, ...UNSEEN }) : a === b

/** Whether two values hold the same, however deep. */
export function isSame(a: unknown, b: unknown): boolean {
  if (Object.is(a, b)) return true
  if (!(a instanceof Object && b instanceof Object)) return false
  if (a instanceof Date || b instanceof Date) return Number(a) === Number(b)
  const names = Object.keys(a)
  return (
    names.length === Object.keys(b).length &&
    names.every((name) => isSame(Reflect.get(a, name), Reflect.get(b, name)))
  )
}
