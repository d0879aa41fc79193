import { Dexie } from 'dexie'
import { shallowReactive } from 'vue'
import { logError } from '@/base/errors'
import type { LateMark } from '@/collections/personal/shared-positions'
import { OWN_MESSAGE_TYPES } from '@/storage/messages/changes'
import { closePushNotification } from '@/platform/notifications'
import { callStateForOthers } from '@/protocol/events/calls'
import type { MessageView } from '@/protocol/types'
import type { ChatDatabase } from '@/storage/database'
import { latestOrderKey, orderKeyNow } from '@/storage/messages/relay-clock'
import { rowOrderKey } from '@/storage/db/row-rules'
import { watchTable } from '@/storage/db/watch-table'
import { isReadOnScreen, notReadHere } from '@/storage/messages/read-cursors'
import { haveReceipts } from '@/storage/messages/receipts'
import type { LateMessage, ReadCursorRow } from '@/storage/schema'
import { didOrAvatarId, type OwnIdentities } from '../own-identities'
import { KeyedQueue } from '@/base/keyed-queue'
import { Listeners } from '@/base/listeners'
import { readerOf, type UnreadCountOwner, UnreadRecounts } from './recounts'
import { VersionCounters } from './version-counters'

export type ReadCursor = ReadCursorRow

/** The message types that count as unread, apart from calls. */
export const UNREAD_TYPES = OWN_MESSAGE_TYPES

interface JoinOptions {
  /** Order key of the invite. */
  invitedAtKey?: number
}

interface ListedPosition {
  id: string
  readAt?: number
  late?: readonly LateMessage[]
}

/** Where a message was read. "remote" means on another device of the same identity. */
export type ReadOrigin = 'local' | 'remote'

/**
 * Tracks how far each chat has been read by the identity that takes part in it. Positions are order
 * keys, in microseconds.
 */
export class ReadCursorManager {
  readonly #cursors = new Map<string, ReadCursor>()
  /** Whose read position counts, by current identity and chat, as last looked up. */
  readonly #readers = new Map<string, UnreadCountOwner>()
  readonly #versions = new VersionCounters()
  readonly #recounts = new UnreadRecounts(
    () => this.#current(),
    (chatId) => this.#versions.increment(chatId),
  )
  readonly #snapshots = shallowReactive(new Map<string, number>())
  readonly #openedAt = shallowReactive(new Map<string, number>())
  /** Runs each chat's tasks one at a time. */
  readonly #turns = new KeyedQueue()
  readonly #advanced = new Listeners<[chatId: string, key: number]>(
    '[ReadCursorManager] local advance listener failed:',
  )
  readonly #late = new Listeners<[cursor: ReadCursor]>(
    '[ReadCursorManager] late messages listener failed:',
  )
  /** By chat, what another device of the account has told about late messages last. */
  readonly #lateElsewhere = new Map<string, LateMark>()
  /** Chats that were joined before `init` was called. */
  readonly #earlyJoins = new Map<string, JoinOptions>()
  #source: { db: ChatDatabase; identities: Pick<OwnIdentities, 'current'> } | undefined
  #unsubscribe: (() => void) | undefined

  /** Runs at each start of the services, which follows a switch to another identity. */
  init(db: ChatDatabase, identities: Pick<OwnIdentities, 'current'>): void {
    this.#source = { db, identities }
    this.#readers.clear()
    this.#recounts.start()
    this.#unsubscribe ??= watchTable('readCursors', (ids) => {
      this.#reload(ids).catch(logError('[ReadCursorManager] Changed cursors not read:'))
    })
    for (const [chatId, options] of this.#earlyJoins)
      this.markJoinRead(chatId, options).catch((error) =>
        console.error('[ReadCursorManager] отметка присоединения не поставлена:', chatId, error),
      )
    this.#earlyJoins.clear()
  }

  clear(): void {
    const chatIds = [...this.#cursors.values()].map(({ chatId }) => chatId)
    this.#unsubscribe?.()
    this.#source = this.#unsubscribe = undefined
    this.#recounts.stop()
    this.#earlyJoins.clear()
    this.#cursors.clear()
    this.#lateElsewhere.clear()
    this.#readers.clear()
    this.#snapshots.clear()
    this.#openedAt.clear()
    for (const chatId of chatIds) this.#versions.increment(chatId)
  }

  clearChat(chatId: string): void {
    this.#cursors.delete(this.#idOf(chatId))
    this.#snapshots.delete(chatId)
    this.#openedAt.delete(chatId)
    this.#versions.increment(chatId)
  }

  // ── Cursors ──

  async loadCursor(chatId: string): Promise<ReadCursor | undefined> {
    const reader = await this.#findReader(chatId)
    const stored = await reader?.db.getReadCursor(chatId, reader.did)
    if (stored) this.#keep(stored)
    return stored
  }

  /** Takes the read position of a chat from a local node, which keeps it. Other lists have none. */
  showListed({ id: chatId, readAt, late }: ListedPosition): void {
    if (readAt === undefined) return
    const by = { id: this.#idOf(chatId), chatId, avatarDid: '', lastReadMsgId: '', updatedAt: 0 }
    this.#keep({ ...by, lastReadTs: readAt, ...(late && { late: [...late] }) })
  }

  getCursor = (chatId: string): ReadCursor | undefined => this.#cursors.get(this.#idOf(chatId))
  getVersion = (chatId: string): number => this.#versions.of(chatId)
  position = (chatId: string): number => this.getCursor(chatId)?.lastReadTs ?? 0

  /**
   * Returns the order keys of a chat's first and last late message, and the position that marks them all
   * as read. Late are those that arrived after later ones had been read.
   */
  lateMessages(chatId: string): { from: number; to: number; readAt: number } | undefined {
    const { late, lastReadTs = 0 } = this.getCursor(chatId) ?? {}
    const keys = late?.map(({ pos }) => pos)
    return keys && { from: Math.min(...keys), to: Math.max(...keys), readAt: lastReadTs + 1 }
  }

  /** Subscribes to cursor moves made on this device. Returns a function that unsubscribes. */
  onLocalAdvance = (listener: (chatId: string, key: number) => void): (() => void) =>
    this.#advanced.add(listener)

  /**
   * Subscribes to cursors that have late messages and were moved on this device, or got more of them.
   * Returns a function that unsubscribes.
   */
  onLate = (listener: (cursor: ReadCursor) => void): (() => void) => this.#late.add(listener)

  /**
   * Moves the cursor forward to `key`. Returns false if it is already there or further. Of the messages
   * that have come late, those in `lateRead` then count as read. By default, all do.
   */
  async advanceCursor(
    chatId: string,
    key: number,
    messageId: string,
    origin: ReadOrigin = 'local',
    lateRead?: readonly string[],
  ): Promise<boolean> {
    return this.#turns.run(chatId, () => this.#advance(chatId, key, messageId, origin, lateRead))
  }

  async markChatFullyRead(chatId: string): Promise<void> {
    const newest = await this.#source?.db.messagesView
      .where('[chatId+pos]')
      .between([chatId, Dexie.minKey], [chatId, Dexie.maxKey])
      .last()
    if (newest) await this.advanceCursor(chatId, rowOrderKey(newest), newest.id)
  }

  /**
   * Marks a newly joined chat as read up to the time of the invite, or up to now if there is none.
   */
  async markJoinRead(chatId: string, options: JoinOptions = {}): Promise<void> {
    if (!this.#source) return void this.#earlyJoins.set(chatId, options)
    const { invitedAtKey = 0 } = options
    await this.#turns.run(chatId, async () => {
      const cursor = this.getCursor(chatId) ?? (await this.loadCursor(chatId))
      if (cursor && cursor.lastReadTs > 0) return
      const isKey = Number.isSafeInteger(invitedAtKey) && invitedAtKey > 0
      const key = Math.min(orderKeyNow(chatId), isKey ? invitedAtKey : Infinity)
      await this.#advance(chatId, key, '', 'local')
    })
  }

  // ── Unread counts ──

  /**
   * Returns whether a new message makes its chat unread, and if so triggers a recount. While the user is
   * watching the newest messages (`isWatched`), that waits until they have probably read it, or the chat's
   * badge would flash. A call is unread from its first ring. Returns true again once it has ended without
   * an answer, since the user has only been told that it rings.
   */
  async handleNewMessage(message: MessageView, isWatched = false): Promise<boolean> {
    const { chatId, senderAvatarId, type } = message
    const reader = this.#knownReader(chatId) ?? (await this.#findReader(chatId))
    if (!reader) return false
    if ([reader.did, reader.avatarId].includes(senderAvatarId)) {
      // A call that the user joins on another device stops being unread here.
      if (type === 'call' || type === 'call_participation') this.#recounts.soon(chatId)
      return false
    }
    if (type === 'call') {
      const { db, did, avatarId } = reader
      const { unreadCount = 0 } = (await db.chats.get(chatId)) ?? {}
      const count = isWatched
        ? (await db.countUnread(chatId, did, avatarId)).count
        : await this.recountChat(chatId)
      if (isWatched) this.#recounts.queue(chatId)
      return count > unreadCount || this.#endsMissedCall(reader, message)
    }
    if (!UNREAD_TYPES.has(type)) return false
    const cursor = this.getCursor(chatId) ?? (await this.loadCursor(chatId))
    if (rowOrderKey(message) <= (cursor?.lastReadTs ?? 0)) return false
    // Don't await the recount: the result doesn't depend on it, and it would slow down a burst of
    // messages.
    if (isWatched) this.#recounts.queue(chatId)
    else this.#recounts.soon(chatId)
    return true
  }

  /** Whether an unread call ends with this event, and nobody has answered it. */
  async #endsMissedCall(
    { db, did, avatarId }: UnreadCountOwner,
    message: MessageView,
  ): Promise<boolean> {
    const { chatId, call } = message
    if (call?.endedTs === undefined) return false
    if (callStateForOthers(call, Date.now()) !== 'missed') return false
    const { calls } = await db.countUnread(chatId, did, avatarId)
    return calls?.get(call.cid) === rowOrderKey(message)
  }

  /**
   * Makes the chat unread for a message that arrived after later ones had been read. Returns false if
   * it is not such a message.
   */
  handleLateMessage = (message: MessageView): Promise<boolean> =>
    this.handleLateMessages(message.chatId, [message])

  /** Like `handleLateMessage`, for several messages of one chat. */
  async handleLateMessages(chatId: string, messages: readonly MessageView[]): Promise<boolean> {
    const reader = this.#knownReader(chatId) ?? (await this.#findReader(chatId))
    if (!reader) return false
    const late = messages.flatMap((message) => {
      const isOwn = [reader.did, reader.avatarId].includes(message.senderAvatarId)
      const counts = UNREAD_TYPES.has(message.type) && !isOwn
      return counts ? { id: message.id, pos: rowOrderKey(message) } : []
    })
    if (!late.length) return false
    // If the user has read on another device, that one may have had the messages, and tells which it had not.
    // A relay may repeat them.
    if (!isReadOnScreen(await this.loadCursor(chatId))) {
      await this.followLateElsewhere(chatId)
      const known = this.getCursor(chatId)?.late ?? []
      return known.some(({ id }) => late.some((message) => message.id === id))
    }
    if (!(await this.#addLate(reader, chatId, late))) return false
    const cursor = this.getCursor(chatId)
    if (cursor) this.#late.emit(cursor)
    return true
  }

  /**
   * Keeps the messages unread that are late on another device, once they are here and the chat is read up
   * to the same position. Called with what that device tells, and again when messages arrive.
   */
  followLateElsewhere(chatId: string, late?: LateMark): Promise<void> {
    if (late) this.#lateElsewhere.set(chatId, late)
    return this.#turns.run(chatId, () => this.#followLate(chatId))
  }

  /** Counts late messages as read on another device, without moving the cursor. */
  removeLate(chatId: string, ids: readonly string[]): Promise<void> {
    return this.#turns.run(chatId, async () => {
      const reader = await this.#findReader(chatId)
      if (!reader) return
      await reader.db.removeLateMessages(chatId, reader.did, ids)
      await this.loadCursor(chatId)
      await this.#recountRead(chatId, 'remote')
    })
  }

  recountChat = (chatId: string): Promise<number> => this.#recounts.now(chatId)
  /** Schedules a recount. Requests within 800 ms are batched. */
  queueRecount = (chatId: string): void => this.#recounts.queue(chatId)
  flushRecounts = (): Promise<void> => this.#recounts.flush()
  resumeRecounts = (): Promise<void> => this.#recounts.resume()
  /** Recounts the chats that a closed tab has left marked stale. */
  queueStaleCounts = (): Promise<void> => this.#recounts.queueStale()

  // ── The read position when a chat was opened, which places the "new messages" divider ──

  snapshotForChat(chatId: string, value = this.position(chatId)): number {
    this.#snapshots.set(chatId, value)
    this.#openedAt.set(chatId, Date.now())
    return value
  }

  /** Moves the "new messages" divider forward. Returns false if `key` is not ahead of it. */
  moveOpenSnapshot(chatId: string, key: number): boolean {
    if (!Number.isFinite(key) || key <= this.getOpenSnapshot(chatId)) return false
    this.#snapshots.set(chatId, key)
    return true
  }

  getOpenSnapshot = (chatId: string): number => this.#snapshots.get(chatId) ?? 0
  getOpenedAt = (chatId: string): number => this.#openedAt.get(chatId) ?? 0

  /** Returns the DID of the identity whose read position counts in the chat. */
  readerDidIn = async (chatId: string): Promise<string | undefined> =>
    (await this.#findReader(chatId))?.did

  async #findReader(chatId: string): Promise<UnreadCountOwner | undefined> {
    const current = this.#current()
    if (!current) return undefined
    const reader = await readerOf(current, await current.db.chats.get(chatId))
    this.#readers.set(`${current.did}:${chatId}`, reader)
    return reader
  }

  #knownReader = (chatId: string): UnreadCountOwner | undefined =>
    this.#readers.get(`${this.#current()?.did}:${chatId}`)

  #current(): UnreadCountOwner | undefined {
    const identity = this.#source?.identities.current()
    if (!this.#source || !identity) return undefined
    return { db: this.#source.db, did: didOrAvatarId(identity), avatarId: identity.id }
  }

  #idOf = (chatId: string): string =>
    `${chatId}:${(this.#knownReader(chatId) ?? this.#current())?.did}`

  /**
   * Reads changed cursors again. Only one tab applies a message that comes late, and the user may be
   * reading the chat in another.
   */
  async #reload(changed: readonly string[] = [...this.#cursors.keys()]): Promise<void> {
    const { db } = this.#source ?? {}
    const known = changed.filter((id) => this.#cursors.has(id))
    if (!db?.isOpen() || !known.length) return
    for (const stored of await db.readCursors.bulkGet(known)) if (stored) this.#keep(stored)
  }

  #keep(cursor: ReadCursor): void {
    const known = this.#cursors.get(cursor.id)
    const lead = cursor.lastReadTs - (known?.lastReadTs ?? -Infinity)
    if (lead < 0 || (lead === 0 && known?.late?.length === cursor.late?.length)) return
    this.#cursors.set(cursor.id, cursor)
    this.#versions.increment(cursor.chatId)
  }

  async #followLate(chatId: string): Promise<void> {
    const { readAt, ids } = this.#lateElsewhere.get(chatId) ?? {}
    const reader = ids && (await this.#findReader(chatId))
    const cursor = reader && (await this.loadCursor(chatId))
    if (!cursor || !readAt) return
    // A device where the user has read less has replaced what this one has told. The others follow this one.
    if (isReadOnScreen(cursor) && cursor.late && readAt < cursor.lastReadTs) this.#late.emit(cursor)
    // Once the user has read on this device, it finds out by itself which messages are late.
    if (cursor.lastReadTs !== readAt || isReadOnScreen(cursor)) return
    await this.#addLate(reader, chatId, await notReadHere(reader.db, cursor, ids))
  }

  async #addLate(
    { db, did }: UnreadCountOwner,
    chatId: string,
    late: readonly LateMessage[],
  ): Promise<boolean> {
    // The user may have read them on another device, and sent receipts that were here first.
    const lateIds = late.map(({ id }) => id)
    const isRead = await haveReceipts(db, did, lateIds)
    const unread = late.filter((_, at) => !isRead[at])
    if (!(await db.addLateMessages(chatId, did, unread))) return false
    await this.loadCursor(chatId)
    this.#recounts.soon(chatId)
    return true
  }

  async #advance(
    chatId: string,
    wanted: number,
    messageId: string,
    origin: ReadOrigin,
    lateRead?: readonly string[],
  ): Promise<boolean> {
    const reader = await this.#findReader(chatId)
    if (!reader) return false
    const { db, did } = reader
    // Cap future keys, or every message until that time would count as read.
    const key = wanted > latestOrderKey(chatId) ? orderKeyNow(chatId) : wanted
    const known = this.#cursors.get(`${chatId}:${did}`)
    if (known && known.lastReadTs >= key) return false
    const moved = await db.transaction('rw', db.readCursors, db.chats, async () => {
      const changed = await db.advanceReadCursor(chatId, did, key, messageId, lateRead)
      if (changed) await this.#recounts.markRead(db, chatId)
      return changed
    })
    // Re-read the cursor: another tab may have moved it further.
    const stored = await db.getReadCursor(chatId, did)
    if (stored) this.#keep(stored)
    if (!moved) return false
    if (origin === 'remote') await this.#followLate(chatId)
    await this.#recountRead(chatId, origin)
    if (origin === 'local') {
      this.#advanced.emit(chatId, key)
      if (stored?.late) this.#late.emit(stored)
    }
    return true
  }

  async #recountRead(chatId: string, origin: ReadOrigin): Promise<void> {
    const unread = await this.recountChat(chatId).catch(() => this.queueRecount(chatId))
    // A push can have told of messages that were read elsewhere before they arrive. Then the chat never
    // counts as unread on this device.
    if (origin === 'remote' && unread === 0) void closePushNotification(chatId)
  }
}
