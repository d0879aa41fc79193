/*
 * Measures how fast a client takes in 20,000 envelopes that another client sends through the
 * relay. Both sides first join the chat and set up a promise that counts arrivals, then pass it to
 * `receive`, which sends from a second socket and stops the clock when the promise resolves. The
 * bare side only parses each message, whereas the other side runs the whole router.
 */
import { RawClient } from '@dev/relay/raw-client'
import { bench } from '../bench'
import { createDevelopmentRouter } from '../support/development-router'

const CHAT = 'dev:bench'
const COUNT = 20_000
let run = 0

/**
 * Builds the serialized envelopes for one run. Ids differ between runs, because duplicates would be
 * dropped.
 */
function envelopes(): string[] {
  // The run number is part of the id: the first run sends `1 0`, `1 1` and so on, the second `2
  // 0`.
  run++
  return Array.from({ length: COUNT }, (_, index) =>
    JSON.stringify({ v: 3, id: `${run} ${index}`, c: CHAT, ts: 1.7e15, e: 'x'.repeat(940) }),
  )
}

/** Sends the envelopes from another client and returns the milliseconds until all have arrived. */
async function receive(relay: string, arrived: Promise<unknown>): Promise<number> {
  const texts = envelopes()
  const socket = new WebSocket(relay)
  await (await new RawClient(socket).opened()).enter('dev:elsewhere')
  // From here on, whatever the relay sends back to this socket is ignored and costs the page no
  // handler time.
  socket.onmessage = null
  const start = performance.now()
  for (const text of texts) socket.send(text)
  await arrived
  const taken = performance.now() - start
  socket.close()
  return taken
}

export default bench({
  in: 'chromium',
  measures: [
    {
      name: '20,000 received envelopes of 1 KB',
      atMost: 1.3,
      async bare(relay) {
        const socket = new WebSocket(relay)
        await (await new RawClient(socket).opened()).enter(CHAT)
        const arrived = new Promise<void>((all) => {
          let missing = COUNT
          socket.onmessage = ({ data }: MessageEvent<string>) => {
            // Only envelopes lower the count. For other messages the first condition fails, and
            // `--missing` is not evaluated.
            if ((JSON.parse(data) as { v?: number }).v === 3 && --missing === 0) all()
          }
        })
        const taken = await receive(relay, arrived)
        socket.close()
        return taken
      },
      async ours(relay) {
        const { router, poolId } = await createDevelopmentRouter(relay)
        await router.connectToServer(relay, [poolId])
        // The listener is in place before `subscribe`, and it checks the chat itself, as a change
        // may concern another subscription.
        const subscribed = new Promise<void>((resolve) =>
          router.onSubscriptionsChanged(() => router.isSubscribed(CHAT) && resolve()),
        )
        router.subscribe(CHAT)
        await subscribed
        const arrived = new Promise<void>((all) => {
          let missing = COUNT
          router.onV3Envelope(() => --missing === 0 && all())
        })
        const taken = await receive(relay, arrived)
        router.halt()
        return taken
      },
    },
  ],
})
