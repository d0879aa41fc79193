import { bytesToHex, getCrypto } from '@/protocol/encoding'
import { nowMicroseconds } from '@/protocol/time'
import { sendFrame } from './connection-helpers'
import type { PingPayload } from './frames'
import type { Presence, PresenceLink } from './ports'
import { connectionForPool } from './routing'
import type { RelayConnection, RouterState } from './router-state'

/** What one socket has been told about our presence. */
interface Told {
  /** The pools of the unanswered pings, by the times of the pings. */
  readonly asked: Map<number, string>
  readonly pools: Set<string>
  /** The pool of the last ping. */
  lastPool: string
  trial?: Trial
  /** Whether the relay keeps our presence in several pools at once. */
  keepsPools?: boolean
}

/** See `#tryTwoPools`. */
interface Trial {
  t1: number
  nobody: string
}

/**
 * Carries presence between the presence store and the relays, in pings and in the replies.
 *
 * A ping tells a relay who we are in one pool and whom we watch there. So a relay that serves several
 * of our pools gets a ping for each. Some relays know only what the last ping said, and would show us
 * as offline in the other pools. They are told about the first pool only.
 */
export class RelayPresence {
  readonly #told = new WeakMap<RelayConnection, Told>()

  constructor(private readonly state: RouterState) {
    const { frames, listeners } = state
    listeners.opened.add((connection) => {
      this.#told.set(connection, { asked: new Map(), pools: new Set(), lastPool: '' })
      this.#withPresence((presence) => presence.markWatchListDirty())
    })
    for (const event of [listeners.silent, listeners.lost])
      event.add(({ serverId }) => this.#withPresence((presence) => presence.forgetOnline(serverId)))
    listeners.poolLost.add((poolId) => {
      for (const connection of state.connections.values()) this.#leavePool(connection, poolId)
    })
    frames.on('pong', (connection, { t1 = 0, on, c }) => {
      const told = this.#told.get(connection)
      if (told?.trial?.t1 === t1) return this.#judgeTrial(connection, told, told.trial, on)
      const poolId = told?.asked.get(t1)
      told?.asked.delete(t1)
      this.#takeChunk(connection, poolId, on, c)
    })
    frames.on('ack', (connection, { on, c }) => {
      const { keepsPools, lastPool } = this.#told.get(connection) ?? {}
      if (!keepsPools) this.#takeChunk(connection, lastPool, on, c)
    })
    frames.on('presence_update', ({ serverId }, { h, on, ts }) =>
      this.#withPresence((presence) => presence.applyUpdate(h, on, ts, serverId)),
    )
  }

  /** Sends a ping of this time, and further ones if the relay serves several pools. */
  ping(connection: RelayConnection, t1: number): void {
    const mode = this.state.ports().presenceMode?.() ?? 'full'
    const pools = mode === 'economy' ? [] : this.#sharedPools(connection)
    const told = this.#told.get(connection)
    if (told && pools.length > 1 && !told.trial) this.#tryTwoPools(connection, told, pools)

    let hasPinged = false
    for (const poolId of pools) {
      const link = this.#linkOf(connection, poolId)
      const fields = this.#withPresence((presence) => presence.getPingPayload(mode, link))
      if (!fields) continue
      this.#send(connection, { ...fields, t1: hasPinged ? nowMicroseconds() : t1 })
      hasPinged = true
      if (!told?.keepsPools) break
    }
    if (!hasPinged) this.#send(connection, { p: '', t1 })
  }

  #send(connection: RelayConnection, ping: PingPayload): void {
    const told = this.#told.get(connection)
    if (told) {
      told.asked.set(ping.t1, ping.p)
      told.pools.add(ping.p)
      told.lastPool = ping.p
    }
    sendFrame(connection, 'ping', ping)
  }

  /** Otherwise we would stay online in a pool that we have left. */
  #leavePool(connection: RelayConnection, poolId: string): void {
    const told = this.#told.get(connection)
    if (connection.poolIds.includes(poolId) || !told?.pools.delete(poolId)) return
    if (told.keepsPools) sendFrame(connection, 'ping', { p: poolId, w: [], t1: 0 })
  }

  /**
   * Finds out whether the relay keeps our presence in several pools at once: somebody who does not
   * exist is announced and watched in one pool, and must still be there after a ping for another.
   */
  #tryTwoPools(connection: RelayConnection, told: Told, [first = '', second = '']: string[]): void {
    const [nobody, another] = [randomHash(), randomHash()]
    const t1 = nowMicroseconds()
    told.trial = { t1, nobody }
    sendFrame(connection, 'ping', { p: second, h: nobody, w: [nobody], t1: 0 })
    sendFrame(connection, 'ping', { p: first, w: [another], t1: 0 })
    sendFrame(connection, 'ping', { p: second, h: nobody, t1 })
  }

  #judgeTrial(connection: RelayConnection, told: Told, { nobody }: Trial, on: string[] = []): void {
    told.keepsPools = on.includes(nobody)
    if (told.keepsPools) this.ping(connection, nowMicroseconds())
  }

  #takeChunk(connection: RelayConnection, poolId: string | undefined, on?: string[], c = 0): void {
    if (!poolId || !on) return
    const link = this.#linkOf(connection, poolId)
    this.#withPresence((presence) => presence.processChunk(on, c, link))
  }

  /** Returns the pools that the relay serves, in our order. Nobody else is in a mailbox pool. */
  #sharedPools({ poolIds }: RelayConnection): string[] {
    const pools = [...this.state.poolConfigs.values()]
    return pools.flatMap(({ id, type }) => (type !== 'vault' && poolIds.includes(id) ? id : []))
  }

  #linkOf(connection: RelayConnection, poolId: string): PresenceLink {
    const carries = connectionForPool(this.state, poolId) === connection
    return { id: connection.serverId, poolId, carries }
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
}

/** Looks like the hash of a DID, but is nobody's. */
const randomHash = (): string => bytesToHex(getCrypto().getRandomValues(new Uint8Array(8)))
