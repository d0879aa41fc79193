/*
 * Runs the router's pool authentication against a test relay whose rules alter, delay, drop or
 * replace chosen frames. Most tests register pools through `clientOf`, open a connection and then
 * watch the ready pools and the collected failures. Rules must be in place before the frame they
 * target is sent, so several tests finish one round first and add the rule for the next.
 */
import { expect, test } from 'vitest'
import { DEVELOPMENT_POOL } from '@dev/relay/pool'
import {
  addressFor,
  connectedClient,
  testClient,
  testEnvelope,
  testPool,
  testRelay,
} from '@test/support/relay/relay-client'
import type { PoolConfig } from '@/storage/schema'

const CHAT = 'dev:general'
const STRANGE = { slug: 'strange', key: 'key' }

/** Creates a router with the given pools registered, and collects its authentication failures. */
function clientOf(pools: PoolConfig[], poolAuthTimeout?: number) {
  // The key is left out when no timeout is given, so `testClient` never receives an explicit
  // `undefined`.
  const { router } = testClient({ ...(poolAuthTimeout && { poolAuthTimeout }) })
  const failures: string[][] = []
  router.onPoolAuthFailed((poolId, reason) => failures.push([poolId, reason]))
  for (const pool of pools) router.registerPool(pool)
  return { router, failures }
}

test.each([
  ['refuses the other pool', 'rejected'],
  ['gives no result for the other pool', 'unknown-pool'],
])('serves the known pool when the relay %s', async (_, reason) => {
  const relay = await testRelay()
  const [known, strange] = [await testPool(relay.url), await testPool(relay.url, STRANGE)]
  // This result omits the strange pool. A pool that got no challenge is in the round's `unknown`
  // set, so the known pool's result is enough to end the round and the strange one is refused as
  // `unknown-pool`. An explicit `false` gives `rejected` instead.
  if (reason === 'unknown-pool')
    relay.rule({ type: 'pool_authorized' }, { set: { results: { [known.id]: true } } })
  const { router, failures } = clientOf([known, strange])
  const opening = router.connectToServer(relay.url, [known.id, strange.id])
  // Sent while the round is still running, so the envelope has to wait for the pool's verdict and
  // then fail with its reason.
  const waiting = router.sendTransportEnvelopeTracked(testEnvelope('strange:chat'))
  await expect(waiting).rejects.toThrow(`Not connected: pool ${strange.id.slice(0, 16)}… ${reason}`)
  await opening
  await expect.poll(() => router.getReadyPoolIds()).toEqual([known.id])
  expect(failures).toEqual([[strange.id, reason]])
  await router.sendTransportEnvelopeTracked(testEnvelope(CHAT))
})

test('reports a pool as unknown when its result times out, but accepts a late result', async () => {
  const relay = await testRelay({ pools: [DEVELOPMENT_POOL, STRANGE] })
  const [known, late] = [await testPool(relay.url), await testPool(relay.url, STRANGE)]
  // The relay has both pools, but its result covers one. The late pool was challenged and stays
  // open until the 500 ms limit, when the round keeps the accepted pool and refuses the other.
  relay.rule({ type: 'pool_authorized' }, { set: { results: { [known.id]: true } } })
  const { router, failures } = clientOf([known, late], 500)
  // On a busy machine the first round may time out with no result at all; the router then retries.
  router.connectToServer(addressFor(relay, 'anna'), [known.id, late.id]).catch(() => {})
  await expect.poll(() => failures).toEqual([[late.id, 'unknown-pool']])
  // The late pool is still among those asked for on this socket, so its result counts although the
  // round has been settled.
  relay.client('anna').send({ type: 'pool_authorized', payload: { results: { [late.id]: true } } })
  await expect.poll(() => router.getReadyPoolIds()).toEqual([known.id, late.id])
})

test('still answers a challenge that arrives after the caller has timed out', async () => {
  const relay = await testRelay({ pools: [DEVELOPMENT_POOL, STRANGE] })
  const [first, late] = [await testPool(relay.url), await testPool(relay.url, STRANGE)]
  const { router } = clientOf([first, late], 500)
  router.connectToServer(relay.url, [first.id]).catch(() => {})
  await expect.poll(() => router.getReadyPoolIds()).toEqual([first.id])
  // The delay outlasts the 500 ms limit. The first pool was accepted in an earlier round, so this
  // one has no accepted pool and rejects. It stays stored with its secrets, which lets the
  // challenge be answered when it finally comes.
  relay.rule({ type: 'pool_challenge' }, { delay: 1000 })
  const joining = router.connectToServer(relay.url, [late.id])
  await expect(joining).rejects.toThrow('Pool auth timeout')
  await expect.poll(() => router.getReadyPoolIds()).toEqual([first.id, late.id])
})

test('authenticates a pool again after reconnecting if the connection drops mid-round', async () => {
  const relay = await testRelay({ pools: [DEVELOPMENT_POOL, STRANGE] })
  const { router } = await connectedClient(relay, 'anna')
  const late = await testPool(addressFor(relay, 'anna'), STRANGE)
  router.registerPool(late)
  // Losing the challenge keeps the round from completing before the cut. The rule applies once, so
  // the round after the reconnect gets its challenge.
  relay.rule({ type: 'pool_challenge', times: 1 }, 'drop')
  const joining = router.connectToServer(late.serverUrl, [late.id])
  relay.client('anna').cut({ abrupt: true })
  await expect(joining).rejects.toThrow('Connection not available')
  await expect.poll(() => router.getReadyPoolIds()).toContain(late.id)
})

test('does not retry a relay that knows none of the pools until a new pool is added', async () => {
  const relay = await testRelay()
  const pool = await testPool(relay.url, STRANGE)
  const { router } = clientOf([pool])
  const opening = router.connectToServer(relay.url, [pool.id])
  await expect(opening).rejects.toThrow('server returned no challenges')
  // A refusal of every pool leaves the connection failed with no timer pending, unlike a timeout,
  // after which the relay is retried.
  expect(router.getConnections()).toMatchObject([{ status: 'failed', reconnectTimer: undefined }])
  const known = await testPool(relay.url)
  router.registerPool(known)
  await router.attachUnservedPools()
  await expect.poll(() => router.getReadyPoolIds()).toEqual([known.id])
})

test('refuses to sign a challenge crafted to yield a proof for another relay', async () => {
  const relay = await testRelay()
  const pool = await testPool(relay.url)
  // The NUL separators give the challenge the shape of a message that already names a host.
  // Creating the proof throws, so the pool counts as unproved and is refused locally.
  const challenges = { [pool.id]: 'context\0other.relay\0challenge' }
  relay.rule(
    { type: 'pool_challenge' },
    { instead: { type: 'pool_challenge', payload: { challenges } } },
  )
  const { router, failures } = clientOf([pool])
  await expect(router.connectToServer(relay.url, [pool.id])).rejects.toThrow('rejected')
  expect(failures).toEqual([[pool.id, 'rejected']])
  // With no proof for any challenged pool, the router skips the `pool_proof` frame altogether.
  expect(relay.frames.some(({ type }) => type === 'pool_proof')).toBe(false)
  await router.removePool(pool.id)
  expect(router.getConnections()).toEqual([])
})

test('re-authenticates once after a refused subscription, then gives up', async () => {
  const relay = await testRelay()
  const { router } = await connectedClient(relay, 'anna')
  const [pool] = router.getPools()
  const [connection] = router.getConnections()
  // The relay drops its authorisation while the client still lists the pool as ready, so this
  // subscription succeeds only after another round.
  relay.client('anna').withdraw(pool!.id)
  router.subscribe(CHAT)
  await expect.poll(() => router.isSubscribed(CHAT)).toBe(true)

  const refusal = { type: 'error', payload: { code: 'pool_auth_required', chatId: 'dev:closed' } }
  // Without a `times` limit the refusal also meets the attempt that follows re-authentication,
  // which is what makes the router give up.
  relay.rule({ type: 'subscribed', chat: 'dev:closed' }, { instead: refusal })
  router.subscribe('dev:closed')
  await expect
    .poll(() => router.getDiagnostics().rejectedSubscriptions)
    .toEqual([{ chatId: 'dev:closed', poolId: pool!.id, reason: 'subscription-refused' }])
  // Neither another `subscribe` nor a fresh round may send the refused chat again. Waiting for
  // `dev:last` gives any such frame time to reach the relay before the count.
  router.subscribe('dev:closed')
  await router.authenticatePools(connection!.serverId, [pool!.id])
  router.subscribe('dev:last')
  await expect.poll(() => router.isSubscribed('dev:last')).toBe(true)
  const asked = relay.frames.filter(({ dir, chat }) => dir === 'in' && chat === 'dev:closed')
  // One request before re-authentication and one after it.
  expect(asked).toHaveLength(2)
  expect(router.getConnections()).toEqual([connection])
  expect(connection!.status).toBe('connected')
})
