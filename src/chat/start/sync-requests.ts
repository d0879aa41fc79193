import { logError } from '@/base/errors'
import { ConcurrencyLimiter } from '@/base/limiter'
import type { StreamType } from '@/protocol/types'
import type { PoolRouter } from '@/relay/router'
import type { EvictionReport } from '@/relay/router-state'
import type { ChatDatabase } from '@/storage/database'
import type { SyncProgress } from '@/sync/sync-context'

/** The maximum number of concurrent syncs triggered by relay events (pool ready, eviction). */
export const ROUTER_SYNC_SLOTS = 16
const EARLY_SYNC_SLOTS = 5

/** The part of the sync coordinator that is needed to open chats. */
export interface HistorySync {
  /** The number of reconciliations that were put off to keep the sync pace. */
  readonly reconcileDeferred: number
  setProgressCallback(listener: (progress: SyncProgress) => void): void
  initiateSync(
    chatId: string,
    streams?: readonly StreamType[],
    options?: SyncOptions,
  ): Promise<void>
  /** Stops waiting for the responses to a chat's sync requests, so that the same may be requested again. */
  forgetRequests(chatId: string): void
  /** Waits for the responses to a chat's sync requests, for at most `timeoutMs`. */
  waitForSync(
    chatId: string,
    timeoutMs?: number,
  ): Promise<{ completed: boolean; eventsReceived: number }>
  /** Whether the latest request in a chat is at least this old, and no other device was heard there. */
  hasHeardNobody(chatId: string, forMs: number): boolean
  /** Records events that a relay evicted. Anything newer than `floorMicros` may be missing too. */
  noteLost(chatId: string, lost: { id: string; ts: number }[], floorMicros?: number): void
  retryDeferredAsks(): Promise<void>
  cleanup(): void
}

export interface SyncOptions {
  /** Forces the sync to also ask peers that had nothing new last time. */
  byHand?: boolean
}

export interface SyncRequestsDeps {
  db: ChatDatabase
  poolRouter: PoolRouter
  /** Returns null until the services have created the coordinator. */
  coordinator(): HistorySync | null
  isOpen(chatId: string): boolean
  showProgress(progress: SyncProgress): void
}

/** Schedules chat syncs, on request and in response to relay events, with limited concurrency. */
export class SyncRequests {
  #coordinator: HistorySync | null = null
  /** Chats whose sync was requested before the coordinator existed. */
  readonly #pending = new Set<string>()
  readonly #early: SyncQueue
  readonly #raised: SyncQueue
  /**
   * Chats whose pool has just become ready. Their sync is forced, because others may have written
   * while we were offline.
   */
  readonly #returned = new Set<string>()
  readonly #stops: (() => void)[]

  constructor(private readonly deps: SyncRequestsDeps) {
    const inOrder = (chatIds: string[]) => this.#inOrder(chatIds)
    this.#early = new SyncQueue(EARLY_SYNC_SLOTS, inOrder, (chatId) => this.#syncEarly(chatId))
    this.#raised = new SyncQueue(ROUTER_SYNC_SLOTS, inOrder, (chatId) => this.#syncRaised(chatId))
    this.#stops = this.#followRouter()
  }

  get coordinator(): HistorySync | null {
    return this.#coordinator
  }

  adoptSyncCoordinator(): HistorySync | null {
    if (this.#coordinator) return this.#coordinator
    this.#coordinator = this.deps.coordinator()
    this.#coordinator?.setProgressCallback((progress) => this.deps.showProgress(progress))
    return this.#coordinator
  }

  async requestSync(chatId: string, options?: SyncOptions): Promise<void> {
    if (!this.adoptSyncCoordinator()) {
      console.log(`[Lifecycle] requestSync: queuing ${chatId} (coordinator not ready)`)
      this.#pending.add(chatId)
      return
    }
    console.log(`[Lifecycle] requestSync: ${chatId}`)
    await this.initiateSync(chatId, undefined, options)
  }

  /** Queues a sync for each chat. Never rejects. */
  async requestSyncs(chatIds: readonly string[]): Promise<void> {
    for (const chatId of chatIds) this.#pending.add(chatId)
    await this.flushPendingSyncs()
  }

  /** Syncs a chat immediately and removes it from the queues. */
  async initiateSync(...sync: Parameters<HistorySync['initiateSync']>): Promise<void> {
    const [chatId] = sync
    this.#early.drop(chatId)
    this.#raised.drop(chatId)
    this.#returned.delete(chatId)
    await this.#coordinator?.initiateSync(...sync)
  }

  /**
   * Waits for the responses to a chat's sync requests, for at most `timeoutMs`. Returns whether all
   * have arrived. It is false if there was none, since then nobody has sent any history.
   */
  async waitForSyncResponses(chatId: string, timeoutMs = 5000): Promise<boolean> {
    const answer = await this.#coordinator?.waitForSync(chatId, timeoutMs)
    if (!answer) return false
    const { completed, eventsReceived } = answer
    console.log(
      `[Lifecycle] waitForSync(${chatId}): completed=${completed}, events=${eventsReceived}`,
    )
    return completed && eventsReceived > 0
  }

  async flushPendingSyncs(): Promise<void> {
    if (!this.adoptSyncCoordinator() || !this.#pending.size) return
    console.log(`[Lifecycle] Flushing ${this.#pending.size} pending syncs`)
    const chatIds = [...this.#pending]
    this.#pending.clear()
    const isReturned = (chatId: string) => this.#returned.has(chatId)
    await Promise.all([
      this.#raised.add(chatIds.filter(isReturned)),
      this.#early.add(chatIds.filter((chatId) => !isReturned(chatId))),
    ])
  }

  cleanup(): void {
    for (const stop of this.#stops.splice(0)) stop()
    this.#coordinator?.cleanup()
    this.#coordinator = null
    this.#pending.clear()
    this.#early.clear()
    this.#raised.clear()
    this.#returned.clear()
  }

  #followRouter(): (() => void)[] {
    const { poolRouter } = this.deps
    const stops = [
      poolRouter.onPoolReady((poolId, chatIds) => {
        console.log(`[Lifecycle] onPoolReady: pool=${poolId}, chats=${chatIds.length}`)
        this.#handlePoolReady(chatIds)
      }),
      poolRouter.onEvicted((chatIds, report) => this.#handleEviction(chatIds, report)),
      poolRouter.onRelayTailDrained(() => {
        this.adoptSyncCoordinator()
          ?.retryDeferredAsks()
          .catch(logError('[Lifecycle] Отложенные догоны не спрошены:'))
      }),
    ]
    this.#handlePoolReady(poolRouter.readyPoolChats().flatMap(({ chatIds }) => chatIds))
    return stops
  }

  #handlePoolReady(chatIds: readonly string[]): void {
    for (const chatId of chatIds) {
      this.#returned.add(chatId)
      // The answers may have been lost with the connection.
      this.#coordinator?.forgetRequests(chatId)
    }
    this.#raise(chatIds)
  }

  #handleEviction(chatIds: readonly string[], { lost, folded }: EvictionReport): void {
    const coordinator = this.adoptSyncCoordinator()
    const floors = new Map(Object.entries(folded))
    for (const chatId of chatIds) {
      const events = lost.filter(({ chat }) => chat === chatId).map(({ id, ts }) => ({ id, ts }))
      const floorMicros = floors.get(chatId) ?? 0
      if (events.length || floorMicros > 0) coordinator?.noteLost(chatId, events, floorMicros)
    }
    this.#raise(chatIds)
  }

  #raise(chatIds: readonly string[]): void {
    void this.#raised.add(chatIds)
    void this.flushPendingSyncs()
  }

  async #syncRaised(chatId: string): Promise<void> {
    if (!this.adoptSyncCoordinator()) return void this.#pending.add(chatId)
    const byHand = this.#returned.delete(chatId)
    if (byHand) console.log(`[Lifecycle] Requesting sync for ${chatId}`)
    const message = byHand
      ? `[Lifecycle] Sync failed for ${chatId}:`
      : `[Lifecycle] Сверка вытесненного чата ${chatId} не удалась:`
    await this.requestSync(chatId, { byHand }).catch(logError(message))
  }

  async #syncEarly(chatId: string): Promise<void> {
    try {
      if (await this.#lacksKeys(chatId))
        console.log(`[Lifecycle] Skipping sync for keyless chat: ${chatId.slice(0, 40)}`)
      else await this.initiateSync(chatId)
    } catch (error) {
      console.error(`[Lifecycle] Deferred sync failed for ${chatId}:`, error)
    }
  }

  async #lacksKeys(chatId: string): Promise<boolean> {
    const { db } = this.deps
    if (await db.chatKeys.where({ chatId }).count()) return false
    const mode = (await db.chats.get(chatId))?.encryptionMode
    return mode !== undefined && mode !== 'none'
  }

  /** Sorts chats for syncing: open chats first, then by most recent activity. */
  async #inOrder(chatIds: string[]): Promise<string[]> {
    const latest = await this.deps.db.chats.orderBy('lastActivity').reverse().primaryKeys()
    const places = new Map(latest.map((chatId, place) => [chatId, place]))
    const placeOf = (chatId: string) =>
      this.deps.isOpen(chatId) ? -1 : (places.get(chatId) ?? latest.length)
    return chatIds.sort((a, b) => placeOf(a) - placeOf(b))
  }
}

/** A prioritized, deduplicated queue of chats to sync, with limited concurrency. */
class SyncQueue {
  readonly #limiter: ConcurrencyLimiter
  /** The queued chat ids, in the order in which they will be synced. */
  #waiting = new Set<string>()

  /** The `sync` callback must never reject. */
  constructor(
    slots: number,
    private readonly inOrder: (chatIds: string[]) => Promise<string[]>,
    private readonly sync: (chatId: string) => Promise<void>,
  ) {
    this.#limiter = new ConcurrencyLimiter(slots)
  }

  /** Queues the chats and resolves once one sync has run for each of them. */
  async add(chatIds: readonly string[]): Promise<void> {
    for (const chatId of chatIds) this.#waiting.add(chatId)
    if (this.#waiting.size > 1) await this.#sort()
    await Promise.all(chatIds.map(() => this.#limiter.run(() => this.#syncNext())))
  }

  drop(chatId: string): void {
    this.#waiting.delete(chatId)
  }

  clear(): void {
    this.#waiting.clear()
  }

  async #syncNext(): Promise<void> {
    const [chatId] = this.#waiting
    if (!chatId) return
    this.#waiting.delete(chatId)
    await this.sync(chatId)
  }

  async #sort(): Promise<void> {
    try {
      const sorted = await this.inOrder([...this.#waiting])
      const still = sorted.filter((chatId) => this.#waiting.has(chatId))
      this.#waiting = new Set([...still, ...this.#waiting])
    } catch (error) {
      console.error('[Lifecycle] Syncs go on in the order in which they were asked for:', error)
    }
  }
}
