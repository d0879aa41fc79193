import type { PoolConfig } from '@/storage/schema'
import type { ClientFrames } from './frames'
import type { RelayConnection, RouterState } from './state'

// Which connection carries a pool, and whether it takes messages.

/** The first connected server of the pool. While there is one, a ready pool stays ready. */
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

/** Whether a connection that is up, or on its way, serves the pool or will ask to. */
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

/** Sends a frame; silently nothing while the socket is not open. */
export function sendFrame<Type extends keyof ClientFrames>(
  connection: RelayConnection,
  type: Type,
  payload: ClientFrames[Type],
): void {
  if (isOpen(connection)) connection.ws.send(JSON.stringify({ type, payload }))
}

/**
 * What proves a pool to a relay. A mailbox pool has none until its owner has opened the key; until
 * then the pool is left out everywhere.
 */
export const poolSecret = ({ type, poolKey, vaultPrivateKey }: PoolConfig): string | undefined =>
  (type === 'vault' ? vaultPrivateKey : poolKey) || undefined
