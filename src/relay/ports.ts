import { definePorts } from '@/base/ports'
import type { DefaultedSettings } from '@/storage/settings/registry'
import type { PingPayload } from './frames'

/** A pool on one of the connections that serve it. */
export interface PresenceLink {
  /** The id of the connection. */
  readonly id: string
  readonly poolId: string
  /** True for the one connection that carries the pool's traffic. */
  readonly carries: boolean
}

export type PresenceMode = DefaultedSettings['presenceMode']

/** Tracks who is online: supplies the presence fields of pings and reads the relays' replies. */
export interface Presence {
  /** Returns undefined if no presence data is sent for this pool. */
  getPingPayload(mode: PresenceMode, link: PresenceLink): Omit<PingPayload, 't1'> | undefined
  /** `on` lists the watched hashes that are online. `c` is the watch list's next offset, or 0 at its end. */
  processChunk(on: string[], c: number, link: PresenceLink): void
  /** Concerns only the pools for which this connection reports who is online. */
  applyUpdate(h: string, on: boolean, ts: number | undefined, connectionId: string): void
  /**
   * Called when nothing is heard on a connection any more. Who is online there is unknown until its
   * next chunk.
   */
  forgetOnline(connectionId: string): void
  /** Makes the next ping for each pool carry the whole watch list. */
  markWatchListDirty(): void
}

/** The calls that the relay layer makes to higher layers. */
export interface RelayPorts {
  /** Returns true if a local node talks to the relays, in which case the page opens no connection. */
  node: (() => boolean) | null
  /** Called for each ping. If null, the mode is "full". */
  presenceMode: (() => PresenceMode) | null
  presence: Presence | null
}

export const relayPorts = definePorts<RelayPorts>('relay', {
  node: null,
  presenceMode: null,
  presence: null,
})
