import { once } from 'node:events'
import { connect, createServer, type AddressInfo, type Socket } from 'node:net'

/** A network path to a relay that can break without closing a socket. */
export interface TcpProxy {
  /** The relay's URL through the proxy. */
  readonly url: string
  /**
   * Stops forwarding on all present connections, like a router that has forgotten them. Their sockets
   * stay open, and new connections work.
   */
  readonly freeze: () => void
  readonly stop: () => void
}

export async function startTcpProxy(relayUrl: string): Promise<TcpProxy> {
  const { hostname, port, pathname } = new URL(relayUrl)
  const pairs = new Set<[Socket, Socket]>()
  const server = createServer((client) => {
    const relay = connect(Number(port), hostname)
    const pair: [Socket, Socket] = [client, relay]
    pairs.add(pair)
    client.pipe(relay).pipe(client)
    for (const socket of pair) {
      socket.on('error', () => {})
      socket.on('close', () => pairs.delete(pair))
    }
  })
  server.listen(0, hostname)
  await once(server, 'listening')
  return {
    url: `ws://${hostname}:${(server.address() as AddressInfo).port}${pathname}`,
    freeze() {
      for (const [client, relay] of pairs) {
        client.unpipe(relay)
        relay.unpipe(client)
        // Keep reading, so that what is sent seems to leave.
        client.resume()
        relay.resume()
      }
    },
    stop() {
      for (const socket of [...pairs].flat()) socket.destroy()
      server.close()
    },
  }
}
