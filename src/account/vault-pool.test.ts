import { beforeEach, expect, it } from 'vitest'
import { db } from '@/storage/database'
import type { LocalUserRow, PoolConfig } from '@/storage/schema'
import { accountVaultPool, adoptAccountVault, chatInPool } from './vault-pool'

const pool = (id: string, createdAt?: number, type: PoolConfig['type'] = 'vault') =>
  ({ id, slug: id, type, createdAt: new Date(createdAt ?? NaN) }) as PoolConfig

const owner = async () => (await db.localUsers.toArray())[0]!

beforeEach(async () => {
  await Promise.all([db.localUsers.clear(), db.pools.clear()])
  await db.createDefaultLocalUser()
  await db.pools.bulkAdd([pool('c', 5), pool('b', 5), pool('a'), pool('home', 1, 'regular')])
})

it.each<[string, Partial<LocalUserRow>, string | undefined]>([
  ['the recorded pool', { vaultPoolId: 'a' }, 'a'],
  ['no other when that one is gone', { vaultPoolId: 'gone' }, undefined],
  ['none when that is no vault', { vaultPoolId: 'home' }, undefined],
  ['the one with the storage chat', { syncChatId: 'a:sync:1' }, 'a'],
  ['else the oldest, the same on all devices', {}, 'b'],
])('is %s', async (_, fields, id) => {
  await db.localUsers.update((await owner()).id, fields)
  expect((await accountVaultPool())?.id).toBe(id)
  expect((await owner()).vaultPoolId).toBe(fields.vaultPoolId ?? id)
})

it('is adopted only by an account without one', async () => {
  await adoptAccountVault('c')
  await adoptAccountVault('a')
  expect((await accountVaultPool())?.id).toBe('c')
})

it('holds the chats that begin with its slug', () => {
  expect(chatInPool('ab:sync:1', pool('ab'))).toBe(true)
  expect(chatInPool('ab:sync:1', pool('a'))).toBe(false)
  expect(chatInPool(':sync:1', pool(''))).toBe(false)
})
