import { logError } from '@/base/errors'
import { computePoolId } from '@/protocol/crypto/pool-proofs'
import type { PoolRouter } from '@/relay/router'
import type { ChatDatabase } from '@/storage/database'
import type { PoolConfig } from '@/storage/schema'
import type { CommandParams } from '../../contract/types'

export interface PoolBackendDeps {
  db: Pick<ChatDatabase, 'getPool'>
  router: Pick<PoolRouter, 'addPool' | 'updatePool' | 'removePool' | 'connectToServer'>
}

/** Implements the pool commands in the page. */
export const poolBackends = (places: PoolBackendDeps) => ({
  /** Returns the pool id, as does `updatePool`. */
  addPool: (params: CommandParams['pool.add']) => poolAddBackend(places, params),
  updatePool: (params: CommandParams['pool.update']) => poolUpdateBackend(places, params),
  removePool: (params: CommandParams['pool.remove']) => poolRemoveBackend(places, params),
  poolKey: (params: CommandParams['pool.key']) => poolKeyBackend(places, params),
})

/**
 * Returns the pool id once the pool is stored, without waiting for its relay, which may be down.
 */
async function poolAddBackend(
  { router }: PoolBackendDeps,
  { name, slug, serverUrl, key, icon, color }: CommandParams['pool.add'],
): Promise<string> {
  const id = await computePoolId(slug, key)
  await router.addPool({
    id,
    slug,
    name: name.trim(),
    serverUrl,
    poolKey: key,
    ...(icon && { icon }),
    ...(color && { color }),
    origin: 'user',
    createdAt: new Date(),
  })
  router.connectToServer(serverUrl, [id]).catch(logError('[pools] Новый пул не подключился:'))
  return id
}

async function poolUpdateBackend(
  { db, router }: PoolBackendDeps,
  params: CommandParams['pool.update'],
): Promise<string> {
  const current = await storedPool(db, params.pool)
  if (current.type === 'vault')
    throw new Error('Личный ящик не настраивают: право в нём доказывается подписью')
  const { record, oldId } = await editedPoolRecord(current, params)
  // The clock of another device may have been ahead.
  if (record.name !== current.name)
    record.renamedAt = Math.max(Date.now(), (current.renamedAt ?? 0) + 1)
  await router.updatePool(record, oldId)
  return record.id
}

/**
 * Applies an edit to a pool record. Also returns `oldId` if a new key or slug changed the pool's
 * id.
 */
export async function editedPoolRecord(
  current: PoolConfig,
  params: Omit<CommandParams['pool.update'], 'pool'>,
  idOf = computePoolId,
): Promise<{ record: PoolConfig; oldId?: string }> {
  const { icon: oldIcon, color: oldColor, ...kept } = current
  // The edit form sends an empty key if it could not load the current one.
  const poolKey = params.key || current.poolKey
  const slug = params.slug?.trim() || current.slug
  const serverUrl = params.serverUrl?.trim() || current.serverUrl
  const isKeyNew = poolKey !== current.poolKey
  const id = isKeyNew || slug !== current.slug ? await idOf(slug, poolKey) : current.id
  const icon = params.icon ?? oldIcon
  const color = params.color ?? oldColor
  const record: PoolConfig = {
    ...kept,
    id,
    slug,
    name: params.name?.trim() || current.name,
    serverUrl,
    poolKey,
    ...(icon && { icon }),
    ...(color && { color }),
    ...((isKeyNew || serverUrl !== current.serverUrl) && { origin: 'user' }),
  }
  return id === current.id ? { record } : { record, oldId: current.id }
}

async function poolRemoveBackend(
  { db, router }: PoolBackendDeps,
  { pool }: CommandParams['pool.remove'],
): Promise<void> {
  if ((await db.getPool(pool))?.type === 'vault')
    throw new Error('Личный ящик не убирают: в нём живёт состояние учётки')
  await router.removePool(pool)
}

const poolKeyBackend = async (
  { db }: PoolBackendDeps,
  { pool }: CommandParams['pool.key'],
): Promise<string> => (await storedPool(db, pool)).poolKey

async function storedPool(db: PoolBackendDeps['db'], id: string): Promise<PoolConfig> {
  const pool = await db.getPool(id)
  if (!pool) throw new Error('Пула с таким идентификатором нет')
  return pool
}
