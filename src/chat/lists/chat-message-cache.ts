import { isDeepEqual } from '@/base/is-deep-equal'
import { omitNullish } from '@/base/values'
import type { MessageView } from '@/protocol/types'
import { orderKeyOf, sortByOrderKey } from '@/storage/messages/order'

/** The maximum number of rows in a list whose window sets no limit. */
export const LIST_DEFAULT_MAX = 500

/** A message as stored in an in-memory list. */
export interface MessageRow extends MessageView {
  /** Set if the author's timestamp is earlier than the chat's creation. */
  tsUntrusted?: true
  /** Set on the user's own join until the members have accepted it. */
  unaccepted?: true
  /** Set on a join of somebody who was in the chat already. */
  repeated?: true
  /** On the row of a call, the order key of its last event that counts as unread. */
  unreadKey?: number
  /** Incremented each time the list replaces the row. */
  _v?: number
}

/** Fields to change in a row. A value of undefined removes the field. */
export type RowPatch = { [Name in keyof MessageRow]?: MessageRow[Name] | undefined }

export interface ListBounds {
  /** Whether there are older messages that the list does not hold. */
  olderBeyond: boolean
  newerBeyond: boolean
  /** Call events that the list does not hold, but that tell more of the calls in it. */
  callsBeyond?: readonly MessageRow[] | undefined
  /** The maximum number of rows that the list keeps. */
  max: number
}

/** Describes a window: the range of stored messages that was read from the database. */
export interface WindowBounds extends Omit<ListBounds, 'max'> {
  max?: number
  /** Whether the user has moved the window to another part of the history. */
  hasMoved?: boolean
}

/**
 * The ordered messages of one chat: those in the window that was last read from the database, and
 * on top of it what the user has written or changed, until a window contains that too.
 */
export class ChatMessageCache {
  #rows: MessageRow[] = []
  readonly #indexes = new Map<string, number>()
  /** The ids of messages that rows in this list reply to. */
  readonly #replyTargets = new Set<string>()
  #newestKey = -Infinity
  /**
   * The ids of outgoing messages that no window has contained as sent yet. The bounds do not apply
   * to them.
   */
  readonly #own = new Set<string>()
  /** By message id, the user's changes that no window has contained yet, in order. */
  readonly #changes = new Map<string, readonly RowPatch[]>()
  #bounds: ListBounds | undefined
  #version = 0
  #items: readonly MessageRow[] | undefined

  /** `changed` is called after every change to the list. */
  constructor(private readonly changed: () => void = () => {}) {}

  /** All rows. The array is replaced after each change. */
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

  get = (id: string): MessageRow | undefined => this.#rows[this.#indexes.get(id) ?? -1]
  has = (id: string): boolean => this.#indexes.has(id)
  getIndex = (id: string): number | undefined => this.#indexes.get(id)
  slice = (from?: number, to?: number): MessageRow[] => this.#rows.slice(from, to)
  filter = (test: (row: MessageRow) => boolean): MessageRow[] => this.#rows.filter(test)
  getOldestTimestamp = (): Date | undefined => this.#rows[0]?.createdAt
  getNewestTimestamp = (): Date | undefined => this.#rows.at(-1)?.createdAt

  /**
   * Inserts a message regardless of the window, as needed for outgoing ones. Returns false if it is
   * already listed.
   */
  insert(row: MessageRow): boolean {
    if (this.has(row.id)) return false
    const key = orderKeyOf(row)
    const isNewest = key > this.#newestKey && !this.#replyTargets.has(row.id)
    const place = this.#rows.push(row) - 1
    if (isNewest) this.#note(row, place, key)
    else this.#sort()
    if (row.status === 'pending') this.#own.add(row.id)
    this.touch()
    return true
  }

  /**
   * Inserts a received message unless that would leave a gap in the list. Returns whether it was
   * inserted.
   */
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
   * Replaces the list with a window of stored history, and applies the user's changes that it does
   * not contain yet. Outgoing messages older than the window are dropped until a window reaches
   * them, and so are sent ones that are newer, once the user has moved on.
   */
  applyWindow(rows: readonly MessageRow[], window: WindowBounds): void {
    const {
      newerBeyond,
      callsBeyond,
      hasMoved,
      max = this.#bounds?.max ?? LIST_DEFAULT_MAX,
    } = window
    const before = this.#rows
    const held = this.#renewed(rows.map((row) => this.#withOwnChanges(row)))
    sortByOrderKey(held)
    const excess = held.splice(0, Math.max(0, held.length - max))
    const olderBeyond = window.olderBeyond || excess.length > 0
    const start = olderBeyond && held.length ? Math.min(...held.map(orderKeyOf)) : -Infinity

    for (const { id, status, isDeleted } of rows)
      if (status !== 'pending' || isDeleted) this.#own.delete(id)
    const ids = new Set(rows.map(({ id }) => id))
    const isLeftBehind = ({ status }: MessageRow) => newerBeyond && hasMoved && status !== 'pending'
    const own = before.filter(
      (row) =>
        this.#own.has(row.id) && !ids.has(row.id) && orderKeyOf(row) > start && !isLeftBehind(row),
    )
    this.#rows = [...held, ...own]
    this.#sort()
    const isMoved = this.#bind({ olderBeyond, newerBeyond, callsBeyond, max })
    const isSame =
      before.length === this.length && before.every((row, place) => row === this.#rows[place])
    if (isMoved || !isSame) this.touch()
  }

  /** Replaces the rows that are already listed, and inserts the rest. */
  merge(rows: readonly MessageRow[]): { inserted: number; updated: number } {
    const known = rows.filter(({ id }) => this.has(id))
    const others = rows.filter(({ id }) => !this.has(id))
    for (const row of known) {
      this.#own.delete(row.id)
      this.#replace(this.#withOwnChanges(row))
    }
    const inserted = this.#bounds
      ? others.filter((row) => this.admit(row)).length
      : this.insertBulk(others)
    if (known.length && !inserted) this.touch()
    return { inserted, updated: known.length }
  }

  replaceAll(rows: readonly MessageRow[]): void {
    this.#rows = this.#renewed(rows)
    this.#sort()
    this.touch()
  }

  /** Applies a change that the user has made, and keeps it until a window contains it. */
  update(id: string, patch: RowPatch): boolean {
    const row = this.get(id)
    if (!row) return false
    this.#changes.set(id, [...(this.#changes.get(id) ?? []), patch])
    this.#replace(applyRowPatch(row, patch))
    this.touch()
    return true
  }

  /** Shows a message as unsent that has counted as sent. It must already be stored as pending. */
  markUnsent(id: string): void {
    const row = this.get(id)
    if (!row) return
    // Otherwise, the message would count as sent until a window says so, which none will.
    const changes = this.#changes.get(id)?.filter(({ status }) => status !== 'sent')
    if (changes) this.#changes.set(id, changes)
    this.#replace({ ...row, status: 'pending' })
    this.touch()
  }

  /** Inserts many rows with a single sort. Returns how many were new. */
  insertBulk(rows: readonly MessageRow[]): number {
    const added = this.#renewed(rows.filter(({ id }) => !this.has(id)))
    if (!added.length) return 0
    this.#rows = [...this.#rows, ...added]
    this.#sort()
    this.touch()
    return added.length
  }

  remove(ids: Iterable<string>): void {
    for (const id of ids) if (this.has(id)) this.#cut(this.getIndex(id)!, 1)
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

  /**
   * Caps a list without bounds, which no view is showing, to its newest rows. Trims in batches to
   * stay cheap.
   */
  trimUnseen(): void {
    if (!this.#bounds && this.length > 2 * LIST_DEFAULT_MAX)
      this.trimStart(this.length - LIST_DEFAULT_MAX)
  }

  clear(): void {
    this.replaceAll([])
  }

  /** Increments the version and notifies the listener. */
  touch(): void {
    this.#version++
    this.#items = undefined
    this.changed()
  }

  /** Stores the bounds. Returns true if what lies beyond them changed. */
  #bind(bounds: ListBounds): boolean {
    const before = this.#bounds
    this.#bounds = { ...bounds }
    return (
      before?.olderBeyond !== bounds.olderBeyond ||
      before.newerBeyond !== bounds.newerBeyond ||
      !isDeepEqual(before.callsBeyond, bounds.callsBeyond)
    )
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
    const at = this.#indexes.get(next.id)!
    const row = this.#rows[at]!
    this.#rows[at] = renewed(row, next)
    const isMoved = orderKeyOf(row) !== orderKeyOf(next) || row.replyToId !== next.replyToId
    if (isMoved) this.#sort()
  }

  /**
   * Deduplicates rows by id. Rows that are already listed are reused if unchanged, or get the next
   * version.
   */
  #renewed(rows: readonly MessageRow[]): MessageRow[] {
    const byId = new Map(rows.map((row) => [row.id, row]))
    return Array.from(byId.values(), (row) => renewed(this.get(row.id), row))
  }

  #sort(): void {
    sortByOrderKey(this.#rows)
    this.#reindex()
  }

  #reindex(): void {
    this.#indexes.clear()
    this.#replyTargets.clear()
    this.#newestKey = -Infinity
    for (const [place, row] of this.#rows.entries()) this.#note(row, place)
    for (const id of this.#own) if (!this.has(id)) this.#own.delete(id)
    for (const id of this.#changes.keys()) if (!this.has(id)) this.#changes.delete(id)
  }

  /** Applies the user's changes that a stored row does not contain, and forgets the others. */
  #withOwnChanges(stored: MessageRow): MessageRow {
    const changes = this.#changes.get(stored.id)?.filter((patch) => !contains(stored, patch)) ?? []
    if (changes.length) this.#changes.set(stored.id, changes)
    else this.#changes.delete(stored.id)
    return changes.reduce(applyRowPatch, stored)
  }

  #note(row: MessageRow, place: number, key = orderKeyOf(row)): void {
    this.#indexes.set(row.id, place)
    if (row.replyToId) this.#replyTargets.add(row.replyToId)
    if (key > this.#newestKey) this.#newestKey = key
  }
}

export const applyRowPatch = (row: MessageRow, patch: RowPatch): MessageRow =>
  // Safe: callers never remove required fields.
  omitNullish({ ...row, ...patch }) as MessageRow

/** Whether a stored row already reflects a change, or a later one that replaced it. */
function contains(stored: MessageRow, change: RowPatch): boolean {
  if (stored.isDeleted) return true
  if (change.lastEditedAt) return Number(stored.lastEditedAt ?? 0) >= Number(change.lastEditedAt)
  if (change.status === 'sent') return stored.status !== 'pending'
  return Object.entries(change).every(([name, value]) =>
    isDeepEqual(Reflect.get(stored, name), value),
  )
}

/**
 * Storage-only fields. They are added when a message is saved, after it was rendered, so
 * comparisons ignore them.
 */
const STORAGE_ONLY_FIELDS = {
  originalContent: undefined,
  editCount: undefined,
  pos: undefined,
  sending: undefined,
  terms: undefined,
  _v: undefined,
}

/**
 * Returns `before` if the new row looks the same, which avoids a re-render. Otherwise returns the
 * new row with the next version.
 */
function renewed(before: MessageRow | undefined, row: MessageRow): MessageRow {
  if (!before) return row
  return looksSame(before, row) ? before : { ...row, _v: (before._v ?? 0) + 1 }
}

const looksSame = (a: MessageRow, b: MessageRow): boolean =>
  isDeepEqual(comparable(a), comparable(b))

/** A sticker's data never changes, and holds its whole pack, so only its id is compared. */
const comparable = (row: MessageRow) => ({
  ...row,
  ...STORAGE_ONLY_FIELDS,
  stickerMeta: row.stickerMeta?.sk,
})
