import type { PingPayload } from './frames'
import type { DefaultedSettings } from '@/storage/settings/defaults'

/** A connection as the presence store sees it. */
export interface PresenceLink {
  readonly id: string
  /** Whether the pool is accepted there. */
  serves(poolId: string): boolean
  /** True for the one connection that carries the pool's traffic. */
  carries(poolId: string): boolean
}

export type PresenceMode = DefaultedSettings['presenceMode']

/** Who is online: fills the pings, and reads what relays answer. */
export interface Presence {
  /** Nothing when this connection gets no presence. */
  getPingPayload(mode: PresenceMode, link: PresenceLink): Omit<PingPayload, 't1'> | undefined
  /** Watched hashes that are online; `c` is where this piece of the watch list ends, 0 at its end. */
  processChunk(on: string[], c: number, link: PresenceLink): void
  applyUpdate(h: string, on: boolean, ts?: number): void
  /** The next ping must carry the whole watch list. */
  markWatchListDirty(): void
}

/** What the relay connections ask of the rooms above them. */
export interface RelayPorts {
  /** Whether a local node does the relays' work; then the page opens no connection. */
  node(): boolean
  /** Read at each ping. */
  presenceMode(): PresenceMode
  presence: Presence | null
}

const unfilled: RelayPorts = { node: () => false, presenceMode: () => 'full', presence: null }

let ports = unfilled

export const relayPorts = (): RelayPorts => ports

/** Fills the page's ports; those left out keep their harmless answers. */
export function setRelayPorts(filled: Partial<RelayPorts>): void {
  ports = { ...unfilled, ...filled }
}
