/*
 * Checks which pool is taken for the account's vault, and that the choice is recorded on the
 * user's row. Each case starts with a new user and the same four pools.
 */
import { beforeEach, expect, it } from 'vitest'
import { db } from '@/storage/database'
import type { LocalUserRow, PoolConfig } from '@/storage/schema'
import { accountVaultPool, adoptAccountVault, chatInPool } from './vault-pool'

/**
 * Without a time, the date is invalid, which `byAge` treats as infinitely late.
 */
const pool = (id: string, createdAt?: number, type: PoolConfig['type'] = 'vault') =>
  ({ id, slug: id, type, createdAt: new Date(createdAt ?? NaN) }) as PoolConfig

const owner = async () => (await db.localUsers.toArray())[0]!

beforeEach(async () => {
  await Promise.all([db.localUsers.clear(), db.pools.clear()])
  await db.createDefaultLocalUser()
  // 'home' is the oldest but no vault. 'b' and 'c' tie at 5, so the id decides for 'b'.
  await db.pools.bulkAdd([pool('c', 5), pool('b', 5), pool('a'), pool('home', 1, 'regular')])
})

it.each<[string, Partial<LocalUserRow>, string | undefined]>([
  ['the recorded pool', { vaultPoolId: 'a' }, 'a'],
  ['undefined if the recorded pool is gone', { vaultPoolId: 'gone' }, undefined],
  ['undefined if the recorded pool is not a vault', { vaultPoolId: 'home' }, undefined],
  ['the pool of the storage chat', { syncChatId: 'a:sync:1' }, 'a'],
  ['the oldest vault otherwise, with ties broken by id', {}, 'b'],
])('accountVaultPool returns %s', async (_, fields, id) => {
  await db.localUsers.update((await owner()).id, fields)
  expect((await accountVaultPool())?.id).toBe(id)
  // A recorded id stays as it is, even if its pool is gone; otherwise the pool that was found is
  // recorded.
  expect((await owner()).vaultPoolId).toBe(fields.vaultPoolId ?? id)
})

it('adopts a vault pool only if the account has none yet', async () => {
  await adoptAccountVault('c')
  await adoptAccountVault('a')
  expect((await accountVaultPool())?.id).toBe('c')
})

it('matches a chat to a pool by the slug that prefixes its id', () => {
  expect(chatInPool('ab:sync:1', pool('ab'))).toBe(true)
  // The colon belongs to the prefix, so 'a' does not match 'ab:'.
  expect(chatInPool('ab:sync:1', pool('a'))).toBe(false)
  expect(chatInPool(':sync:1', pool(''))).toBe(false)
})
