import { steadyNow } from '@/base/steady-now'
import { getCrypto } from '@/protocol/encoding'

// Backoff, rate limiting and timers that spread sync work over time.

export const ANNOUNCE_BACKOFF = {
  baseDelayMs: 100,
  maxJitterMs: 400,
  maxLoadFactor: 5,
  /** How long another member's announce counts towards the load. */
  decayTimeMs: 5000,
  announceThreshold: 10,
} as const

/**
 * Computes a random delay before our announce, which grows with the number of recent announces by
 * others.
 */
export class AnnounceBackoff {
  /** The times (epoch ms) of other members' recent announces, by chat id. */
  readonly #announceTimes = new Map<string, number[]>()

  note(chatId: string): void {
    this.#announceTimes.set(chatId, [...this.#recent(chatId), steadyNow()])
  }

  /** Returns the milliseconds to wait before announcing in a chat. */
  delayFor(chatId: string, share = randomShare()): number {
    const { baseDelayMs, maxJitterMs, maxLoadFactor, announceThreshold } = ANNOUNCE_BACKOFF
    const load = Math.min(this.#recent(chatId).length / announceThreshold, maxLoadFactor)
    return Math.floor((baseDelayMs + share * maxJitterMs) * (1 + load))
  }

  /** Forgets the announces of one chat, or of all chats if none is given. */
  forget(chatId?: string): void {
    if (chatId === undefined) this.#announceTimes.clear()
    else this.#announceTimes.delete(chatId)
  }

  #recent(chatId: string): number[] {
    const since = steadyNow() - ANNOUNCE_BACKOFF.decayTimeMs
    return this.#announceTimes.get(chatId)?.filter((at) => at > since) ?? []
  }
}

const randomShare = (): number => getCrypto().getRandomValues(new Uint16Array(1))[0]! / 65_535

/** A token bucket that limits how many announces may trigger requests. */
export class ReconcileBudget {
  #tokens: number
  #filledAt = 0
  refused = 0

  constructor(
    private readonly perSecond: number,
    private readonly burst: number,
  ) {
    this.#tokens = burst
  }

  take(): boolean {
    const now = steadyNow()
    const seconds = (now - (this.#filledAt || now)) / 1000
    this.#tokens = Math.min(this.burst, this.#tokens + seconds * this.perSecond)
    this.#filledAt = now
    if (this.#tokens < 1) return false
    this.#tokens--
    return true
  }
}

/** Deferred work, with at most one timer per chat. */
export class ChatTimers {
  readonly #timers = new Map<string, ReturnType<typeof setTimeout>>()

  constructor(private readonly warning: string) {}

  /** Schedules work for a chat. Does nothing if the chat already has a timer. */
  arm(chatId: string, delayMs: number, work: () => Promise<void>): void {
    if (this.#timers.has(chatId)) return
    const timer = setTimeout(() => {
      this.#timers.delete(chatId)
      work().catch((error: unknown) => console.warn(`${this.warning} ${chatId}`, error))
    }, delayMs)
    this.#timers.set(chatId, timer)
  }

  /** Cancels the timer of one chat, or of all chats if none is given. */
  clear(chatId?: string): void {
    const chatIds = chatId === undefined ? [...this.#timers.keys()] : [chatId]
    for (const each of chatIds) {
      clearTimeout(this.#timers.get(each))
      this.#timers.delete(each)
    }
  }
}
