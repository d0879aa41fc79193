import type { RelayConnection, RouterState } from './state'

/** What connections ask of their siblings. */
export interface ConnectionCalls {
  getPoolIdForChat(chatId: string): string | undefined
  /** One round of proofs; answers the pools that are served afterwards. */
  authenticate(connection: RelayConnection, poolIds: string[]): Promise<string[]>
  /** Ends the round under way, and forgets what was refused. */
  forgetAuth(connection: RelayConnection): void
  receive(connection: RelayConnection, text: string): void
  startPing(connection: RelayConnection): void
  stopPing(connection: RelayConnection): void
  /** The connection is open: what waited for it goes out. */
  resume(connection: RelayConnection): void
  /** Subscriptions are gone with the socket. */
  loseSubscriptions(connection: RelayConnection): void
  /** Unsubscribes the pool's chats there. */
  leavePool(connection: RelayConnection, poolId: string): void
  /** The pool lost a connection: another one takes over, or it stops being ready. */
  reroute(poolId: string): void
  requeue(connection: RelayConnection): void
  abandonMoves(url: string): void
  releasePeersWaiters(connection: RelayConnection): void
  forgetTail(connection: RelayConnection): void
  tryPeerFailover(connection: RelayConnection): Promise<boolean>
  connectAll(): Promise<void>
  stopPeerDiscovery(): void
}

export interface PoolRouterDiagnostics {
  connections: {
    serverId: string
    url: string
    status: RelayConnection['status']
    poolIds: string[]
    subscriptions: number
  }[]
  pools: {
    id: string
    slug: string
    name: string
    serverUrl: string
    servers: string[]
    isReady: boolean
  }[]
  peerDiscoveryActive: boolean
  cachedPeerCount: number
  rejectedSubscriptions: { chatId: string; poolId: string; reason: string }[]
}

/** One socket for each relay address, opened again whenever it is lost. */
export class RelayConnections {
  constructor(
    private readonly state: RouterState,
    private readonly calls: ConnectionCalls,
  ) {}

  connectToServer(_url: string, _poolIds: string[]): Promise<void> {
    throw new Error('not built yet')
  }
  getConnectionForPool(_poolId: string): RelayConnection | undefined {
    throw new Error('not built yet')
  }
  getConnectionForChat(_chatId: string): RelayConnection | undefined {
    throw new Error('not built yet')
  }
  networkMayBeBack(): void {
    throw new Error('not built yet')
  }
  disconnectAll(): void {
    throw new Error('not built yet')
  }
  halt(): void {
    throw new Error('not built yet')
  }
  dropLostSocket(_connection: RelayConnection): void {
    throw new Error('not built yet')
  }
  diagnose(): Pick<PoolRouterDiagnostics, 'connections' | 'pools'> {
    throw new Error('not built yet')
  }
  /** Closes a connection for good. */
  remove(_connection: RelayConnection): void {
    throw new Error('not built yet')
  }
  releasePool(_connection: RelayConnection, _poolId: string): void {
    throw new Error('not built yet')
  }
}
