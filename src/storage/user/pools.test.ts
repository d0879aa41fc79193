/*
 * Checks that a pool and its settings row, which share an id, are moved and deleted together, that
 * a stored sealed key outlives stale copies of the pool, and that old cached peers are dropped.
 * Each test starts with the pool `home` and one settings row for `local-1`.
 */
import { beforeEach, expect, it } from 'vitest'
import { ChatDatabase } from '../database'
import type { SealedKeyRecord } from '@/keys/rows'
import type { PoolConfig } from '../schema'

const home: PoolConfig = {
  id: 'home',
  slug: 'home',
  name: 'Home',
  serverUrl: 'wss://relay.example/ws',
  poolKey: 'secret',
  createdAt: new Date(1),
}

let count = 0
let db: ChatDatabase
beforeEach(async () => {
  db = new ChatDatabase(`pools-${++count}`)
  await db.savePool(home)
  await db.poolSettings.add({ id: 'home', localUserId: 'local-1', muted: true })
})

it('moves and deletes a pool together with its settings', async () => {
  await db.rekeyPool('home', { ...home, id: 'moved' })
  expect(await db.getAllPools()).toEqual([{ ...home, id: 'moved' }])
  expect(await db.getPoolBySlug('home')).toEqual(await db.getPool('moved'))
  expect(await db.poolSettings.toArray()).toEqual([
    { id: 'moved', localUserId: 'local-1', muted: true },
  ])
  expect(await db.getPoolSettings('moved', 'local-1')).toMatchObject({ muted: true })
  // The row exists under this id but belongs to another local user, so it is not returned.
  expect(await db.getPoolSettings('moved', 'local-2')).toBeUndefined()
  await db.deletePool('moved')
  expect([await db.pools.count(), await db.poolSettings.count()]).toEqual([0, 0])
})

it('keeps a key resealed by a password change when a stale copy of the pool is saved', async () => {
  const sealed = (data: string) => ({ data }) as SealedKeyRecord
  // Changes the row directly, as if the key had been resealed after the copy saved below was read.
  await db.pools.update('home', { sealed: sealed('new') })
  // `home` carries no `vaultPrivateKey`, so the stored key wins over the one passed in, while the
  // new name is still saved.
  await db.savePool({ ...home, name: 'Hut', sealed: sealed('old') })
  expect(await db.getPool('home')).toMatchObject({ name: 'Hut', sealed: { data: 'new' } })
  await db.rekeyPool('home', { ...home, id: 'moved' })
  expect(await db.getPool('moved')).toMatchObject({ sealed: { data: 'new' } })
})

it('deletes cached peers older than the maximum age', async () => {
  const now = Date.now()
  const peer = (serverId: string, age: number) => ({ serverId, cachedAt: now - age })
  await db.saveCachedPeers([peer('a', 50_000), peer('b', 5000), peer('c', 50_000)])
  // Replaces the row of `c`, whose age falls from 50 seconds to 1. With a limit of 20 seconds,
  // only `a` is deleted.
  await db.saveCachedPeers([peer('c', 1000)])
  expect(await db.clearStalePeers(20_000)).toBe(1)
  expect((await db.getCachedPeers()).map(({ serverId }) => serverId)).toEqual(['b', 'c'])
})
