import { nowMicroseconds } from '@/protocol/time'
import { clockOffsets } from '@/storage/messages/relay-clock'
import { connectionForPool, isOpen, sendFrame } from './connection-helpers'
import type { RelayTail, ServerFrames } from './frames'
import type { Presence, PresenceLink } from './ports'
import type { RelayConnection, RouterState } from './router-state'

/** What `RelayPings` needs from the router's other components. */
export interface RelayPingsDeps {
  /** Closes an unresponsive socket and schedules a reconnect. */
  dropLostSocket(connection: RelayConnection): void
}

/** Pings each connection to keep it alive. The pings also carry presence and clock samples. */
export class RelayPings {
  readonly #timers = new Map<RelayConnection, ReturnType<typeof setInterval>>()

  constructor(
    private readonly state: RouterState,
    private readonly deps: RelayPingsDeps,
  ) {}

  start(connection: RelayConnection): void {
    this.#withPresence((presence) => presence.markWatchListDirty())
    this.#restart(connection)
  }

  stop(connection: RelayConnection): void {
    clearInterval(this.#timers.get(connection))
    this.#timers.delete(connection)
  }

  setPingInterval(ms: number): void {
    this.state.config.pingInterval = ms
    for (const connection of this.state.connections.values())
      if (this.#timers.has(connection)) this.#restart(connection)
  }

  /** Sends a ping with the current presence on every open connection. */
  refreshPresence(): void {
    for (const connection of this.state.connections.values()) this.#ping(connection)
  }

  /**
   * Processes the presence and clock fields of an ack or pong. `t1` is when the request was sent.
   */
  handleReply(connection: RelayConnection, tail: RelayTail, t1: number | undefined): void {
    const { on, c = 0, t2, t3 } = tail
    if (on) this.#withPresence((presence) => presence.processChunk(on, c, this.#linkOf(connection)))
    if (t1 && t2 && t3) clockOffsets.noteRelaySample({ t1, t2, t3, t4: nowMicroseconds() })
  }

  handlePresenceUpdate({ h, on, ts }: ServerFrames['presence_update']): void {
    this.#withPresence((presence) => presence.applyUpdate(h, on, ts))
  }

  #restart(connection: RelayConnection): void {
    this.stop(connection)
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
      this.deps.dropLostSocket(connection)
    }, this.state.config.ackTimeout)
  }

  #ping(connection: RelayConnection): void {
    if (!isOpen(connection)) return
    const mode = this.state.ports().presenceMode?.() ?? 'full'
    const fields =
      mode === 'economy'
        ? undefined
        : this.#withPresence((presence) => presence.getPingPayload(mode, this.#linkOf(connection)))
    sendFrame(connection, 'ping', { p: '', ...fields, t1: nowMicroseconds() })
  }

  #withPresence<Result>(ask: (presence: Presence) => Result): Result | undefined {
    try {
      const { presence } = this.state.ports()
      return presence ? ask(presence) : undefined
    } catch (error) {
      console.warn('[PoolRouter] Presence failed:', error)
      return undefined
    }
  }

  #linkOf(connection: RelayConnection): PresenceLink {
    return {
      id: connection.serverId,
      serves: (poolId) => connection.poolIds.includes(poolId),
      carries: (poolId) => connectionForPool(this.state, poolId) === connection,
    }
  }
}

const unsentBytes = ({ ws }: RelayConnection): number => ws?.bufferedAmount ?? 0
