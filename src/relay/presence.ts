import type { PingPayload } from './frames'
import type { Presence, PresenceLink } from './ports'
import { connectionForPool } from './routing'
import type { RelayConnection, RouterState } from './router-state'

/** Carries presence between the presence store and the relays, in pings and in the replies. */
export class RelayPresence {
  constructor(private readonly state: RouterState) {
    const { frames, listeners } = state
    listeners.opened.add(() => this.#withPresence((presence) => presence.markWatchListDirty()))
    for (const event of [listeners.silent, listeners.lost])
      event.add((connection) =>
        this.#withPresence((presence) => presence.forgetOnline(this.#linkOf(connection))),
      )
    listeners.reply.add((connection, { on, c = 0 }) => {
      if (!on) return
      this.#withPresence((presence) => presence.processChunk(on, c, this.#linkOf(connection)))
    })
    frames.on('presence_update', (_, { h, on, ts }) =>
      this.#withPresence((presence) => presence.applyUpdate(h, on, ts)),
    )
  }

  /** Returns the presence fields of the next ping on this connection. */
  pingFields(connection: RelayConnection): Omit<PingPayload, 't1'> {
    const mode = this.state.ports().presenceMode?.() ?? 'full'
    const fields =
      mode === 'economy'
        ? undefined
        : this.#withPresence((presence) => presence.getPingPayload(mode, this.#linkOf(connection)))
    return { p: '', ...fields }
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
