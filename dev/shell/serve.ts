/*
 * Puts one request callback behind an HTTP server on a free loopback port, and returns its address
 * with a way to stop it.
 */
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'

/** Starts the local HTTP server from which a page reads a stand-in shell's bytes. */
export async function serve(
  respond: (path: string, request: IncomingMessage, response: ServerResponse) => Promise<unknown>,
) {
  const server = createServer((request, response) => {
    response.setHeader('Access-Control-Allow-Origin', '*')
    // Being async, this turns the throw of `decodeURIComponent` on a malformed escape into a
    // rejection, which the catch below answers.
    const answer = async () => respond(decodeURIComponent(request.url!.slice(1)), request, response)
    answer().catch(() =>
      response.headersSent ? response.destroy() : response.writeHead(404).end(),
    )
  })
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening))
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}/`,
    close: () =>
      new Promise((closed) => {
        server.close(closed)
        // `close` calls back only when no connection is left, so open ones are cut.
        server.closeAllConnections()
      }),
  }
}
