import { Listeners } from '@/base/listeners'
import { safeJsonParse } from '@/protocol/encoding'
import type { MessageView } from '@/protocol/types'
import { countWork } from '@/base/counters'
import { clearStorageFull, noteStorageFull } from './cleanup/quota'
import type { RawEventRow } from './schema'

export const OUTBOX_KEY_PREFIX = 'kiv_outbox_'
/** After this many failed attempts, a write is abandoned until the next start. */
export const OUTBOX_MAX_ATTEMPTS = 20
export const OUTBOX_RETRY_BASE_MS = 1000
export const OUTBOX_RETRY_MAX_MS = 30_000

interface OutboxPayloads {
  message: MessageView
  raw_event: RawEventRow
}

/** An outgoing message or event that has not been written to the database yet. */
export type OutboxItem = {
  [Type in keyof OutboxPayloads]: {
    id: string
    type: Type
    payload: OutboxPayloads[Type]
    /** Number of failed attempts. */
    attempts: number
    /** In milliseconds since 1970, like `lastAttempt`. */
    createdAt: number
    lastAttempt?: number
    error?: string
  }
}[keyof OutboxPayloads]

export type PersistHandler = (item: OutboxItem) => Promise<unknown>

/**
 * Holds outgoing messages and events in localStorage until they are written to the database.
 * localStorage is synchronous, survives a reload and is shared by all tabs.
 */
export class Outbox {
  #persist: PersistHandler | undefined
  #isStarted = false
  readonly #running = new Set<string>()
  readonly #timers = new Map<string, ReturnType<typeof setTimeout>>()
  readonly #failedListeners = new Listeners<[item: OutboxItem]>('[Outbox] failed handler error:')

  /** `storage` is a getter because merely accessing `localStorage` can throw. */
  constructor(private readonly storage: () => Storage = () => localStorage) {}

  get isRunning(): boolean {
    return this.#isStarted
  }

  get pendingCount(): number {
    return this.#keys().length
  }

  setPersistHandler(persist: PersistHandler): void {
    this.#persist = persist
  }

  /** Persists the items left over from earlier page loads, and enables retries of failed writes. */
  async start(): Promise<void> {
    if (this.#isStarted) return
    this.#isStarted = true
    const left = this.pendingCount
    console.log(
      left
        ? `[Outbox] Starting, recovering ${left} pending items...`
        : '[Outbox] Started (no pending items)',
    )
    await this.recover()
  }

  stop(): void {
    for (const timer of this.#timers.values()) clearTimeout(timer)
    this.#timers.clear()
    this.#isStarted = false
  }

  /**
   * Saves an item and starts persisting it. Returns false, saving nothing, if localStorage rejects
   * it.
   */
  enqueue<Type extends keyof OutboxPayloads>(
    id: string,
    type: Type,
    payload: OutboxPayloads[Type],
  ): boolean {
    // The cast is needed because TypeScript cannot correlate `type` with `payload` here.
    const item = { id, type, payload, attempts: 0, createdAt: Date.now() } as OutboxItem
    try {
      this.#put(item)
    } catch (error) {
      console.error('[Outbox] Failed to enqueue (localStorage issue):', error)
      return false
    }
    void this.#attempt(id)
    return true
  }

  dequeue(id: string): void {
    this.storage().removeItem(OUTBOX_KEY_PREFIX + id)
    this.#running.delete(id)
    clearTimeout(this.#timers.get(id))
    this.#timers.delete(id)
  }

  has(id: string): boolean {
    return this.#readJson(id) !== null
  }

  get(id: string): OutboxItem | undefined {
    return this.#parseItem(id, this.#readJson(id))
  }

  /** Returns all items, oldest first. */
  getPendingItems(): OutboxItem[] {
    return this.#keys()
      .flatMap((key) => this.get(key.slice(OUTBOX_KEY_PREFIX.length)) ?? [])
      .sort((a, b) => a.createdAt - b.createdAt)
  }

  getFailedItems(): OutboxItem[] {
    return this.getPendingItems().filter(({ attempts }) => attempts >= OUTBOX_MAX_ATTEMPTS)
  }

  /** Calls the listener whenever a write is abandoned after too many attempts. */
  onFailed(listener: (item: OutboxItem) => void): () => void {
    return this.#failedListeners.add(listener)
  }

  clear(): void {
    for (const key of this.#keys()) this.storage().removeItem(key)
    this.#running.clear()
  }

  /** Persists the items that closed pages have left. */
  async recover(): Promise<void> {
    if (!this.#persist) return
    countWork('outbox.scan')
    const items = this.getPendingItems()
    if (items.length) console.log(`[Outbox] Recovery: processing ${items.length} pending items`)
    for (const item of items) {
      const { id, attempts } = item
      if (this.#running.has(id)) continue
      if (attempts >= OUTBOX_MAX_ATTEMPTS)
        this.#replace(this.#readJson(id), { ...item, attempts: 0 })
      await this.#attempt(id)
    }
  }

  async #attempt(id: string): Promise<void> {
    if (!this.#persist) return console.warn('[Outbox] No persist handler registered')
    if (this.#running.has(id)) return
    const text = this.#readJson(id)
    const item = this.#parseItem(id, text)
    if (!item) return

    this.#running.add(id)
    try {
      await this.#persist(item)
    } catch (error) {
      this.#running.delete(id)
      return this.#failed(item, text, error)
    }
    this.#running.delete(id)
    clearStorageFull('own-persist')
    // The item was replaced or removed during the write, so process its current state.
    if (this.#readJson(id) !== text) return this.#attempt(id)
    this.dequeue(id)
    console.log(`[Outbox] Persisted: ${id} (${item.type})`)
  }

  #failed(item: OutboxItem, text: string | null, error: unknown): void {
    const { id, type } = item
    const attempts = item.attempts + 1
    const reason = error instanceof Error ? error.message : 'Unknown error'
    const failed: OutboxItem = { ...item, attempts, lastAttempt: Date.now(), error: reason }
    console.warn(`[Outbox] Persist failed (attempt ${attempts}): ${id}`, error)
    noteStorageFull('own-persist', error)
    this.#replace(text, failed)

    if (attempts < OUTBOX_MAX_ATTEMPTS) return this.#retryLater(id, attempts)
    console.error(
      `[Outbox] ${id} (${type}) не записан за ${OUTBOX_MAX_ATTEMPTS} попыток: остаётся в outbox до следующего старта`,
      error,
    )
    this.#failedListeners.emit(failed)
  }

  #retryLater(id: string, attempts: number): void {
    if (!this.#isStarted || this.#timers.has(id)) return
    const delay = Math.min(OUTBOX_RETRY_BASE_MS * 2 ** (attempts - 1), OUTBOX_RETRY_MAX_MS)
    const timer = setTimeout(() => {
      this.#timers.delete(id)
      void this.#attempt(id)
    }, delay)
    this.#timers.set(id, timer)
  }

  /** Overwrites the item, unless it was removed or replaced since `text` was read. */
  #replace(text: string | null, item: OutboxItem): void {
    if (this.#readJson(item.id) !== text) return
    try {
      this.#put(item)
    } catch {
      // Only the attempt count is lost; the item itself is still stored.
    }
  }

  #put(item: OutboxItem): void {
    this.storage().setItem(OUTBOX_KEY_PREFIX + item.id, JSON.stringify(item))
  }

  #readJson(id: string): string | null {
    try {
      return this.storage().getItem(OUTBOX_KEY_PREFIX + id)
    } catch {
      return null
    }
  }

  /** Parses a stored item, and deletes it if it is corrupt. */
  #parseItem(id: string, text: string | null): OutboxItem | undefined {
    if (text === null) return undefined
    try {
      return reviveOutboxDates(safeJsonParse(text) as OutboxItem)
    } catch {
      this.dequeue(id)
      return undefined
    }
  }

  #keys(): string[] {
    try {
      const storage = this.storage()
      const keys = Array.from({ length: storage.length }, (_, at) => storage.key(at) ?? '')
      return keys.filter((key) => key.startsWith(OUTBOX_KEY_PREFIX))
    } catch {
      return []
    }
  }
}

/** Restores the Date fields that JSON serialization turned into strings. */
function reviveOutboxDates(item: OutboxItem): OutboxItem {
  const payload: Record<string, unknown> = { ...item.payload }
  reviveDate(payload, 'createdAt')
  reviveDate(payload, 'wallClockTime')
  if (payload.forwardedFrom) {
    payload.forwardedFrom = { ...payload.forwardedFrom }
    reviveDate(payload.forwardedFrom as Record<string, unknown>, 'originalTimestamp')
  }
  return { ...item, payload } as unknown as OutboxItem
}

function reviveDate(holder: Record<string, unknown>, field: string): void {
  if (typeof holder[field] === 'string') holder[field] = new Date(holder[field])
}

/** The page's shared outbox. */
export const outbox = new Outbox()
