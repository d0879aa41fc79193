import { countWork } from '@/base/counters'
import { keepsWaiting } from './outcomes'
import type { HeldEnvelope, Quarantine } from './quarantine'

export interface SeatWaitDependencies {
  store: Quarantine
  sweepLog(chatId: string): Promise<unknown>
  /** Answers the outcome of verification, or nothing when the whole intake ran again. */
  reroute(held: HeldEnvelope): Promise<string | void>
  beforeRecheck(chatId: string): void
  endWait(id: string, reason: string): Promise<void>
}

/** Tries again what waits in a chat, whenever its membership or keys changed. */
export class SeatWait {
  /** Chats whose log holds events that wait. */
  readonly #logWaiting = new Set<string>()
  /** Chats that are tried now; true when something changed again meanwhile. */
  readonly #running = new Map<string, boolean>()
  #hasStarted = false

  constructor(private readonly dependencies: SeatWaitDependencies) {}

  /** Events of the chat's log wait to be applied. */
  noteLogWaiting(chatId: string): void {
    this.#logWaiting.add(chatId)
  }

  /** Returns at once while the chat is being tried: that run then begins anew. */
  async wake(chatId: string): Promise<void> {
    if (this.#running.has(chatId)) return void this.#running.set(chatId, true)
    try {
      do {
        this.#running.set(chatId, false)
        await this.#tryChat(chatId)
      } while (this.#running.get(chatId))
    } finally {
      this.#running.delete(chatId)
    }
  }

  /** Wakes all chats whose log waits, for keys that have just opened. */
  async wakeLogWaiting(): Promise<void> {
    await Promise.all([...this.#logWaiting].map((chatId) => this.wake(chatId)))
  }

  /** Once in its life: wakes each chat that holds envelopes. */
  async startup(): Promise<void> {
    if (this.#hasStarted) return
    this.#hasStarted = true
    for (const chatId of this.dependencies.store.chats()) await this.wake(chatId)
  }

  async #tryChat(chatId: string): Promise<void> {
    if (this.#logWaiting.delete(chatId)) await this.#sweep(chatId)
    if (this.dependencies.store.hasChat(chatId)) await this.#recheck(chatId)
  }

  async #sweep(chatId: string): Promise<void> {
    countWork('membership.seatwait.sweep', 1, chatId)
    try {
      await this.dependencies.sweepLog(chatId)
    } catch (error) {
      this.#logWaiting.add(chatId)
      console.error(`[SeatWait] Добивка журнала ${chatId} не удалась:`, error)
    }
  }

  async #recheck(chatId: string): Promise<void> {
    this.dependencies.beforeRecheck(chatId)
    let held: HeldEnvelope[]
    try {
      held = await this.dependencies.store.claimForChat(chatId)
    } catch (error) {
      return console.error(`[SeatWait] Карантин ${chatId} не прочитан:`, error)
    }
    if (held.length)
      console.log(`[SeatWait] Состав ${chatId} изменился — перепроверяем ждущих: ${held.length}`)
    for (const each of held) await this.#tryEnvelope(chatId, each)
  }

  async #tryEnvelope(chatId: string, held: HeldEnvelope): Promise<void> {
    const { id } = held.transport
    countWork('membership.seatwait.recheck', 1, chatId)
    try {
      const outcome = await this.dependencies.reroute(held)
      if (typeof outcome === 'string' && !keepsWaiting(outcome))
        await this.dependencies.endWait(id, `no-intake:${outcome}`)
    } catch (error) {
      console.error(`[SeatWait] Событие ${id} не разобрано:`, error)
    }
  }
}
