import { nowMicroseconds } from '@/protocol/time'
import { clockOffsets } from '@/storage/messages/relay-clock'
import { connectionForPool, isOpen, sendFrame } from './carriers'
import type { RelayTail, ServerFrames } from './frames'
import type { Presence, PresenceLink } from './ports'
import type { RelayConnection, RouterState } from './state'

/** What pings ask of their siblings. */
export interface PingCalls {
  /** Closes a socket that no longer answers, and reconnects. */
  dropLostSocket(connection: RelayConnection): void
}

/** Keeps connections alive, and carries presence and clock readings on the way. */
export class RelayPings {
  readonly #timers = new Map<RelayConnection, ReturnType<typeof setInterval>>()

  constructor(
    private readonly state: RouterState,
    private readonly calls: PingCalls,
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

  /** Sends a ping, and presence with it, on every open connection. */
  refreshPresence(): void {
    for (const connection of this.state.connections.values()) this.#ping(connection)
  }

  /** Presence and clock in an answer to what was sent at `t1`. */
  takeAnswer(connection: RelayConnection, tail: RelayTail, t1: number | undefined): void {
    const { on, c = 0, t2, t3 } = tail
    if (on) this.#withPresence((presence) => presence.processChunk(on, c, this.#linkOf(connection)))
    if (t1 && t2 && t3) clockOffsets.noteRelaySample({ t1, t2, t3, t4: nowMicroseconds() })
  }

  takeUpdate({ h, on, ts }: ServerFrames['presence_update']): void {
    this.#withPresence((presence) => presence.applyUpdate(h, on, ts))
  }

  #restart(connection: RelayConnection): void {
    this.stop(connection)
    this.#ping(connection)
    connection.heard = false
    let unsent = unsentBytes(connection)
    const look = (): void => {
      // A relay that vanished closes nothing; a slow line still empties its buffer.
      if (!connection.heard && unsentBytes(connection) >= unsent) this.#doubt(connection)
      connection.heard = false
      this.#ping(connection)
      unsent = unsentBytes(connection)
    }
    this.#timers.set(connection, setInterval(look, this.state.config.pingInterval))
  }

  /** The next ping decides: after a sleep, what arrived meanwhile is only heard now. */
  #doubt(connection: RelayConnection): void {
    const { ws } = connection
    setTimeout(() => {
      if (connection.heard || connection.ws !== ws) return
      console.warn('[PoolRouter] Nothing heard since the last ping:', connection.url)
      this.calls.dropLostSocket(connection)
    }, this.state.config.ackTimeout)
  }

  #ping(connection: RelayConnection): void {
    if (!isOpen(connection)) return
    const mode = this.state.ports().presenceMode()
    const fields =
      mode === 'economy'
        ? undefined
        : this.#withPresence((presence) => presence.getPingPayload(mode, this.#linkOf(connection)))
    sendFrame(connection, 'ping', { p: '', ...fields, t1: nowMicroseconds() })
  }

  #withPresence<Answer>(ask: (presence: Presence) => Answer): Answer | undefined {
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
