/*
 * Takes one pool through repeated start-ups on the same test database, changing the stored row or
 * the stubbed configuration between calls to `loadPools`. Each step builds on the row left by the
 * one before, so their order matters.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { testClient } from '@test/support/relay/relay-client'
import { computePoolId } from '@/protocol/crypto/pool-proofs'
import { poolBackends } from '@/client/local/backends/pools'
import { recordPoolEvent } from './pool-audit'
import { loadPools } from './stored-pools'

afterEach(() => vi.unstubAllGlobals())

const offer = { name: 'Dev', slug: 'dev', key: 'first', serverUrl: 'ws://relay.example/ws' }
const configure = (defaultPool: object) => vi.stubGlobal('__KIV_CONFIG__', { defaultPool })
const OWN_RELAY = 'ws://own.example/ws'

it("keeps the user's edits of the configured pool until the configuration changes", async () => {
  const { db, router } = testClient()
  vi.spyOn(router, 'updatePool').mockImplementation((pool) => db.savePool(pool))
  const { updatePool } = poolBackends({ db, router })
  // Depends on slug and key alone, so it stays valid for both edits below.
  const pool = await computePoolId('dev', 'first')
  /** Edits the pool as the settings page does, which also records the edit. */
  const edit = async (changes: { name?: string; serverUrl?: string }) => {
    await updatePool!({ pool, ...changes })
    const event = { poolId: pool, slug: 'dev', event: 'user-edited', source: 'user' } as const
    await recordPoolEvent(event, db.poolAudit)
  }

  configure(offer)
  await loadPools(db)
  await edit({ name: 'Home', serverUrl: OWN_RELAY })
  expect(await loadPools(db)).toMatchObject([{ name: 'Home', serverUrl: OWN_RELAY }])
  // Loading again shows that the previous load left the edits in place.
  expect(await loadPools(db)).toMatchObject([{ name: 'Home', serverUrl: OWN_RELAY }])

  // The id is unchanged, but the address differs from the remembered offer, so the name "Home" is
  // overwritten too.
  configure({ ...offer, serverUrl: 'ws://next.example/ws' })
  expect(await loadPools(db)).toMatchObject([{ name: 'Dev', serverUrl: 'ws://next.example/ws' }])

  // A new name does not make the pool the user's own, so it still follows a change of its key.
  await edit({ name: 'Home' })
  // A new key gives a new id, so the stored pool is matched by its slug instead.
  configure({ ...offer, key: 'second' })
  expect(await loadPools(db)).toMatchObject([{ name: 'Dev', poolKey: 'second' }])
})
