import { nowMicroseconds } from '@/protocol/time'
import { isOpen, sendFrame } from './connection-helpers'
import type { RelayConnections } from './connections'
import type { RelayPresence } from './presence'
import type { RelayConnection, RouterState } from './router-state'

/** Pings each connection, and replaces it when nothing arrives any more. */
export class Liveness {
  readonly #timers = new Map<RelayConnection, ReturnType<typeof setInterval>>()
  /** The times of the pings that each relay has yet to answer. */
  readonly #unanswered = new WeakMap<RelayConnection, Set<number>>()

  constructor(
    private readonly state: RouterState,
    private readonly connections: Pick<RelayConnections, 'dropLostSocket'>,
    private readonly presence: Pick<RelayPresence, 'pingFields'>,
  ) {
    const { frames, listeners } = state
    listeners.opened.add((connection) => this.#restart(connection))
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
    for (const connection of this.state.connections.values())
      if (this.#timers.has(connection)) this.#restart(connection)
  }

  /** Sends a ping on every open connection. */
  pingAll(): void {
    for (const connection of this.state.connections.values()) this.#ping(connection)
  }

  #stop(connection: RelayConnection): void {
    clearInterval(this.#timers.get(connection))
    this.#timers.delete(connection)
  }

  #restart(connection: RelayConnection): void {
    this.#stop(connection)
    this.#unanswered.set(connection, new Set())
    this.#ping(connection)
    connection.hasReceived = false
    let unsent = unsentBytes(connection)
    const checkAndPing = (): void => {
      // A dead relay may leave the socket open. On a link that is only slow, the send buffer still
      // shrinks.
      if (!connection.hasReceived && unsentBytes(connection) >= unsent)
        this.#dropIfStillSilent(connection)
      connection.hasReceived = false
      this.#ping(connection)
      unsent = unsentBytes(connection)
    }
    this.#timers.set(connection, setInterval(checkAndPing, this.state.config.pingInterval))
  }

  /**
   * Drops the socket unless something arrives shortly. The grace period avoids false alarms after
   * the device wakes from sleep.
   */
  #dropIfStillSilent(connection: RelayConnection): void {
    const { ws } = connection
    setTimeout(() => {
      if (connection.hasReceived || connection.ws !== ws) return
      console.warn('[PoolRouter] Nothing heard since the last ping:', connection.url)
      this.connections.dropLostSocket(connection)
    }, this.state.config.ackTimeout)
  }

  #ping(connection: RelayConnection): void {
    if (!isOpen(connection)) return
    const t1 = nowMicroseconds()
    this.#unanswered.get(connection)?.add(t1)
    sendFrame(connection, 'ping', { ...this.presence.pingFields(connection), t1 })
  }
}

const unsentBytes = ({ ws }: RelayConnection): number => ws?.bufferedAmount ?? 0
