import { CLIENT_POOL_PROOF_CONTEXT } from '@/protocol/labels'
import type { ClientFrames, ServerFrames } from '@/relay/frames'
import { readMessage, type Message } from './message'
import { DEVELOPMENT_POOL, type Pool } from './pool'

/** What a client needs to authenticate for a pool. */
export interface Credential {
  poolId: string
  sign: (message: string) => string | Promise<string>
}

/**
 * A minimal relay client for tests, in Node or in the browser. Speaks the protocol without
 * validating anything.
 */
export class RawClient {
  readonly #waiting: Message[] = []
  readonly #closed: Promise<number>
  #arrived = (): void => {}

  constructor(private readonly socket: WebSocket) {
    this.#closed = new Promise((resolve) => {
      socket.onclose = ({ code }) => resolve(code)
    })
    // The close event that follows reports the failure. In Node, an unhandled error would end the
    // process.
    socket.onerror = () => {}
    socket.onmessage = ({ data }) => {
      this.#waiting.push(readMessage(String(data)))
      this.#arrived()
    }
  }

  /** Resolves when the socket is open. Rejects if it closes first. */
  async opened(): Promise<this> {
    if (this.socket.readyState === this.socket.OPEN) return this
    const open = new Promise((resolve) => {
      this.socket.onopen = resolve
    })
    const code = await Promise.race([open, this.#closed])
    if (typeof code === 'number') throw new Error(`the socket closed with ${code}`)
    return this
  }

  /** Resolves with the close code. */
  closed(): Promise<number> {
    return this.#closed
  }

  close(): void {
    this.socket.close()
  }

  sendText(text: string): void {
    this.socket.send(text)
  }

  send<Type extends keyof ClientFrames>(type: Type, payload: ClientFrames[Type]): void {
    this.sendText(JSON.stringify({ type, payload }))
  }

  /** Waits for a message of the given type, and returns all messages up to and including it. */
  async until(type: string): Promise<Message[]> {
    for (;;) {
      const end = this.#waiting.findIndex((message) => message.type === type)
      if (end >= 0) return this.#waiting.splice(0, end + 1)
      await new Promise<void>((resolve) => (this.#arrived = resolve))
    }
  }

  /** Waits for the next message of the given type, discarding earlier ones. */
  async next(type: string): Promise<Message> {
    return (await this.until(type)).at(-1)!
  }

  async payload<Type extends keyof ServerFrames>(type: Type): Promise<ServerFrames[Type]> {
    return (await this.next(type)).body as unknown as ServerFrames[Type]
  }

  /** Authenticates for the pools in one round and returns the relay's result for each. */
  async prove(
    credentials: Credential[],
    boundHost = new URL(this.socket.url).host,
  ): Promise<Record<string, boolean>> {
    this.send('pool_auth_request', { poolIds: credentials.map(({ poolId }) => poolId) })
    const { challenges } = await this.payload('pool_challenge')
    const proofs: Record<string, string> = {}
    const boundProofs: Record<string, string> = {}
    for (const { poolId, sign } of credentials) {
      const challenge = challenges[poolId] ?? ''
      proofs[poolId] = await sign(challenge)
      boundProofs[poolId] = await sign([CLIENT_POOL_PROOF_CONTEXT, boundHost, challenge].join('\0'))
    }
    this.send('pool_proof', { proofs, boundProofs, boundHost })
    return (await this.payload('pool_authorized')).results
  }

  /** Authenticates for a pool and subscribes to one of its chats. */
  async enter(chatId: string, pool = DEVELOPMENT_POOL): Promise<this> {
    await this.prove([await credentialOf(pool)])
    this.send('subscribe', { chatId })
    await this.next('subscribed')
    return this
  }
}

export async function credentialOf({ slug, key }: Pool): Promise<Credential> {
  const algorithm = { name: 'HMAC', hash: 'SHA-256' }
  const secret = await crypto.subtle.importKey('raw', bytes(key), algorithm, false, ['sign'])
  return {
    poolId: hex(await crypto.subtle.digest('SHA-256', bytes(slug + key))),
    sign: async (message) => hex(await crypto.subtle.sign('HMAC', secret, bytes(message))),
  }
}

const bytes = (text: string) => new TextEncoder().encode(text)

const hex = (buffer: ArrayBuffer): string =>
  Array.from(new Uint8Array(buffer), (byte) => byte.toString(16).padStart(2, '0')).join('')
