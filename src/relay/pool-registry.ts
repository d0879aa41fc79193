import type { PoolConfig } from '../storage/schema'
import type { RelayConnection, RouterState } from './state'

/** What the registry asks of its siblings. */
export interface RegistryCalls {
  connectToServer(url: string, poolIds: string[]): Promise<void>
  /** Takes a pool and its chats from a connection, and closes one that is left without pools. */
  releasePool(connection: RelayConnection, poolId: string): void
  endReadiness(poolId: string): void
  forgetAllRefusals(): void
  /** Subscribes the wanted chats that now route to this connection. */
  restoreSubscriptions(connection: RelayConnection): void
  /** Queued and tracked envelopes follow a pool whose id changed. */
  moveEnvelopes(oldPoolId: string, newPoolId: string): void
}

/** The relay pools that the client knows, and which chat belongs to which. */
export class PoolRegistry {
  constructor(
    private readonly state: RouterState,
    private readonly calls: RegistryCalls,
  ) {}

  get isInitialized(): boolean {
    throw new Error('not built yet')
  }
  initialize(): Promise<void> {
    throw new Error('not built yet')
  }
  addPool(_pool: PoolConfig): Promise<void> {
    throw new Error('not built yet')
  }
  registerPool(_pool: PoolConfig): void {
    throw new Error('not built yet')
  }
  updatePool(_pool: PoolConfig, _previousId?: string): Promise<void> {
    throw new Error('not built yet')
  }
  removePool(_poolId: string): Promise<void> {
    throw new Error('not built yet')
  }
  getPools(): PoolConfig[] {
    throw new Error('not built yet')
  }
  getUserPools(): PoolConfig[] {
    throw new Error('not built yet')
  }
  getPool(_poolId: string): PoolConfig | undefined {
    throw new Error('not built yet')
  }
  getPoolBySlug(_slug: string): PoolConfig | undefined {
    throw new Error('not built yet')
  }
  getPoolForChat(_chatId: string): PoolConfig | undefined {
    throw new Error('not built yet')
  }
  getPoolIdForChat(_chatId: string): string | undefined {
    throw new Error('not built yet')
  }
  forgetChatRoute(_chatId: string): void {
    throw new Error('not built yet')
  }

  /** The pool is ready on this connection: a move to its address is done. */
  completeMove(_poolId: string, _connection: RelayConnection): void {
    throw new Error('not built yet')
  }
  /** The connection to this address is lost: moves there end without a new route. */
  abandonMoves(_url: string): void {
    throw new Error('not built yet')
  }
}
