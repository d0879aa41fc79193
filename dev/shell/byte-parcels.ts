import { randomUUID } from 'node:crypto'
import { once } from 'node:events'
import type { AddressInfo } from 'node:net'
import { WebSocketServer } from 'ws'
import { serve } from './serve'

/** Stands for bytes among the arguments of a call, or for its result. */
export interface BytesRef {
  shellBytes: string
}

/** Each message of the page begins with the key of its bytes, padded to this length. */
export const BYTES_KEY_LENGTH = 24

/**
 * Carries the bytes of calls past Playwright, whose bindings need up to a second for each megabyte.
 * The page fetches results by HTTP. It sends its own bytes over a socket, because Playwright also
 * copies the body of each request.
 */
export async function startByteParcels() {
  const arrived = new Map<string, Uint8Array>()
  const awaited = new Map<string, (bytes: Uint8Array) => void>()
  const results = new Map<string, Uint8Array>()

  const sockets = new WebSocketServer({ port: 0, host: '127.0.0.1' })
  await once(sockets, 'listening')
  sockets.on('connection', (socket) =>
    socket.on('message', (message: Buffer) => {
      const key = message.toString('latin1', 0, BYTES_KEY_LENGTH).trim()
      const bytes = new Uint8Array(message.subarray(BYTES_KEY_LENGTH))
      const resolve = awaited.get(key)
      if (resolve) resolve(bytes)
      else arrived.set(key, bytes)
      awaited.delete(key)
    }),
  )
  const server = await serve(async (key, _, response) => {
    response.end(results.get(key))
    results.delete(key)
  })

  return {
    socketUrl: `ws://127.0.0.1:${(sockets.address() as AddressInfo).port}/`,
    fetchUrl: server.url,
    async take({ shellBytes: key }: BytesRef): Promise<Uint8Array> {
      const bytes = arrived.get(key)
      arrived.delete(key)
      return bytes ?? new Promise((resolve) => awaited.set(key, resolve))
    },
    offer(bytes: Uint8Array): BytesRef {
      const shellBytes = randomUUID()
      results.set(shellBytes, bytes)
      return { shellBytes }
    },
    close(): void {
      for (const socket of sockets.clients) socket.terminate()
      sockets.close()
      void server.close()
    },
  }
}
