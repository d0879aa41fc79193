import { logError } from '@/base/errors'
import { countWork } from '@/base/counters'
import { staysInQuarantine } from './outcomes'
import type { HeldEnvelope, Quarantine } from './quarantine'

export interface SeatWaitDeps {
  store: Quarantine
  sweepLog(chatId: string): Promise<unknown>
  /**
   * Retries a held envelope. Returns the verification outcome, or undefined if it went through the
   * whole intake again.
   */
  reroute(held: HeldEnvelope): Promise<string | void>
  beforeRecheck(chatId: string): void
  endWait(id: string, reason: string): Promise<void>
}

/** Events that wait for a time are retried this often, because our own clock may get corrected. */
const LONGEST_SLEEP_MS = 60_000

/**
 * Retries a chat's quarantined envelopes and pending log events whenever its membership or keys
 * change.
 */
export class SeatWait {
  /** Chats with pending events in their log. */
  readonly #logWaiting = new Set<string>()
  /** Chats being retried now. The value is true if another pass was requested in the meantime. */
  readonly #running = new Map<string, boolean>()
  readonly #alarms = new Map<string, { at: number; timer: ReturnType<typeof setTimeout> }>()
  #hasStarted = false

  constructor(private readonly deps: SeatWaitDeps) {}

  /** Records that a chat's log has pending events, so that the next `wake` sweeps it. */
  noteLogWaiting(chatId: string): void {
    this.#logWaiting.add(chatId)
  }

  /** Retries everything waiting in a chat, including the pending events in its log. */
  applyLog(chatId: string): Promise<void> {
    this.noteLogWaiting(chatId)
    return this.wake(chatId)
  }

  /**
   * Retries everything waiting in a chat. If a pass is already running, schedules another and
   * returns immediately. Never rejects.
   */
  async wake(chatId: string): Promise<void> {
    if (this.#running.has(chatId)) return void this.#running.set(chatId, true)
    try {
      do {
        this.#running.set(chatId, false)
        await this.#tryChat(chatId)
      } while (this.#running.get(chatId))
    } catch (error) {
      logError(`[ChatService] Пробуждение ждущих места не удалось для ${chatId}:`)(error)
    } finally {
      this.#running.delete(chatId)
    }
  }

  /** Schedules a retry of a chat's pending log events, unless an earlier one is scheduled. */
  wakeWithin(chatId: string, ms: number): void {
    const delay = Math.min(Math.ceil(ms), LONGEST_SLEEP_MS)
    const at = Date.now() + delay
    const earlier = this.#alarms.get(chatId)
    if (earlier && earlier.at <= at) return
    clearTimeout(earlier?.timer)
    const timer = setTimeout(() => {
      this.#alarms.delete(chatId)
      void this.applyLog(chatId)
    }, delay)
    this.#alarms.set(chatId, { at, timer })
  }

  /** Retries all chats with pending log events. Called when our keys are unlocked. */
  async wakeLogWaiting(): Promise<void> {
    await Promise.all([...this.#logWaiting].map((chatId) => this.wake(chatId)))
  }

  /** Retries every chat that has quarantined envelopes. Only the first call has any effect. */
  async startup(): Promise<void> {
    if (this.#hasStarted) return
    this.#hasStarted = true
    for (const chatId of this.deps.store.chats()) await this.wake(chatId)
  }

  async #tryChat(chatId: string): Promise<void> {
    if (this.#logWaiting.delete(chatId)) {
      // Our own join may wait in the log. Without the members' newest key it has to wait on.
      await this.#recheck(chatId, 'CK')
      await this.#sweep(chatId)
    }
    await this.#recheck(chatId)
  }

  async #sweep(chatId: string): Promise<void> {
    countWork('membership.seatwait.sweep', 1, chatId)
    try {
      await this.deps.sweepLog(chatId)
    } catch (error) {
      this.#logWaiting.add(chatId)
      logError(`[SeatWait] Добивка журнала ${chatId} не удалась:`)(error)
    }
  }

  async #recheck(chatId: string, type?: string): Promise<void> {
    if (!this.deps.store.hasChat(chatId)) return
    this.deps.beforeRecheck(chatId)
    let held: HeldEnvelope[]
    try {
      held = await this.deps.store.claimForChat(chatId, type)
    } catch (error) {
      return logError(`[SeatWait] Карантин ${chatId} не прочитан:`)(error)
    }
    if (held.length)
      console.log(`[SeatWait] Состав ${chatId} изменился — перепроверяем ждущих: ${held.length}`)
    for (const each of held) await this.#tryEnvelope(chatId, each)
  }

  async #tryEnvelope(chatId: string, held: HeldEnvelope): Promise<void> {
    const { id } = held.transport
    countWork('membership.seatwait.recheck', 1, chatId)
    try {
      const outcome = await this.deps.reroute(held)
      if (typeof outcome === 'string' && !staysInQuarantine(outcome))
        await this.deps.endWait(id, `no-intake:${outcome}`)
    } catch (error) {
      logError(`[SeatWait] Событие ${id} не разобрано:`)(error)
    }
  }
}
