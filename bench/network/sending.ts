/*
 * Measures 10,000 sends that are each followed until the relay has confirmed them, from a client
 * that is already connected and has proved its pool. The bare side sends prepared texts and counts
 * the replies; the other side awaits the promises of the router. Connecting stays outside the
 * measured time on both sides.
 */
import { credentialOf, RawClient } from '@dev/relay/raw-client'
import { DEVELOPMENT_POOL } from '@dev/relay/pool'
import type { TransportEnvelope } from '@/protocol/types'
import { bench } from '../bench'
import { createDevelopmentRouter } from '../support/development-router'

const envelopes: TransportEnvelope[] = Array.from({ length: 10_000 }, (_, index) => ({
  v: 3,
  id: `envelope-${index}`,
  c: 'dev:bench',
  ts: 1.7e15,
  e: 'x'.repeat(940),
}))
/**
 * Serialized once in advance, so the bare side pays nothing for it during a run.
 */
const texts = envelopes.map((envelope) => JSON.stringify(envelope))

export default bench({
  in: 'chromium',
  measures: [
    {
      name: '10,000 tracked sends of 1 KB',
      atMost: 1.5,
      async bare(relay) {
        const socket = new WebSocket(relay)
        const visitor = await new RawClient(socket).opened()
        await visitor.prove([await credentialOf(DEVELOPMENT_POOL)])
        const start = performance.now()
        await new Promise<void>((all) => {
          let missing = texts.length
          // Set only after the proof, so that replies to the handshake are not counted. One
          // message is expected per envelope.
          socket.onmessage = () => {
            if (--missing === 0) all()
          }
          for (const text of texts) socket.send(text)
        })
        const taken = performance.now() - start
        socket.close()
        return taken
      },
      async ours(relay) {
        const { router, poolId } = await createDevelopmentRouter(relay)
        const ready = new Promise((resolve) => router.onPoolReady(resolve))
        await router.connectToServer(relay, [poolId])
        await ready
        const start = performance.now()
        // Starts all sends at once rather than in turn. The method is passed without its router,
        // so it must not depend on `this`.
        await Promise.all(envelopes.map(router.sendTransportEnvelopeTracked))
        const taken = performance.now() - start
        router.halt()
        return taken
      },
    },
  ],
})
