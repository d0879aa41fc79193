import { safeJsonParse } from '@/protocol/encoding'
import type { MessageView } from '@/protocol/types'
import { countWork } from '@/base/counters'
import { clearStorageFull, noteStorageFull } from './cleanup/quota'
import type { RawEventRow } from './schema'

export const OUTBOX_KEY_PREFIX = 'kiv_outbox_'
/** After so many a write is given up until the next start. */
export const OUTBOX_MAX_ATTEMPTS = 20
export const OUTBOX_RETRY_BASE_MS = 1000
export const OUTBOX_RETRY_MAX_MS = 30_000

interface OutboxPayloads {
  message: MessageView
  raw_event: RawEventRow
}

/** An own write that the database has not taken yet. */
export type OutboxItem = {
  [Type in keyof OutboxPayloads]: {
    id: string
    type: Type
    payload: OutboxPayloads[Type]
    /** Failed ones. */
    attempts: number
    /** Milliseconds, as is `lastAttempt`. */
    createdAt: number
    lastAttempt?: number
    error?: string
  }
}[keyof OutboxPayloads]

export type PersistHandler = (item: OutboxItem) => Promise<unknown>

/**
 * Keeps own writes in the browser's key-value storage until the database has them. That storage
 * answers at once and survives a reload. All tabs see the same items.
 */
export class Outbox {
  #persist: PersistHandler | undefined
  #isStarted = false
  readonly #running = new Set<string>()
  readonly #timers = new Map<string, ReturnType<typeof setTimeout>>()
  readonly #failedListeners = new Set<(item: OutboxItem) => void>()

  /** A browser may refuse to give its storage at all, so it is asked for at each use. */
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

  /** Writes what earlier runs of the page left, and repeats failed writes from now on. */
  async start(): Promise<void> {
    if (this.#isStarted) return
    this.#isStarted = true
    const left = this.pendingCount
    console.log(
      left
        ? `[Outbox] Starting, recovering ${left} pending items...`
        : '[Outbox] Started (no pending items)',
    )
    await this.#recover()
  }

  stop(): void {
    for (const timer of this.#timers.values()) clearTimeout(timer)
    this.#timers.clear()
    this.#isStarted = false
  }

  /** Keeps a write and begins it. False: the storage refused, and nothing is kept. */
  enqueue<Type extends keyof OutboxPayloads>(
    id: string,
    type: Type,
    payload: OutboxPayloads[Type],
  ): boolean {
    // Type and payload belong together, which the union cannot see here.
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
    return this.#textOf(id) !== null
  }

  get(id: string): OutboxItem | undefined {
    return this.#itemIn(id, this.#textOf(id))
  }

  /** The oldest first. */
  getPendingItems(): OutboxItem[] {
    return this.#keys()
      .flatMap((key) => this.get(key.slice(OUTBOX_KEY_PREFIX.length)) ?? [])
      .sort((a, b) => a.createdAt - b.createdAt)
  }

  getFailedItems(): OutboxItem[] {
    return this.getPendingItems().filter(({ attempts }) => attempts >= OUTBOX_MAX_ATTEMPTS)
  }

  /** Hears each write that is given up. */
  onFailed(listener: (item: OutboxItem) => void): () => void {
    this.#failedListeners.add(listener)
    return () => void this.#failedListeners.delete(listener)
  }

  clear(): void {
    for (const key of this.#keys()) this.storage().removeItem(key)
    this.#running.clear()
  }

  async #recover(): Promise<void> {
    if (!this.#persist) return
    countWork('outbox.scan')
    const items = this.getPendingItems()
    if (items.length) console.log(`[Outbox] Recovery: processing ${items.length} pending items`)
    for (const item of items) {
      const { id, attempts } = item
      if (this.#running.has(id)) continue
      if (attempts >= OUTBOX_MAX_ATTEMPTS) this.#replace(this.#textOf(id), { ...item, attempts: 0 })
      await this.#attempt(id)
    }
  }

  async #attempt(id: string): Promise<void> {
    if (!this.#persist) return console.warn('[Outbox] No persist handler registered')
    if (this.#running.has(id)) return
    const text = this.#textOf(id)
    const item = this.#itemIn(id, text)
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
    // Replaced meanwhile: what is kept now is not written yet.
    if (this.#textOf(id) !== text) return this.#attempt(id)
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
    for (const listener of this.#failedListeners) {
      try {
        listener(failed)
      } catch (failure) {
        console.error('[Outbox] failed handler error:', failure)
      }
    }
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

  /** Unless somebody removed or replaced the item since it was read. */
  #replace(text: string | null, item: OutboxItem): void {
    if (this.#textOf(item.id) !== text) return
    try {
      this.#put(item)
    } catch {
      // The count of attempts is lost; the item itself stays.
    }
  }

  #put(item: OutboxItem): void {
    this.storage().setItem(OUTBOX_KEY_PREFIX + item.id, JSON.stringify(item))
  }

  #textOf(id: string): string | null {
    try {
      return this.storage().getItem(OUTBOX_KEY_PREFIX + id)
    } catch {
      return null
    }
  }

  /** Removes what cannot be read. */
  #itemIn(id: string, text: string | null): OutboxItem | undefined {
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

/** Dates rest as text. */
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

/** The page's own. */
export const outbox = new Outbox()
