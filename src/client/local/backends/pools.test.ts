/*
 * Checks pool edits at two levels. The first test calls `editedPoolRecord` directly with a table
 * of edits and a simple id function. The second sends commands through a `LocalClient` to
 * `poolBackends` with a test database and router, where only the connection attempt is mocked, and
 * follows one pool from being added to being removed, with the refused commands in between.
 */
import { expect, test, vi } from 'vitest'
import { computePoolId } from '@/protocol/crypto/pool-proofs'
import { PoolSlugTakenError } from '@/relay/pool-registry'
import type { PoolConfig } from '@/storage/schema'
import { testClient } from '@test/support/relay/relay-client'
import { LocalClient } from '../local-client'
import { editedPoolRecord, poolBackends } from './pools'
import { until } from '@test/support/until'

/**
 * The id differs from what `idOf` gives for this slug and key, and the origin is not "user", so a
 * needless change of either shows up in the comparison.
 */
const pool: PoolConfig = {
  id: 'old',
  slug: 'dev',
  name: 'Dev',
  serverUrl: 'ws://a',
  poolKey: 'secret',
  icon: 'x',
  origin: 'config',
  createdAt: new Date(1),
}
/**
 * Keeps new ids readable: slug "lab" with the unchanged key gives "lab/secret", while an id that
 * was not computed again stays "old".
 */
const idOf = async (slug: string, key: string) => `${slug}/${key}`

// Each case pairs an edit with the whole expected result. Blank text keeps the stored value, and a
// missing `oldId` means that the id has not changed.
test('editing a pool changes its id only for a new key or slug, and its origin only for a new key or URL', async () => {
  const cases: [Parameters<typeof editedPoolRecord>[1], object][] = [
    [{ name: ' New ' }, { record: { ...pool, name: 'New' } }],
    [{ name: ' ', slug: '', serverUrl: ' ', key: '' }, { record: pool }],
    [{ serverUrl: 'ws://b' }, { record: { ...pool, serverUrl: 'ws://b', origin: 'user' } }],
    [
      { key: 'other' },
      { record: { ...pool, id: 'dev/other', poolKey: 'other', origin: 'user' }, oldId: 'old' },
    ],
    [{ slug: ' lab ' }, { record: { ...pool, id: 'lab/secret', slug: 'lab' }, oldId: 'old' }],
    [{ icon: undefined, color: 'red' }, { record: { ...pool, color: 'red' } }],
  ]
  for (const [params, edited] of cases)
    expect(await editedPoolRecord(pool, params, idOf)).toEqual(edited)
  // Unlike `undefined`, an empty icon gets past `??` and replaces "x", and then the conditional
  // spread drops the field. `toEqual` takes a field set to undefined for a missing one, hence the
  // stricter check.
  expect((await editedPoolRecord(pool, { icon: '' }, idOf)).record).not.toHaveProperty('icon')
})

test('adds a pool while its relay is down, and refuses invalid pool commands with a message', async () => {
  const failed = vi.spyOn(console, 'error').mockImplementation(() => {})
  const { db, router } = testClient()
  await router.initialize()
  // Simulate an unreachable relay: the connection attempt never settles.
  const connect = vi.spyOn(router, 'connectToServer').mockReturnValueOnce(new Promise(() => {}))
  const commands = poolBackends({ db, router })
  const client = new LocalClient({ commands })
  const fields = { name: ' Lab ', slug: 'lab', serverUrl: 'ws://127.0.0.1:9', key: 'secret' }
  const id = await computePoolId('lab', 'secret')
  // The answer arrives although the connection never settles, because the command waits for the
  // pool to be stored and not for the relay.
  expect(await client.command('pool.add', fields)).toEqual({ ok: true, value: { pool: id } })
  expect(await db.getPool(id)).toMatchObject({ name: 'Lab', origin: 'user', poolKey: 'secret' })
  expect(connect).toHaveBeenCalledWith(fields.serverUrl, [id])
  expect(await client.command('pool.key', { pool: id })).toMatchObject({ value: { key: 'secret' } })

  const refused = (message: string) => ({ ok: false, code: 'internal', message })
  // The promise that never settles was used up by the first pool, so later connection attempts
  // fail.
  connect.mockRejectedValue(new Error('away'))
  expect(await client.command('pool.add', { ...fields, key: 'other' })).toEqual(
    refused(new PoolSlugTakenError('lab', 'Lab').message),
  )
  const vault = { ...pool, id: 'box', slug: 'box', type: 'vault' } as const
  await db.savePool(vault)
  // Taken after the vault is saved, so that the comparison below shows that the refused commands
  // changed no pool.
  const before = await db.getAllPools()
  for (const [answer, text] of [
    [
      client.command('pool.update', { pool: 'box', name: 'Mine' }),
      'Личный ящик не настраивают: право в нём доказывается подписью',
    ],
    [
      client.command('pool.remove', { pool: 'box' }),
      'Личный ящик не убирают: в нём живёт состояние учётки',
    ],
    [client.command('pool.key', { pool: 'none' }), 'Пула с таким идентификатором нет'],
    [client.command('pool.update', { pool: 'none' }), 'Пула с таким идентификатором нет'],
  ] as const)
    expect(await answer).toEqual(refused(text))
  expect(await db.getAllPools()).toEqual(before)

  // This slug is free, so the pool is stored and its failed connection ends up in the log. The
  // command does not wait for that, so the log is polled.
  await client.command('pool.add', { ...fields, slug: 'far' })
  await until(() =>
    expect(failed).toHaveBeenCalledWith('[pools] Новый пул не подключился:', expect.any(Error)),
  )
  expect(await client.command('pool.remove', { pool: id })).toEqual({
    ok: true,
    value: { pool: id },
  })
  expect(await db.getPool(id)).toBeUndefined()
})
