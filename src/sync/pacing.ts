import { getCrypto } from '@/protocol/encoding'

// What spreads the work of many members and many chats over time.

export const ANNOUNCE_BACKOFF = {
  baseDelayMs: 100,
  maxJitterMs: 400,
  maxLoadFactor: 5,
  /** So long an announce of another member counts. */
  decayTimeMs: 5000,
  announceThreshold: 10,
} as const

/** Lets members who announce at the same time wait for each other. */
export class AnnounceBackoff {
  /** When (ms) others announced what they hold, by chat. */
  readonly #heard = new Map<string, number[]>()

  note(chatId: string): void {
    this.#heard.set(chatId, [...this.#recent(chatId), Date.now()])
  }

  /** How long (ms) to wait before an own announce. */
  delayFor(chatId: string, share = randomShare()): number {
    const { baseDelayMs, maxJitterMs, maxLoadFactor, announceThreshold } = ANNOUNCE_BACKOFF
    const load = Math.min(this.#recent(chatId).length / announceThreshold, maxLoadFactor)
    return Math.floor((baseDelayMs + share * maxJitterMs) * (1 + load))
  }

  /** One chat, or all. */
  forget(chatId?: string): void {
    if (chatId === undefined) this.#heard.clear()
    else this.#heard.delete(chatId)
  }

  #recent(chatId: string): number[] {
    const since = Date.now() - ANNOUNCE_BACKOFF.decayTimeMs
    return this.#heard.get(chatId)?.filter((at) => at > since) ?? []
  }
}

const randomShare = (): number => getCrypto().getRandomValues(new Uint16Array(1))[0]! / 65_535

/** How many announces lead to questions: so many at once, then so many a second. */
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
    const now = Date.now()
    const seconds = (now - (this.#filledAt || now)) / 1000
    this.#tokens = Math.min(this.burst, this.#tokens + seconds * this.perSecond)
    this.#filledAt = now
    if (this.#tokens < 1) return false
    this.#tokens--
    return true
  }
}

/** Work that is put off: once for each chat. */
export class ChatTimers {
  readonly #timers = new Map<string, ReturnType<typeof setTimeout>>()

  constructor(private readonly complaint: string) {}

  /** A chat whose time runs already keeps it. */
  arm(chatId: string, delayMs: number, work: () => Promise<void>): void {
    if (this.#timers.has(chatId)) return
    const timer = setTimeout(() => {
      this.#timers.delete(chatId)
      work().catch((error: unknown) => console.warn(`${this.complaint} ${chatId}`, error))
    }, delayMs)
    this.#timers.set(chatId, timer)
  }

  /** One chat, or all. */
  clear(chatId?: string): void {
    const chatIds = chatId === undefined ? [...this.#timers.keys()] : [chatId]
    for (const each of chatIds) {
      clearTimeout(this.#timers.get(each))
      this.#timers.delete(each)
    }
  }
}
