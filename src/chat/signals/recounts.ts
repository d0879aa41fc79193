import { Dexie } from 'dexie'
import { combineStops } from '@/base/combine-stops'
import type { ChatDatabase } from '@/storage/database'
import { chatIsLeft } from '@/storage/log/events'
import { onChatsNeedRecount } from '@/storage/messages/read-cursors'
import { clockOffsets, latestOrderKey } from '@/storage/messages/relay-clock'
import type { UnreadCount } from '@/storage/messages/unread'
import type { ChatRow } from '@/storage/schema'
import { SharedRuns } from '@/base/shared-runs'

export const RECOUNT_DELAY_MS = 800
/** A message that is dated further ahead counts from the first start after its time. */
const LONGEST_WAIT_MS = 86_400_000

/**
 * A queue of chats whose unread count must be recomputed. The most recently added chat goes first.
 */
export class ChatRecountQueue {
  #order: string[] = []
  #timer: ReturnType<typeof setTimeout> | undefined
  #draining: Promise<void> | undefined

  constructor(private readonly recount: (chatId: string) => Promise<unknown>) {}

  get isIdle(): boolean {
    return !this.#draining && !this.#order.length
  }

  push(chatId: string): void {
    this.#order = [...this.#order.filter((other) => other !== chatId), chatId]
    this.#schedule()
  }

  async flush(): Promise<void> {
    while (this.#draining || this.#order.length) await this.#drain()
  }

  clear(): void {
    clearTimeout(this.#timer)
    this.#timer = undefined
    this.#order = []
  }

  #schedule(): void {
    if (this.#draining || !this.#order.length) return
    this.#timer ??= setTimeout(() => void this.#drain(), RECOUNT_DELAY_MS)
  }

  #drain(): Promise<void> {
    clearTimeout(this.#timer)
    this.#timer = undefined
    return (this.#draining ??= this.#recountAll().finally(() => {
      this.#draining = undefined
      this.#schedule()
    }))
  }

  async #recountAll(): Promise<void> {
    for (let chatId = this.#order.pop(); chatId; chatId = this.#order.pop()) {
      try {
        await this.recount(chatId)
      } catch (error) {
        console.error('[ChatRecountQueue] Пересчёт чата не удался:', chatId, error)
      }
    }
  }
}

/** An identity whose unread messages are counted, and its database. */
export interface UnreadCountOwner {
  db: ChatDatabase
  did: string
  avatarId: string
}

/**
 * Maintains the unread counts on chat rows. A count that may be wrong is marked stale in the row
 * until it is recomputed, so the recount survives a reload.
 */
export class UnreadRecounts {
  readonly #counts = new SharedRuns((chatId) => this.#count(chatId))
  readonly #queue = new ChatRecountQueue((chatId) => this.#counts.run(chatId))
  /** Chats that this page has marked stale since their last count. */
  readonly #marked = new Set<string>()
  /** Chats queued before `start` was called. */
  readonly #early = new Set<string>()
  /** By chat, the next message that is dated ahead of the clock, and the timer until it counts. */
  readonly #ahead = new Map<string, { key: number; timer: ReturnType<typeof setTimeout> }>()
  /** True while a count started by `soon` is running. */
  #running = false
  /** The DID for which `resume` has already run. */
  #resumedFor: string | undefined
  #lastStamp = 0
  #unsubscribe: (() => void) | undefined

  constructor(
    /** Returns the current identity, or undefined before `start` is called. */
    private readonly current: () => UnreadCountOwner | undefined,
    private readonly counted: (chatId: string) => void,
  ) {}

  start(): void {
    this.#unsubscribe ??= combineStops(
      onChatsNeedRecount((chatIds) => {
        for (const chatId of chatIds) this.queue(chatId)
      }),
      clockOffsets.onCorrected(() => {
        for (const chatId of this.#ahead.keys()) this.#countAhead(chatId)
      }),
    )
    for (const chatId of this.#early) this.queue(chatId)
    this.#early.clear()
  }

  stop(): void {
    this.#unsubscribe?.()
    this.#unsubscribe = this.#resumedFor = undefined
    this.#queue.clear()
    this.#marked.clear()
    this.#early.clear()
    for (const { timer } of this.#ahead.values()) clearTimeout(timer)
    this.#ahead.clear()
  }

  /** Queues the chats that an earlier page load left marked stale. Runs once per identity. */
  async resume(): Promise<void> {
    const { did } = this.current() ?? {}
    if (!did || did === this.#resumedFor) return
    await this.queueStale()
    this.#resumedFor = did
  }

  /** Queues all chats that are marked stale. */
  async queueStale(): Promise<void> {
    for (const { id, unreadStaleAt = 0 } of (await this.current()?.db.chats.toArray()) ?? []) {
      if (!(unreadStaleAt > 0)) continue
      this.#marked.add(id)
      this.#queue.push(id)
    }
  }

  /**
   * Recounts immediately. Calls during a running count share one further count, which sees their
   * writes.
   */
  now = (chatId: string): Promise<number> => this.#counts.run(chatId)

  /**
   * Recounts immediately if idle. Otherwise queues the chat, so that a burst of messages is counted
   * once.
   */
  soon(chatId: string): void {
    if (this.#running || !this.#queue.isIdle) return this.queue(chatId)
    this.#mark(chatId)
    this.#running = true
    this.now(chatId)
      .catch(() => this.queue(chatId))
      .finally(() => (this.#running = false))
  }

  queue(chatId: string): void {
    if (!this.current()) return void this.#early.add(chatId)
    this.#mark(chatId)
    this.#queue.push(chatId)
  }

  flush = (): Promise<void> => this.#queue.flush()

  /**
   * Marks a chat's unread count as stale. Call it in the transaction that moves the read cursor.
   */
  async markRead(db: ChatDatabase, chatId: string): Promise<void> {
    const chat = await db.chats.get(chatId)
    if (chat?.unreadCount) await db.chats.put({ ...chat, unreadStaleAt: this.#nextStamp() })
  }

  #mark(chatId: string): void {
    const { db } = this.current() ?? {}
    if (!db || this.#marked.has(chatId)) return
    this.#marked.add(chatId)
    const unreadStaleAt = this.#nextStamp()
    // The caller may be in a transaction that does not include the chats table.
    Dexie.ignoreTransaction(() => db.chats.update(chatId, { unreadStaleAt })).catch((error) =>
      console.error('[ReadCursorManager] Отметка пересчёта не записана:', chatId, error),
    )
  }

  async #count(chatId: string): Promise<number> {
    const current = this.current()
    if (!current) return 0
    const { db } = current
    this.#marked.delete(chatId)
    // Take the stamp first: a change during the count gets a later mark, and so stays stale until
    // the next count.
    const stamp = this.#nextStamp()
    const row = await db.chats.get(chatId)
    const { did, avatarId } = await readerOf(current, row)
    const { count, mark, nextKey, goneLate }: UnreadCount = tracksUnread(row)
      ? await db.countUnread(chatId, did, avatarId, chatIsLeft(row))
      : { count: 0, mark: Infinity }
    if (goneLate) await db.removeLateMessages(chatId, did, goneLate)
    // The chat list's preview leaves out messages that are dated ahead, too.
    if (this.#waitFor(chatId, nextKey)) await db.refreshChatPreview(chatId)
    await db.transaction('rw', db.chats, db.readCursors, async () => {
      const [chat, cursor] = await Promise.all([
        db.chats.get(chatId),
        db.getReadCursor(chatId, did),
      ])
      if (!chat) return
      const { unreadCount, unreadStaleAt = 0 } = chat
      // Another tab may have moved the cursor since, or have counted newer messages, and stored its own count already.
      const isOvertaken = unreadCount !== row?.unreadCount && unreadCount !== count
      if (isOvertaken || (cursor && cursor.lastReadTs > mark)) return this.queue(chatId)
      const isFinal = unreadStaleAt > 0 && unreadStaleAt <= stamp
      if (unreadCount === count && !isFinal) return
      // With a message to come, the chat is counted again also after a reload.
      const staleAt = nextKey === undefined ? 0 : stamp
      await db.chats.put({
        ...chat,
        unreadCount: count,
        ...(isFinal && { unreadStaleAt: staleAt }),
      })
    })
    this.counted(chatId)
    return count
  }

  /**
   * Recounts the chat when the message with this order key counts. Returns whether the one that was
   * waited for before does so by now.
   */
  #waitFor(chatId: string, key = Infinity): boolean {
    const before = this.#ahead.get(chatId)
    clearTimeout(before?.timer)
    this.#ahead.delete(chatId)
    const ms = Math.ceil((key - latestOrderKey(chatId)) / 1000)
    if (ms <= LONGEST_WAIT_MS) {
      const timer = setTimeout(() => this.#countAhead(chatId), ms)
      this.#ahead.set(chatId, { key, timer })
    }
    return before !== undefined && before.key !== key
  }

  #countAhead(chatId: string): void {
    this.now(chatId).catch(() => this.queue(chatId))
  }

  #nextStamp(): number {
    return (this.#lastStamp = Math.max(Date.now(), this.#lastStamp + 1))
  }
}

/**
 * Returns the identity whose read position counts in a chat: the current one if it is a member, else
 * the one that the chat belongs to. A second pane can show the chat of another identity.
 */
export async function readerOf(
  current: UnreadCountOwner,
  chat: ChatRow | undefined,
): Promise<UnreadCountOwner> {
  const { db, did, avatarId } = current
  const owner = (await db.localAvatars()).get(chat?.participantAvatarId ?? '')
  if (!chat || !owner?.did || owner.id === avatarId) return current
  const isMember = await db.getIntroductionByAvatarId(chat.id, avatarId, did)
  return isMember ? current : { db, did: owner.did, avatarId: owner.id }
}

/** Whether the chat has an unread count at all. System chats and sticker packs do not. */
function tracksUnread(chat: ChatRow | undefined): boolean {
  const metadata = chat?.metadata as { isStickerPack?: boolean } | undefined
  return !chat?.isSystem && !metadata?.isStickerPack
}
