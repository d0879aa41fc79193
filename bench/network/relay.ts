/*
 * Compares the relay with a minimal WebSocket server that does the same visible work: it
 * acknowledges each envelope to its sender and echoes it to all clients. Both sides connect a
 * sender and a receiver and hand them to `forward`, which sends 20,000 envelopes, waits for the
 * expected number of messages and closes both sockets. Envelopes and acks are serialized on
 * loading, outside the measured time.
 */
import { once } from 'node:events'
import type { AddressInfo } from 'node:net'
import { WebSocket, WebSocketServer } from 'ws'
import { RawClient } from '@dev/relay/raw-client'
import { bench } from '../bench'

const CHAT = 'dev:bench'
const ids = Array.from({ length: 20_000 }, (_, index) => `envelope-${index}`)
const envelopes = ids.map((id) =>
  JSON.stringify({ v: 3, id, c: CHAT, ts: 1.7e15, e: 'x'.repeat(940) }),
)
const acks = ids.map((id) =>
  JSON.stringify({ type: 'ack', payload: { eventId: id, chatId: CHAT, t2: 1.7e15, t3: 1.7e15 } }),
)

export default bench({
  in: 'node',
  measures: [
    {
      name: '20,000 envelopes of 1 KB, acknowledged and echoed',
      atMost: 1.3,
      async bare() {
        const server = new WebSocketServer({ port: 0, host: '127.0.0.1' })
        server.on('connection', (client) => {
          // Counts per connection. The nth message gets the nth prepared ack without being parsed,
          // which works because `forward` sends the envelopes in the order of `ids`.
          let next = 0
          client.on('message', (text) => {
            client.send(acks[next++] ?? '')
            // The sender is among the clients too, so it gets two messages per envelope: the ack
            // and its own echo.
            for (const each of server.clients) each.send(text, { binary: false })
          })
        })
        // Port 0 lets the system choose a free port, which is known only once the server listens.
        await once(server, 'listening')
        const url = `ws://127.0.0.1:${(server.address() as AddressInfo).port}`
        const taken = await forward(await connect(url), await connect(url))
        server.close()
        return taken
      },
      async ours(relay) {
        const [anna, boris] = [await connect(relay), await connect(relay)]
        for (const client of [anna, boris]) await new RawClient(client).enter(CHAT)
        return forward(anna, boris)
      },
    },
  ],
})

/**
 * Sends all envelopes and returns the milliseconds until the sender has every ack and echo, and the
 * receiver every envelope.
 */
async function forward(sender: globalThis.WebSocket, receiver: globalThis.WebSocket) {
  const start = performance.now()
  // Sets the handlers before the first send. The sender expects 2 × 20,000 = 40,000 messages, the
  // receiver 20,000. Messages are counted, not examined, so a surplus one of another kind would
  // end the wait early.
  const arrived = [messages(sender, 2 * envelopes.length), messages(receiver, envelopes.length)]
  for (const text of envelopes) sender.send(text)
  await Promise.all(arrived)
  const taken = performance.now() - start
  sender.close()
  receiver.close()
  return taken
}

const messages = (socket: globalThis.WebSocket, count: number) =>
  new Promise<void>((all) => {
    let missing = count
    socket.onmessage = () => {
      if (--missing === 0) all()
    }
  })

async function connect(url: string) {
  const socket = new WebSocket(url)
  // `once` also rejects if the socket emits an error first, so a failed connection ends the run
  // instead of hanging it.
  await once(socket, 'open')
  // The ws package implements the browser's WebSocket interface but declares its own types.
  return socket as unknown as globalThis.WebSocket
}
