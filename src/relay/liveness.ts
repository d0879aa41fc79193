import { nowMicroseconds } from '@/protocol/time'
import { isOpen } from './connection-helpers'
import type { RelayConnections } from './connections'
import type { RelayPresence } from './presence'
import { FOREGROUND_PING_MS, type RelayConnection, type RouterState } from './router-state'

/** A timer that fires this much too late shows that the page was asleep or blocked. */
const LATE_MS = 1000
/** A connection that falls silent again this soon after it was replaced may only be slow. */
const SLOW_LINE_MS = 120_000

/**
 * Finds out whether the relays can still be heard. A network that changes, or a router that forgets
 * a connection, leaves the socket open, and nothing arrives any more.
 *
 * So each connection is pinged. If no message follows within the answer timeout, the connection is
 * marked as silent, which the screens show, and pinged again. If still nothing arrives, it is
 * replaced.
 */
export class Liveness {
  readonly #timers = new Map<RelayConnection, ReturnType<typeof setTimeout>>()
  /** The times of the pings that each relay has yet to answer. */
  readonly #unanswered = new WeakMap<RelayConnection, Set<number>>()
  /** When each connection was last replaced for its silence, and how long it was given. */
  readonly #replaced = new WeakMap<RelayConnection, { at: number; patience: number }>()

  constructor(
    private readonly state: RouterState,
    private readonly connections: Pick<RelayConnections, 'dropLostSocket' | 'setSilent'>,
    private readonly presence: Pick<RelayPresence, 'ping'>,
  ) {
    const { frames, listeners } = state
    listeners.opened.add((connection) => {
      this.#unanswered.set(connection, new Set())
      this.#check(connection)
    })
    listeners.lost.add((connection) => this.#stop(connection))
    frames.on('pong', (connection, pong) => {
      // A pong without a ping tells nothing about the relay's clock, whatever times it names.
      const { t1 = 0 } = pong
      const isAnswer = this.#unanswered.get(connection)?.delete(t1)
      listeners.reply.emit(connection, pong, isAnswer ? t1 : undefined)
    })
  }

  setPingInterval(ms: number): void {
    this.state.config.pingInterval = ms
    this.checkAll()
  }

  /** Checks all connections now, such as after a change of network. */
  checkAll(): void {
    for (const connection of this.#watched()) this.#check(connection)
  }

  /** Sends a ping on every open connection. */
  pingAll(): void {
    for (const connection of this.state.connections.values()) this.#ping(connection)
  }

  /** Marks all connections as silent until something arrives on them. */
  doubtAll(): void {
    for (const connection of this.#watched()) {
      this.connections.setSilent(connection, true)
      this.#after(this.state.config.answerTimeout, connection, () => this.#check(connection))
    }
  }

  #watched(): RelayConnection[] {
    return [...this.state.connections.values()].filter((each) => this.#timers.has(each))
  }

  #check(connection: RelayConnection): void {
    const { answerTimeout } = this.state.config
    this.#expectAnswer(connection, answerTimeout, () => {
      this.connections.setSilent(connection, true)
      const patience = this.#patience(connection)
      this.#expectAnswer(connection, patience, () => {
        console.warn('[PoolRouter] Nothing heard since the last ping:', connection.url)
        this.#replaced.set(connection, { at: performance.now(), patience })
        this.connections.dropLostSocket(connection)
      })
    })
  }

  /** Sends a ping. If nothing arrives within the timeout, calls `onSilence`. */
  #expectAnswer(
    connection: RelayConnection,
    withinMs: number,
    onSilence: () => void,
    isRetry = false,
  ): void {
    // Read this before the ping, which may wait in the buffer itself.
    const unsent = unsentBytes(connection)
    connection.hasReceived = false
    this.#ping(connection)
    this.#after(withinMs, connection, (isLate) => {
      // On a slow line, a large message may hold up the ping.
      const isSending = unsentBytes(connection) < unsent
      if (connection.hasReceived || isSending) this.#rest(connection)
      // What arrived while the page was asleep may not have been handled yet. In a hidden tab, all
      // timers are late, so this is tried only once.
      else if (isLate && !isRetry) this.#expectAnswer(connection, withinMs, onSilence, true)
      else onSilence()
    })
  }

  #rest(connection: RelayConnection): void {
    const { pingInterval, answerTimeout } = this.state.config
    // In the background, each ping costs battery, and nobody looks at the screen.
    const interval = pingInterval > FOREGROUND_PING_MS ? pingInterval : pingInterval / 2
    this.#after(interval - answerTimeout, connection, () => this.#check(connection))
  }

  /**
   * Returns how long a silent connection has before it is replaced. On a slow line, one large message
   * can take longer than that, and would never arrive if each attempt got the same time.
   */
  #patience(connection: RelayConnection): number {
    const last = this.#replaced.get(connection)
    const isRecent = last && performance.now() - last.at < SLOW_LINE_MS
    return isRecent ? last.patience * 2 : this.state.config.answerTimeout
  }

  #after(ms: number, connection: RelayConnection, act: (isLate: boolean) => void): void {
    this.#stop(connection)
    const due = performance.now() + ms
    const timer = setTimeout(() => act(performance.now() > due + LATE_MS), ms)
    this.#timers.set(connection, timer)
  }

  #stop(connection: RelayConnection): void {
    clearTimeout(this.#timers.get(connection))
    this.#timers.delete(connection)
  }

  #ping(connection: RelayConnection): void {
    if (!isOpen(connection)) return
    const t1 = nowMicroseconds()
    this.#unanswered.get(connection)?.add(t1)
    this.presence.ping(connection, t1)
  }
}

const unsentBytes = ({ ws }: RelayConnection): number => ws?.bufferedAmount ?? 0
