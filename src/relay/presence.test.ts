/*
 * Connects one client to three test relays and reads the keys of the pings that reach them. Two
 * relays serve the watched pool and the third serves another one. A fake store hands out the
 * presence fields and remembers which connection got the watch list, so moving the pool's traffic
 * from one relay to the other shows up as a second sending of that list.
 */
import { expect, test } from 'vitest'
import { addressFor, testClient, testPool, testRelay } from '@test/support/relay/relay-client'
import type { Presence, PresenceLink, PresenceMode } from './ports'

const WATCHED = ['a'.repeat(16)]
const OWN = 'b'.repeat(16)

/** A fake presence store that announces and watches users in a single pool. */
class TestPresence implements Presence {
  poolId = ''
  /** Id of the connection that last received the full watch list. */
  told = ''
  readonly chunks: string[][] = []
  readonly updates: unknown[][] = []

  getPingPayload(_: PresenceMode, link: PresenceLink) {
    // Without fields the ping goes out with an empty pool and no hash, which the test sees as "p
    // t1".
    if (link.poolId !== this.poolId) return undefined
    const payload = { p: this.poolId, h: OWN }
    if (!link.carries || this.told === link.id) return payload
    // Keeping the connection's id, not just a flag, makes the list go out again once another
    // connection carries the pool.
    this.told = link.id
    return { ...payload, w: WATCHED }
  }
  processChunk(on: string[], _: number, link: PresenceLink) {
    if (link.carries) this.chunks.push(on)
  }
  applyUpdate = (...update: unknown[]) => void this.updates.push(update)
  forgetOnline = () => {}
  markWatchListDirty = () => {}
}

test("sends presence only to its pool's relays, and the watch list only to the active one", async () => {
  const first = await testRelay()
  const second = await testRelay({ beside: first.url })
  const strange = await testRelay({ pools: [{ slug: 'strange', key: 'k' }] })
  const presence = new TestPresence()
  let mode: PresenceMode = 'full'
  const { router } = testClient({ reconnectDelay: 600_000 }, { presence, presenceMode: () => mode })
  const pool = await testPool(addressFor(first, 'anna'))
  const other = await testPool(addressFor(strange, 'anna'), { slug: 'strange', key: 'k' })
  presence.poolId = pool.id
  for (const one of [pool, other]) router.registerPool(one)
  for (const relay of [first, second])
    await router.connectToServer(addressFor(relay, 'anna'), [pool.id])
  await router.connectToServer(other.serverUrl, [other.id])
  router.refreshPresence()
  await expect.poll(() => presence.chunks.length).toBe(2)

  // Keys come in insertion order, so "p h w t1" relies on `t1` being added after the store's
  // fields.
  const pingsTo = (relay: typeof first) =>
    relay.frames
      .filter(({ type }) => type === 'ping')
      .map(({ text }) => Object.keys((JSON.parse(text) as { payload: object }).payload).join(' '))
  await expect.poll(() => pingsTo(strange)).toEqual(['p t1', 'p t1'])
  expect([pingsTo(first), pingsTo(second)]).toEqual([
    ['p h w t1', 'p h t1'],
    ['p h t1', 'p h t1'],
  ])

  first.client('anna').cut({ abrupt: true, outMs: 600_000 })
  await expect
    .poll(() => router.getConnectionForPool(pool.id)?.url)
    .toMatch(second.url.slice(0, 20))
  // `told` still names the first connection here, so the second one gets the list with this ping.
  router.refreshPresence()
  await expect.poll(() => pingsTo(second).at(-1)).toBe('p h w t1')

  mode = 'economy'
  router.refreshPresence()
  await expect.poll(() => pingsTo(second).at(-1)).toBe('p t1')
})
