import type { PoolAuthFailure, RelayConnection, RouterState } from './router-state'

// The life of a pool. Only the functions below change these facts, and the components react to the
// events that they emit.
//
//   known ───▶ offered ───▶ authorised ───▶ ready
//                │  ▲            │            │
//                ▼  └─── lost ◀──┴────────────┘
//             refused
//
// known       The pool is in `state.poolConfigs`. `PoolRegistry` adds, changes and removes pools.
// offered     It is in a connection's `pendingPoolAuth`. `PeerNetwork` chooses the relays, and
//             `RelayConnections` offers them the pools whenever a socket opens.
// authorised  The relay has accepted our proof (`PoolAuth`), and the pool is in the connection's
//             `poolIds`. `Subscriptions` now subscribes to its chats there.
// ready       The relay has replied for each chat. `EnvelopeSender` sends what was waiting, and the
//             chat service catches up. The pool stays ready while any connection serves it.
// lost        The connection broke, or the relay withdrew the pool. Another relay that serves the
//             pool takes over; otherwise the pool is offered again when the connection is back.
// refused     The pool is in the connection's `refusedPoolIds`, until a later offer is accepted.

/** Asks for the pool to be authenticated on this connection, now or once it is open. */
export function offerPool(connection: RelayConnection, poolId: string): void {
  if (!connection.poolIds.includes(poolId)) connection.pendingPoolAuth.add(poolId)
}

export function withdrawOffer(connection: RelayConnection, poolId: string): void {
  connection.pendingPoolAuth.delete(poolId)
}

/** Called before a new socket is opened, on which each pool must be authenticated again. */
export function offerAllAgain(state: RouterState, connection: RelayConnection): void {
  unroutePools(state, connection)
  for (const poolId of connection.poolIds) connection.pendingPoolAuth.add(poolId)
  connection.poolIds = []
}

/** Stops routing the connection's pools to it. */
export function unroutePools({ poolServers }: RouterState, connection: RelayConnection): void {
  for (const poolId of connection.poolIds) poolServers.remove(poolId, connection.serverId)
}

export function authorisePool(
  state: RouterState,
  connection: RelayConnection,
  poolId: string,
): void {
  if (!connection.poolIds.includes(poolId)) connection.poolIds.push(poolId)
  connection.refusedPoolIds = without(connection.refusedPoolIds, poolId)
  connection.pendingPoolAuth.delete(poolId)
  state.poolServers.add(poolId, connection.serverId)
  console.log('[PoolRouter] Pool accepted:', poolId, connection.url)
  state.listeners.poolAuthorised.emit(connection, poolId)
}

export function refusePool(
  state: RouterState,
  connection: RelayConnection,
  poolId: string,
  reason: PoolAuthFailure,
): void {
  connection.pendingPoolAuth.delete(poolId)
  if (!connection.refusedPoolIds.includes(poolId)) connection.refusedPoolIds.push(poolId)
  if (connection.poolIds.includes(poolId)) losePool(state, connection, poolId)
  console.warn('[PoolRouter] Pool refused:', poolId, reason, connection.url)
  state.listeners.poolAuthFailed.emit(poolId, reason)
}

/** Removes every trace of the pool from a connection that is no longer to serve it. */
export function releasePool(state: RouterState, connection: RelayConnection, poolId: string): void {
  connection.refusedPoolIds = without(connection.refusedPoolIds, poolId)
  connection.pendingPoolAuth.delete(poolId)
  losePool(state, connection, poolId)
}

export function markReady({ poolReadySet }: RouterState, poolId: string): void {
  poolReadySet.add(poolId)
}

export function markNotReady({ poolReadySet }: RouterState, poolId: string): void {
  poolReadySet.delete(poolId)
}

function losePool(state: RouterState, connection: RelayConnection, poolId: string): void {
  connection.poolIds = without(connection.poolIds, poolId)
  state.poolServers.remove(poolId, connection.serverId)
  state.listeners.poolLost.emit(poolId)
}

const without = (ids: string[], id: string): string[] => ids.filter((each) => each !== id)
