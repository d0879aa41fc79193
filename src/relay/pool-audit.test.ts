/*
 * Checks the audit log against a database created for each test, passing `db.poolAudit` explicitly
 * so the default table stays untouched. The `record` helper writes events, which the tests read
 * back through `listPoolAudit` or `poolOwner`. Because `notePoolsSeen` also remembers ids in its
 * module, that memory is cleared along with the switch to a new database.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { testPool } from '@test/support/relay/relay-client'
import { ChatDatabase } from '@/storage/database'
import {
  AUDIT_LIMIT,
  configIdentity,
  configSight,
  listPoolAudit,
  notePoolsSeen,
  type PoolAuditEvent,
  poolOwner,
  recordPoolEvent,
  resetNotedPools,
} from './pool-audit'

let db: ChatDatabase

beforeEach(() => {
  db = new ChatDatabase(`audit-${Math.random()}`)
  resetNotedPools()
})
afterEach(() => db.delete())

const record = (event: PoolAuditEvent, slug = 'dev') =>
  recordPoolEvent({ poolId: `id of ${slug}`, slug, event, source: 'user' }, db.poolAudit)

it('keeps only the newest rows once the limit is reached', async () => {
  await db.poolAudit.bulkAdd(Array.from({ length: AUDIT_LIMIT }, () => ({ slug: 'old' })))
  await record('user-added')
  const rows = await listPoolAudit({}, db.poolAudit)
  expect(rows).toHaveLength(AUDIT_LIMIT)
  // The seeded rows take ids 1 to 500, so the new one gets 501. The surplus of one deletes row 1,
  // which leaves 2 as the oldest id.
  expect(rows[0]).toMatchObject({ id: AUDIT_LIMIT + 1, event: 'user-added', at: expect.any(Date) })
  expect(rows.at(-1)!.id).toBe(2)
  expect(await listPoolAudit({ poolId: 'id of dev' }, db.poolAudit)).toEqual([rows[0]])
})

it('warns instead of rejecting when the row cannot be written', async () => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => {})
  db.close()
  await record('user-added')
  expect(warn).toHaveBeenCalledOnce()
  warn.mockRestore()
  await db.open()
})

// `config-refused` and `user-removed` imply no owner and are skipped. In the fourth case the
// newest event is a refusal, so `user-edited` before it decides.
it.each<[string, PoolAuditEvent[]]>([
  ['unknown', []],
  ['unknown', ['config-refused', 'user-removed']],
  ['config', ['user-added', 'config-moved']],
  ['user', ['config-created', 'user-edited', 'config-refused']],
  ['user', ['config-confirmed', 'imported']],
])('poolOwner returns %j after the events %j', async (owner, events) => {
  for (const event of events) await record(event)
  // A newer event of another slug must not affect the owner of `dev`.
  await record('config-created', 'another')
  expect(await poolOwner('dev', db.poolAudit)).toBe(owner)
})

it('records the origin of a configured pool only once', async () => {
  const pools = [
    await testPool('ws://relay.example/ws', undefined, { origin: 'config' }),
    await testPool('ws://relay.example/ws', { slug: 'own', key: 'k' }, { origin: 'user' }),
  ]
  const siteConfig = configSight({ name: 'dev', key: 'dev-pool-key', serverUrl: 'relay.example' })
  await notePoolsSeen(pools, siteConfig, db.poolAudit)
  await notePoolsSeen(pools, siteConfig, db.poolAudit)
  // With the remembered ids gone, the third call has to find the existing row in the table to
  // avoid a duplicate.
  resetNotedPools()
  await notePoolsSeen(pools, siteConfig, db.poolAudit)
  expect(await listPoolAudit({}, db.poolAudit)).toMatchObject([
    { slug: 'dev', event: 'config-created', source: configIdentity(siteConfig), site: '' },
  ])
  expect(configIdentity(siteConfig)).toMatch(/^cfg:[0-9a-f]{16}$/)
})
