/*
 * Connects two complete clients to local relays and checks that duplicate deliveries are removed.
 * Each client has its own database, router and connection manager, and collects the envelopes its
 * router reports. One client is joined to a second relay as well, and a relay rule adds further
 * copies, so an envelope can arrive by several routes.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { DEVELOPMENT_POOL } from '@dev/relay/pool'
import type { TransportEnvelope } from '@/protocol/types'
import { ConnectionManager } from '@/relay/connection-manager'
import { PoolRouter } from '@/relay/router'
import { ChatDatabase } from '@/storage/database'
import { startRelay } from './support/relay'

const CHAT = 'dev:general'

/** Starts a client that takes its pool from the runtime configuration. */
async function startClient() {
  // A random name keeps the two clients in this page from sharing stored state.
  const db = new ChatDatabase(`client-${Math.random()}`)
  const router = new PoolRouter({}, { db })
  const manager = new ConnectionManager(router)
  onTestFinished(async () => {
    manager.destroy()
    await db.delete()
  })
  const heard: TransportEnvelope[] = []
  // Listening starts before the connection is opened, so no early envelope is missed.
  router.onV3Envelope((envelope) => heard.push(envelope))
  await manager.initialize()
  router.subscribe(CHAT)
  await expect.poll(() => router.isSubscribed(CHAT)).toBe(true)
  await expect.poll(() => router.getReadyPoolIds()).toHaveLength(1)
  return { router, heard }
}

const envelopeOf = (id: string): TransportEnvelope => ({ v: 3, id, c: CHAT, ts: 1, e: 'e' })

test('two clients connect to the configured pool and receive each envelope exactly once', async () => {
  const relay = await startRelay()
  const second = await startRelay({ beside: relay.url })
  const { slug, key } = DEVELOPMENT_POOL
  // The configuration has to be in place before startClient, whose manager takes the relay address
  // and pool from it.
  vi.stubGlobal('__KIV_CONFIG__', {
    defaultServerUrl: relay.url,
    defaultPool: { name: 'Dev', slug, key, serverUrl: relay.url },
  })
  onTestFinished(() => void vi.unstubAllGlobals())
  const [anna, boris] = [await startClient(), await startClient()]
  expect(anna.router.getPools()).toMatchObject([{ slug, name: 'Dev', origin: 'config' }])

  await boris.router.connectToServer(second.url, boris.router.getReadyPoolIds())
  await expect.poll(() => boris.router.servingForChat(CHAT)).toHaveLength(2)
  await relay.rule({ type: 'envelope' }, 'twice')

  // Anna's sends are awaited before Boris sends, so his envelope comes last. Both lists must match
  // in order and without repeats, and each sender also hears its own envelopes.
  const ids = Array.from({ length: 20 }, (_, index) => `from-anna-${index}`)
  await Promise.all(ids.map((id) => anna.router.sendTransportEnvelopeTracked(envelopeOf(id))))
  await boris.router.sendTransportEnvelopeTracked(envelopeOf('from-boris'))
  for (const { heard } of [anna, boris])
    await expect.poll(() => heard.map(({ id }) => id)).toEqual([...ids, 'from-boris'])
  await relay.stop()
  await second.stop()
})
