import { isVaultChatId } from '@/protocol/crypto/vault-keys'
import type { PoolConfig } from '@/storage/schema'
import type { RelayConnection, RouterState } from './router-state'

// Finds the pool of a chat, and the connection that carries the traffic of a pool or chat.

/**
 * Finds a chat's pool by the prefix of the chat id: the pool's slug, or its name for older chats.
 */
export function poolIdForChat(state: RouterState, chatId: string): string | undefined {
  const known = state.routes.get(chatId)
  if (known !== undefined) return known
  const end = chatId.indexOf(':')
  if (end < 0) return undefined
  const prefix = chatId.slice(0, end)
  const found = (onlyPool(state, 'slug', prefix) ?? onlyPool(state, 'name', prefix))?.id
  if (found !== undefined) state.routes.set(chatId, found)
  return found
}

/** Returns the one pool with this slug or name. Returns undefined if several pools have it. */
export function onlyPool(
  { poolConfigs }: RouterState,
  member: 'slug' | 'name',
  text: string,
): PoolConfig | undefined {
  const [found, another] = [...poolConfigs.values()].filter((pool) => pool[member] === text)
  if (!another) return found
  console.error(`[PoolRouter] Ambiguous chat address: several pools have the ${member} "${text}"`)
  return undefined
}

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

/**
 * Returns all connections that carry the pool's traffic. That is one, except for a mailbox whose devices may be
 * at different relays.
 */
export function connectionsForPool(state: RouterState, poolId: string): RelayConnection[] {
  const first = connectionForPool(state, poolId)
  if (!first) return []
  if (state.poolConfigs.get(poolId)?.type !== 'vault') return [first]
  const serving = [...state.connections.values()].filter(
    ({ status, poolIds }) => status === 'connected' && poolIds.includes(poolId),
  )
  return [first, ...serving.filter((connection) => connection !== first)]
}

export function connectionForChat(state: RouterState, chatId: string): RelayConnection | undefined {
  const poolId = poolIdForChat(state, chatId)
  if (poolId) return connectionForPool(state, poolId)
  if (!isVaultChatId(chatId)) return undefined
  // Any relay accepts a knock for any mailbox. But one that serves only our own mailbox may be its former
  // relay, where nobody else is.
  const connected = [...state.connections.values()].filter(({ status }) => status === 'connected')
  const isVault = (poolId: string) => state.poolConfigs.get(poolId)?.type === 'vault'
  return connected.find(({ poolIds }) => !poolIds.every(isVault)) ?? connected[0]
}

/**
 * Returns the connections that the user's chats need. The former relay of a mailbox is none of them, because only
 * other devices of the account may still be there.
 */
export function connectionsInUse({ connections, poolConfigs }: RouterState): RelayConnection[] {
  const pools = [...poolConfigs.values()]
  const isFormer = (url: string) =>
    pools.some(({ formerUrls }) => formerUrls?.includes(url)) &&
    !pools.some(({ serverUrl }) => serverUrl === url)
  const isRegular = (poolId: string) => poolConfigs.get(poolId)?.type !== 'vault'
  return [...connections.values()].filter(
    ({ url, poolIds }) => !isFormer(url) || poolIds.some(isRegular),
  )
}

export function connectionsForChat(state: RouterState, chatId: string): RelayConnection[] {
  const poolId = poolIdForChat(state, chatId)
  if (poolId) return connectionsForPool(state, poolId)
  const knocking = connectionForChat(state, chatId)
  return knocking ? [knocking] : []
}

/** Whether an open or opening connection serves the pool or is about to authenticate it. */
export function hasLiveConnection({ connections }: RouterState, poolId: string): boolean {
  for (const { status, poolIds, pendingPoolAuth } of connections.values()) {
    if (status === 'disconnected' || status === 'failed') continue
    if (poolIds.includes(poolId) || pendingPoolAuth.has(poolId)) return true
  }
  return false
}
