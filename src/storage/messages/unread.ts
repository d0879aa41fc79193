import { Dexie } from 'dexie'
import {
  CALL_ABANDONED_AFTER_MS,
  type CallEntry,
  hasMovedOn,
  isBetterEnd,
  makesCallUnread,
} from '@/protocol/events/calls'
import { mayPublishDurable } from '@/protocol/trust/rules'
import type { MessageView } from '@/protocol/types'
import { OWN_MESSAGE_TYPES } from './changes'
import { hasOnlyDeletedFiles } from './chat-preview'
import { getReadCursor, readCursorId } from './read-cursors'
import { latestOrderKey } from './relay-clock'
import { rowOrderKey } from '../db/row-rules'
import type { ChatTables } from '../db/tables'
import { watchTable } from '../db/watch-table'
import type { LateMessage } from '../schema'
import { getIntroductionByDid } from '../user/identities'

interface ReaderIds {
  avatarDid: string
  /** The sender id on messages that the reader wrote on this device. */
  ownAvatarId: string | undefined
}

interface Reader extends ReaderIds {
  chatId: string
  /** Whether the reader has left the chat. Later messages may not be encrypted for them. */
  hasLeft: boolean
}

export interface UnreadCount {
  count: number
  /** The position of the read cursor that the count is based on, or 0 without a cursor. */
  mark: number
  /**
   * The order key of the next message that is dated too far ahead to count yet. Undefined if there
   * is none.
   */
  nextKey?: number
  /** The late messages that do not count any more, such as deleted ones. */
  goneLate?: readonly string[]
  /** The order keys of the unread calls' last events, by call id. */
  calls?: ReadonlyMap<string, number>
}

/**
 * Counts the messages and calls from others after the read cursor, and the messages that arrived late.
 * Each call counts once. In a chat that the reader has left, only what they can read counts.
 */
export async function countUnread(
  db: ChatTables,
  chatId: string,
  avatarDid: string,
  ownAvatarId?: string,
  hasLeft = false,
): Promise<UnreadCount> {
  let counts = countsOf.get(db)
  if (!counts) countsOf.set(db, (counts = new UnreadCounts(db)))
  return counts.count({ chatId, avatarDid, ownAvatarId, hasLeft })
}

/**
 * Passes newly written rows to the unread cache, so that it need not read them back. Call it right
 * after the commit.
 */
export const updateUnreadCache = (db: ChatTables, rows: readonly MessageView[]): void =>
  countsOf.get(db)?.remember(rows)

/** With more changed rows than this, the cache is discarded rather than updated row by row. */
const CHANGES_LIMIT = 2000

/**
 * Caches unread messages, because a background chat is recounted after every message. Only rows
 * that changed, in any tab, are read again.
 */
class UnreadCounts {
  private readonly known = new Map<string, Unread>()
  /** Ids of changed messages that must be read again. */
  private readonly changed = new Set<string>()
  /** Ids of changed files. Their messages must be read again, because a deleted file may have been all they had. */
  private readonly changedFiles = new Set<string>()
  private turn: Promise<unknown> = Promise.resolve()
  private running = 0

  constructor(private readonly db: ChatTables) {
    watchTable('messagesView', (ids) => this.noteChanges(this.changed, ids))
    watchTable('fileMetadata', (ids) => this.noteChanges(this.changedFiles, ids))
    watchTable('readCursors', (ids) => this.noteMarks(ids))
  }

  /** Counts run one at a time, because each consumes the pending changes. */
  count(reader: Reader): Promise<UnreadCount> {
    this.running++
    const counted = this.turn.then(() => this.countNow(reader))
    this.turn = counted.catch(() => this.forget()).finally(() => this.running--)
    return counted
  }

  remember(rows: readonly MessageView[]): void {
    // A count in progress may have read older rows and would overwrite these.
    if (this.running) return
    for (const row of rows) {
      if (!Number.isFinite(rowOrderKey(row)) || !this.changed.delete(row.id)) continue
      for (const unread of this.known.values()) unread.take(row.id, row)
    }
  }

  private noteChanges(changed: Set<string>, ids: readonly string[] | undefined): void {
    if (!this.known.size) return
    for (const id of ids ?? []) changed.add(id)
    if (!ids || changed.size > CHANGES_LIMIT) this.forget()
  }

  private noteMarks(ids: readonly string[] | undefined): void {
    for (const unread of this.known.values())
      if (!ids || ids.includes(unread.markId)) unread.isMarkKnown = false
  }

  private forget(): void {
    this.known.clear()
    this.changed.clear()
    this.changedFiles.clear()
  }

  private async countNow(reader: Reader): Promise<UnreadCount> {
    await this.readChanges()
    const key = JSON.stringify(Object.values(reader))
    const known = this.known.get(key)
    if (known?.isMarkKnown) return this.countOf(known)

    // Set the flag before reading the cursor, so that a cursor move during the read clears it again.
    if (known) known.isMarkKnown = true
    const cursor = await getReadCursor(this.db, reader.chatId, reader.avatarDid)
    const { lastReadTs: mark = 0, late = [] } = cursor ?? {}
    if (known?.moveTo(mark, late)) return this.countOf(known)
    this.known.delete(key)
    if (!(mark > 0)) return { count: 0, mark }

    // Register before filling, so that changes made during the fill are not missed.
    const unread = new Unread(reader, mark, late, this.db.blockedPeople)
    this.known.set(key, unread)
    await unread.fill(this.db)
    return this.countOf(unread)
  }

  private countOf = async (unread: Unread): Promise<UnreadCount> =>
    unread.count(unread.hasCalls && (await mayTakeCalls(this.db, unread.reader)))

  private async readChanges(): Promise<void> {
    const { messagesView } = this.db
    const [messages, files] = [[...this.changed], [...this.changedFiles]]
    this.changed.clear()
    this.changedFiles.clear()
    if (files.length)
      messages.push(...(await messagesView.where('fileRefs').anyOf(files).primaryKeys()))
    const ids = [...new Set(messages)]
    if (!ids.length) return
    const rows = await withoutRevoked(this.db, await messagesView.bulkGet(ids))
    for (const unread of this.known.values()) ids.forEach((id, at) => unread.take(id, rows[at]))
  }
}

/** Only the authors of a channel take part in its calls. */
async function mayTakeCalls(db: ChatTables, { chatId, avatarDid }: Reader): Promise<boolean> {
  const chat = await db.chats.get(chatId)
  if (chat?.type !== 'channel') return true
  const seat = await getIntroductionByDid(db, chatId, avatarDid)
  return mayPublishDurable('channel', {
    senderDid: avatarDid,
    creatorDid: chat.creatorDid,
    hasActiveSeat: Boolean(seat?.isActive),
    seatRoles: seat?.roles,
  })
}

/** Replaces messages with undefined if all their files were deleted, because the timeline hides them. */
const withoutRevoked = (
  db: ChatTables,
  rows: readonly (MessageView | undefined)[],
): Promise<(MessageView | undefined)[]> =>
  Promise.all(
    rows.map(async (row) => (row && (await hasOnlyDeletedFiles(db, row)) ? undefined : row)),
  )

// Cached per instance. Other instances of the same database are notified of the same changes.
const countsOf = new WeakMap<ChatTables, UnreadCounts>()

const endOf = (row: MessageView) => ({
  durationSec: row.call?.durationSec,
  at: rowOrderKey(row),
})

/** Returns when a call began and ended, as order keys, given its end event. */
function timesOfEnd(row: MessageView): { startedAt: number; endedTs: number } {
  const endedTs = rowOrderKey(row)
  // Both times are by the sender's clock.
  return { startedAt: endedTs - (row.ts - Number(row.call?.startedAt) * 1000), endedTs }
}

const isSentBy = (
  { senderAvatarId }: MessageView,
  { avatarDid, ownAvatarId }: ReaderIds,
): boolean => senderAvatarId === avatarDid || senderAvatarId === ownAvatarId

/** Whether the message or event of a call counts as unread if the reader has not seen it. */
export const canBeUnread = (message: MessageView, reader: ReaderIds): boolean =>
  (OWN_MESSAGE_TYPES.has(message.type) || message.type === 'call') &&
  !message.isDeleted &&
  !message.call?.isRedial &&
  !isSentBy(message, reader)

/** One reader's unread messages and calls in one chat. */
class Unread {
  /** The messages after the read cursor, by id. */
  private readonly messages = new Map<string, { pos: number; sender: string }>()
  private readonly calls = new Map<string, MessageView>()
  private late: ReadonlySet<string>
  readonly markId: string
  isMarkKnown = true

  constructor(
    readonly reader: Reader,
    private mark: number,
    late: readonly LateMessage[],
    private readonly blocked: ReadonlySet<string>,
  ) {
    this.markId = readCursorId(reader.chatId, reader.avatarDid)
    this.late = new Set(late.map(({ id }) => id))
  }

  get hasCalls(): boolean {
    return this.calls.size > 0
  }

  async fill(db: ChatTables): Promise<void> {
    const { chatId } = this.reader
    const table = db.messagesView
    // The user may have taken part in an unread call before the mark.
    const callsSince = new Date(this.mark / 1000 - CALL_ABANDONED_AFTER_MS)
    const callIds = await db.rawEvents
      .where('[chatId+streamType+wallClockTime]')
      .between([chatId, 'calls', callsSince], [chatId, 'calls', Dexie.maxKey])
      .primaryKeys()
    const found = await Promise.all([
      table
        .where('[chatId+pos]')
        .between([chatId, this.mark], [chatId, Dexie.maxKey], false)
        .toArray(),
      table.bulkGet([...callIds, ...this.late]),
    ])
    for (const row of await withoutRevoked(db, found.flat())) if (row) this.take(row.id, row)
  }

  /** Re-evaluates a message. `row` is undefined if it was deleted. */
  take(id: string, row: MessageView | undefined): void {
    this.messages.delete(id)
    this.calls.delete(id)
    if (row?.chatId !== this.reader.chatId) return
    if (row.undecrypted && this.reader.hasLeft) return
    const counts = canBeUnread(row, this.reader)
    const pos = rowOrderKey(row)
    // A call's other events tell whether the reader took part in it.
    if (row.type === 'call_participation' || (row.type === 'call' && (counts || this.isOurs(row))))
      this.calls.set(id, row)
    else if (counts && (pos > this.mark || this.late.has(id)))
      this.messages.set(id, { pos, sender: row.senderAvatarId })
  }

  /**
   * Advances to a new read cursor. Returns false if it moved backwards or more messages have come late,
   * since the cache then lacks rows.
   */
  moveTo(mark: number, late: readonly LateMessage[]): boolean {
    if (mark < this.mark || late.some(({ id }) => !this.late.has(id))) return false
    this.late = new Set(late.map(({ id }) => id))
    for (const [id, { pos }] of this.messages)
      if (pos <= mark && !this.late.has(id)) this.messages.delete(id)
    this.mark = mark
    return true
  }

  /**
   * Returns the unread count. Messages from blocked people do not count, nor do future-dated ones,
   * because the read cursor cannot reach them yet.
   */
  count(withCalls: boolean): UnreadCount {
    const latest = latestOrderKey(this.reader.chatId)
    let count = 0
    let nextKey = Infinity
    const add = (key: number) => {
      if (key <= latest) count++
      else nextKey = Math.min(nextKey, key)
    }
    const calls = withCalls ? this.unreadCalls() : new Map<string, number>()
    for (const key of calls.values()) add(key)
    for (const { pos, sender } of this.messages.values()) if (!this.blocked.has(sender)) add(pos)
    const goneLate = [...this.late].filter((id) => {
      const message = this.messages.get(id)
      return !message || this.blocked.has(message.sender)
    })
    return {
      count,
      mark: this.mark,
      ...(nextKey < Infinity && { nextKey }),
      ...(goneLate.length > 0 && { goneLate }),
      ...(calls.size > 0 && { calls }),
    }
  }

  /**
   * Returns the order key of each unread call, grouping rows by call id. Participation rows mark a call
   * as ours but do not affect its time.
   */
  private unreadCalls(): Map<string, number> {
    const times = new Map<string, number>()
    const ignored = new Set<string>()
    const ends = new Map<string, MessageView>()
    const entries: CallEntry[] = []
    for (const row of this.calls.values()) {
      const call = row.call?.cid || row.id
      if (row.type === 'call_participation' && !row.call?.leftSpots)
        entries.push({ cid: call, did: row.senderAvatarId, at: rowOrderKey(row) })
      if (this.isOurs(row)) ignored.add(call)
      const end = ends.get(call)
      if (row.call?.durationSec !== undefined && (!end || isBetterEnd(endOf(row), endOf(end))))
        ends.set(call, row)
      if (makesCallUnread(row) && !this.blocked.has(row.senderAvatarId))
        times.set(call, Math.max(times.get(call) ?? 0, rowOrderKey(row)))
    }
    for (const [call, at] of times) {
      const end = ends.get(call)
      // The timeline leaves such a call out, too.
      const isGivenUp = () => end?.call && hasMovedOn({ ...end.call, ...timesOfEnd(end) }, entries)
      if (at <= this.mark || ignored.has(call) || isGivenUp()) times.delete(call)
    }
    return times
  }

  private isOurs(row: MessageView): boolean {
    return isSentBy(row, this.reader)
  }
}
