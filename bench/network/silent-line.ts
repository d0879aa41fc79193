/*
 * Measures how many seconds a router needs to get messages again after its connection goes quiet
 * without being closed. The router reaches the relay through a TCP proxy that can be frozen, while
 * the sender connects directly and keeps sending. There is no bare side, so the limit is 30
 * seconds, not a ratio.
 */
import { WebSocket } from 'ws'
import { RawClient } from '@dev/relay/raw-client'
import { storedPool } from '@dev/relay/stored-pool'
import { startTcpProxy } from '@dev/relay/tcp-proxy'
import { PoolRouter } from '@/relay/router'
import type { RelayDatabase } from '@/relay/router-state'
import { bench } from '../bench'

// Node 20 has no built-in WebSocket; this package implements the browser's interface.
Object.assign(globalThis, { WebSocket: globalThis.WebSocket ?? WebSocket })

const CHAT = 'dev:bench'

/**
 * Gives the router an empty past: no stored chats and no cached peers.
 */
const noDatabase = {
  getRelayChats: async () => [],
  getCachedPeers: async () => [],
} as unknown as RelayDatabase

export default bench({
  in: 'node',
  measures: [
    {
      name: 'a line that falls silent right after a ping, until messages arrive again',
      atMost: 30,
      unit: 's',
      async ours(relay) {
        const proxy = await startTcpProxy(relay)
        const router = new PoolRouter({}, { db: noDatabase })
        const pool = await storedPool(proxy.url)
        router.registerPool(pool)
        router.subscribe(CHAT)
        const answered = new Promise((resolve) => router.onConnection(resolve))
        await router.connectToServer(pool.serverUrl, [pool.id])
        await answered

        const socket = new globalThis.WebSocket(relay)
        await (await new RawClient(socket).opened()).enter('dev:elsewhere')
        // A random id keeps the router from dropping an envelope as a duplicate.
        const send = () =>
          socket.send(JSON.stringify({ v: 3, id: `${Math.random()}`, c: CHAT, ts: 1, e: 'e' }))
        // Each call adds a listener and resolves with the next envelope after it.
        const hear = () => new Promise((resolve) => router.onV3Envelope(resolve))
        const first = hear()
        const messages = setInterval(send, 50)
        // An envelope has to get through first. This shows that the subscription works, so the
        // later silence comes from the freeze alone.
        await first
        proxy.freeze()
        const start = performance.now()
        // Sending goes on every 50 ms, so little of this wait is spent on the next envelope once
        // the router has a working line.
        await hear()
        const taken = (performance.now() - start) / 1000
        clearInterval(messages)
        socket.close()
        router.halt()
        proxy.stop()
        return taken
      },
    },
  ],
})
