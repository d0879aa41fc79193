import type { PoolConfig } from '@/storage/schema'
import type { ClientFrames } from './frames'
import type { RelayConnection, RouterState } from './router-state'

// Helpers for finding the connection that serves a pool and for sending frames on it.

/** Returns the first connected relay that serves the pool. The pool's traffic goes through it. */
export function connectionForPool(
  { connections, poolServers }: RouterState,
  poolId: string,
): RelayConnection | undefined {
  for (const serverId of poolServers.of(poolId)) {
    const connection = connections.get(serverId)
    if (connection?.status === 'connected' && connection.poolIds.includes(poolId)) return connection
  }
  return undefined
}

/** Whether an open or opening connection serves the pool or is about to authenticate it. */
export function hasLiveConnection({ connections }: RouterState, poolId: string): boolean {
  for (const { status, poolIds, pendingPoolAuth } of connections.values()) {
    if (status === 'disconnected' || status === 'failed') continue
    if (poolIds.includes(poolId) || pendingPoolAuth.has(poolId)) return true
  }
  return false
}

type OpenConnection = RelayConnection & { ws: WebSocket }

export const isOpen = (connection: RelayConnection | undefined): connection is OpenConnection =>
  connection?.ws?.readyState === 1

/** Sends a frame, or silently drops it if the socket is not open. */
export function sendFrame<Type extends keyof ClientFrames>(
  connection: RelayConnection,
  type: Type,
  payload: ClientFrames[Type],
): void {
  if (isOpen(connection)) connection.ws.send(JSON.stringify({ type, payload }))
}

/**
 * Returns the secret that authenticates a pool to a relay. A mailbox pool has none until its
 * private key is unlocked, and is skipped until then.
 */
export const poolSecret = ({ type, poolKey, vaultPrivateKey }: PoolConfig): string | undefined =>
  (type === 'vault' ? vaultPrivateKey : poolKey) || undefined
