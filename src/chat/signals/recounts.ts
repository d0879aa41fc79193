import { Dexie } from 'dexie'
import type { ChatDatabase } from '@/storage/database'
import { onChatsNeedRecount } from '@/storage/messages/read-marks'
import type { ChatRow } from '@/storage/schema'
import { SharedRuns } from '@/base/shared-runs'

export const RECOUNT_DELAY_MS = 800

/** Chats that wait to be counted again; the one asked for last comes first. */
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

/** Whose messages count as read, and where. */
export interface Reader {
  db: ChatDatabase
  did: string
  avatarId: string
}

/**
 * Keeps the unread counts on the chat rows. One that may be wrong is marked there until it is made
 * anew, also by the next run of the page.
 */
export class UnreadRecounts {
  readonly #counts = new SharedRuns((chatId) => this.#count(chatId))
  readonly #queue = new ChatRecountQueue((chatId) => this.#counts.run(chatId))
  /** Chats marked by this page since their last count. */
  readonly #marked = new Set<string>()
  /** Asked for before the reader was known. */
  readonly #early = new Set<string>()
  /** A count that did not wait in the queue. */
  #running = false
  #reader: Reader | undefined
  /** Whose chats were looked through for old marks. */
  #resumedFor: string | undefined
  #lastStamp = 0
  #stopHearing: (() => void) | undefined

  constructor(private readonly counted: (chatId: string) => void) {}

  start(reader: Reader): void {
    this.#reader = reader
    this.#stopHearing?.()
    this.#stopHearing = onChatsNeedRecount((chatIds) => {
      for (const chatId of chatIds) this.queue(chatId)
    })
    for (const chatId of this.#early) this.queue(chatId)
    this.#early.clear()
  }

  stop(): void {
    this.#stopHearing?.()
    this.#stopHearing = this.#reader = this.#resumedFor = undefined
    this.#queue.clear()
    this.#marked.clear()
    this.#early.clear()
  }

  /** Takes up what an earlier run of the page left uncounted. This one needs to look only once. */
  async resume(): Promise<void> {
    const { db, did } = this.#reader ?? {}
    if (!db || did === this.#resumedFor) return
    for (const { id, unreadStaleAt = 0 } of await db.chats.toArray()) {
      if (!(unreadStaleAt > 0)) continue
      this.#marked.add(id)
      this.#queue.push(id)
    }
    this.#resumedFor = did
  }

  /** Whoever asks during a count shares one more, which sees all that was written until then. */
  now = (chatId: string): Promise<number> => this.#counts.run(chatId)

  /** Begins at once, unless others are being counted: a burst is counted together. */
  soon(chatId: string): void {
    if (this.#running || !this.#queue.isIdle) return this.queue(chatId)
    this.#mark(chatId)
    this.#running = true
    this.now(chatId)
      .catch(() => this.queue(chatId))
      .finally(() => (this.#running = false))
  }

  queue(chatId: string): void {
    if (!this.#reader) return void this.#early.add(chatId)
    this.#mark(chatId)
    this.#queue.push(chatId)
  }

  flush = (): Promise<void> => this.#queue.flush()

  /** Marks a chat that was read further, in the transaction that moves its cursor. */
  async markRead(db: ChatDatabase, chatId: string): Promise<void> {
    const chat = await db.chats.get(chatId)
    if (chat?.unreadCount) await db.chats.put({ ...chat, unreadStaleAt: this.#nextStamp() })
  }

  #mark(chatId: string): void {
    if (!this.#reader || this.#marked.has(chatId)) return
    this.#marked.add(chatId)
    const { db } = this.#reader
    const unreadStaleAt = this.#nextStamp()
    // Callers may be inside a transaction that has no access to chats.
    Dexie.ignoreTransaction(() => db.chats.update(chatId, { unreadStaleAt })).catch((error) =>
      console.error('[ReadCursorManager] Отметка пересчёта не записана:', chatId, error),
    )
  }

  async #count(chatId: string): Promise<number> {
    if (!this.#reader) return 0
    const { db, did, avatarId } = this.#reader
    this.#marked.delete(chatId)
    // Taken first: a change during the count keeps its later mark, and is counted after it.
    const stamp = this.#nextStamp()
    const counts = hasUnread(await db.chats.get(chatId))
    const { count } = counts ? await db.countUnread(chatId, did, avatarId) : { count: 0 }
    await db.transaction('rw', db.chats, async () => {
      const chat = await db.chats.get(chatId)
      if (!chat) return
      const { unreadStaleAt = 0 } = chat
      const isFinal = unreadStaleAt > 0 && unreadStaleAt <= stamp
      if (chat.unreadCount === count && !isFinal) return
      await db.chats.put({ ...chat, unreadCount: count, ...(isFinal && { unreadStaleAt: 0 }) })
    })
    this.counted(chatId)
    return count
  }

  #nextStamp(): number {
    return (this.#lastStamp = Math.max(Date.now(), this.#lastStamp + 1))
  }
}

/** What the account writes to itself, and stickers, are no news. */
function hasUnread(chat: ChatRow | undefined): boolean {
  const metadata = chat?.metadata as { isStickerPack?: boolean } | undefined
  return !chat?.isSystem && !metadata?.isStickerPack
}
