import type { PoolConfig } from '@/storage/schema'
import type { ClientFrames } from './frames'
import type { RelayConnection } from './router-state'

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
