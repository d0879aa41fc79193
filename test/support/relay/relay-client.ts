import { onTestFinished, vi } from 'vitest'
import type { Pool } from '@dev/relay/pool'
import { startRelay, type Relay, type RelayOptions } from '@dev/relay/relay'
import { storedPool } from '@dev/relay/stored-pool'
import type { TransportEnvelope } from '@/protocol/types'
import { relayPorts, type RelayPorts } from '@/relay/ports'
import { PoolRouter } from '@/relay/router'
import type { PoolRouterConfig } from '@/relay/router-state'
import { ChatDatabase } from '@/storage/database'
import type { PoolConfig } from '@/storage/schema'
import { PageFuse } from '../page-fuse'

/** Starts a relay that is stopped when the test ends. */
export async function testRelay(options?: RelayOptions): Promise<Relay> {
  const relay = await startRelay(options)
  onTestFinished(() => relay.stop())
  return relay
}

export interface TestClient {
  router: PoolRouter
  db: ChatDatabase
  /** Every envelope that the router delivered to its listeners. */
  heard: TransportEnvelope[]
  fuse: PageFuse
}

export function silenceLog(): void {
  for (const level of ['debug', 'log', 'warn', 'error'] as const)
    vi.spyOn(console, level).mockImplementation(() => {})
}

/**
 * Creates a router with its own database, both cleaned up when the test ends. Silences the console.
 */
export function testClient(
  config: Partial<PoolRouterConfig> = {},
  ports: Partial<RelayPorts> = {},
  shared?: ChatDatabase,
): TestClient {
  silenceLog()
  const db = shared ?? new ChatDatabase(`client-${Math.random()}`)
  const router = new PoolRouter(
    // Long timeouts, because the relay may be slow on a busy machine.
    {
      reconnectDelay: 20,
      ackTimeout: 600_000,
      answerTimeout: 600_000,
      headStart: 600_000,
      ...config,
    },
    { db, ports: relayPorts.create(ports) },
  )
  const fuse = new PageFuse(db, router.halt)
  const heard: TransportEnvelope[] = []
  router.onV3Envelope((envelope) => heard.push(envelope))
  onTestFinished(async () => {
    router.halt()
    if (shared) shared.close()
    else await db.delete()
    vi.restoreAllMocks()
  })
  return { router, db, heard, fuse }
}

/** Returns a relay URL that identifies the connecting client by name. */
export const addressFor = (relay: Relay, name: string): string =>
  relay.url.replace(/\/ws$/, `/${name}/ws`)

export const testPool = async (
  serverUrl: string,
  pool?: Pool,
  rest: Partial<PoolConfig> = {},
): Promise<PoolConfig> => ({ ...(await storedPool(serverUrl, pool)), ...rest })

/** Creates a client and waits until it is connected and its pool is ready. */
export async function connectedClient(
  relay: Relay,
  name: string,
  config?: Partial<PoolRouterConfig>,
  shared?: ChatDatabase,
): Promise<TestClient> {
  const client = testClient(config, {}, shared)
  await client.router.initialize()
  const pool = await testPool(addressFor(relay, name))
  await client.router.addPool(pool)
  const ready = new Promise((resolve) => client.router.onPoolReady(resolve))
  await client.router.connectToServer(pool.serverUrl, [pool.id])
  await ready
  return client
}

let sent = 0

export const testEnvelope = (
  c: string,
  rest: Partial<TransportEnvelope> = {},
): TransportEnvelope => ({
  v: 3,
  id: `envelope-${++sent}`,
  c,
  ts: Date.now() * 1000,
  e: 'e',
  ...rest,
})
