import { onTestFinished, vi } from 'vitest'
import { DEVELOPMENT_POOL, type Pool } from '@dev/relay/pool'
import { startRelay, type Relay, type RelayOptions } from '@dev/relay/relay'
import { computePoolId } from '@/protocol/crypto/pool-proofs'
import type { TransportEnvelope } from '@/protocol/types'
import { relayPorts, type RelayPorts } from '@/relay/ports'
import { PoolRouter } from '@/relay/router'
import type { PoolRouterConfig } from '@/relay/state'
import { ChatDatabase } from '@/storage/database'
import type { PoolConfig } from '@/storage/schema'

/** A relay that ends with the test. */
export async function testRelay(options?: RelayOptions): Promise<Relay> {
  const relay = await startRelay(options)
  onTestFinished(() => relay.stop())
  return relay
}

export interface TestClient {
  router: PoolRouter
  db: ChatDatabase
  /** Every envelope that its listeners got. */
  heard: TransportEnvelope[]
}

export function silenceLog(): void {
  for (const level of ['debug', 'log', 'warn', 'error'] as const)
    vi.spyOn(console, level).mockImplementation(() => {})
}

/** A client with a database of its own; both end with the test. What it logs is kept from the screen. */
export function testClient(
  config: Partial<PoolRouterConfig> = {},
  ports: Partial<RelayPorts> = {},
  shared?: ChatDatabase,
): TestClient {
  silenceLog()
  const db = shared ?? new ChatDatabase(`client-${Math.random()}`)
  const router = new PoolRouter(
    // On a busy machine the relay may take its time.
    { reconnectDelay: 20, ackTimeout: 60_000, headStart: 60_000, ...config },
    { db, ports: { ...relayPorts(), ...ports } },
  )
  const heard: TransportEnvelope[] = []
  router.onV3Envelope((envelope) => heard.push(envelope))
  onTestFinished(async () => {
    router.halt()
    if (shared) shared.close()
    else await db.delete()
    vi.restoreAllMocks()
  })
  return { router, db, heard }
}

/** The address under which the relay knows a client by name. */
export const addressFor = (relay: Relay, name: string): string =>
  relay.url.replace(/\/ws$/, `/${name}/ws`)

export async function testPool(
  serverUrl: string,
  { slug, key }: Pool = DEVELOPMENT_POOL,
  rest: Partial<PoolConfig> = {},
): Promise<PoolConfig> {
  const id = await computePoolId(slug, key)
  return { id, slug, name: slug, serverUrl, poolKey: key, createdAt: new Date(), ...rest }
}

/** A client that is connected and has its pool ready. */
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
