import type { PeerEntry } from './frames'
import type { RelayConnection, RouterState } from './state'

/** What the peer network asks of its siblings. */
export interface PeerCalls {
  connectToServer(url: string, poolIds: string[]): Promise<void>
  remove(connection: RelayConnection): void
}

export class PeerNetwork {
  constructor(
    private readonly state: RouterState,
    private readonly calls: PeerCalls,
  ) {}

  get isDiscovering(): boolean {
    throw new Error('not built yet')
  }
  get cachedCount(): number {
    throw new Error('not built yet')
  }
  connectAll(): Promise<void> {
    throw new Error('not built yet')
  }
  attachUnservedPools(): Promise<void> {
    throw new Error('not built yet')
  }
  optimizeConnections(_peers: PeerEntry[]): Promise<void> {
    throw new Error('not built yet')
  }
  requestPeers(_serverId: string): void {
    throw new Error('not built yet')
  }
  requestPeersFromAll(): void {
    throw new Error('not built yet')
  }
  startPeerDiscovery(): void {
    throw new Error('not built yet')
  }
  stopPeerDiscovery(): void {
    throw new Error('not built yet')
  }
  tryPeerFailover(_connection: RelayConnection): Promise<boolean> {
    throw new Error('not built yet')
  }
  getCurrentBaseDomain(): string {
    throw new Error('not built yet')
  }
  takePeers(_connection: RelayConnection, _peers: PeerEntry[]): void {
    throw new Error('not built yet')
  }
  releaseWaiters(_connection: RelayConnection): void {
    throw new Error('not built yet')
  }
}
