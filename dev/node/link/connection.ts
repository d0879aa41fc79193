import type { WebSocket } from 'ws'
import { isFrame, Refused, textOf, type Frame } from '../frame'
import type { Vault } from '../vault/vault'
import type { NodeChannel } from './node-channel'
import { ExchangeKey } from './node-keys'

/** What can happen to the next sealed frame to the page. */
export type FrameFault = 'damaged' | 'doubled' | 'skipped' | 'open'

export interface ConnectionDeps {
  vault: Vault
  /** The part of the hello that announces views, commands and options. */
  announcement: () => Frame
  hasProfile: () => boolean
  /** Called with each frame of an admitted client. */
  onFrame(frame: Frame): void
  /** Carries the text to the page. */
  write: (text: string) => void
  takeFault: () => FrameFault | undefined
}

/** One socket of a page: the hello, the openings, and then sealed frames. */
export class Connection {
  /** The client's id, once it is admitted. */
  client: string | undefined
  readonly #exchange = new ExchangeKey()
  readonly #deps: ConnectionDeps
  readonly #socket: WebSocket
  #channel: NodeChannel | undefined

  constructor(socket: WebSocket, deps: ConnectionDeps) {
    this.#socket = socket
    this.#deps = deps
  }

  /** `forged` signs the exchange key with a key other than the announced one. */
  greet(forged?: Vault['key']): void {
    const { vault, hasProfile, announcement, write } = this.#deps
    const hello = {
      ...announcement(),
      node: { key: vault.key.publicKey },
      kex: this.#exchange.offer(forged ?? vault.key),
      state: vault.state,
      profile: hasProfile(),
      lock: vault.lock,
    }
    write(JSON.stringify({ hello }))
  }

  receive(text: string): void {
    try {
      const frame: unknown = JSON.parse(text)
      if (!isFrame(frame)) throw new Error('not a frame')
      if (!this.#channel) return this.#admit(frame)
      const inner = this.#channel.open(textOf(frame.enc))
      if (!isFrame(inner)) throw new Error('not a frame')
      this.#deps.onFrame(inner)
    } catch {
      // The frame did not decrypt under the expected key and counter, so the link cannot be trusted.
      this.#socket.terminate()
    }
  }

  #admit(frame: Frame): void {
    if (frame.do !== 'session.open') throw new Error('a frame before the opening')
    const clientKey = textOf(frame.key)
    const channel = this.#exchange.derive(clientKey)
    const proof = channel.open(textOf(frame.proof))
    this.#channel = channel
    try {
      const { vault } = this.#deps
      if (!isFrame(proof)) throw new Refused('bad_request')
      this.client = vault.admit(proof, (publicKey) =>
        this.#exchange.isSignedBy(publicKey, clientKey, textOf(proof.sig)),
      )
      const epk = vault.access.find(this.client)?.challenge?.epk
      const result = { client: this.client, state: vault.state, ...(epk && { device: { epk } }) }
      this.send({ ok: 0, result })
    } catch (error) {
      this.send(refusalOf(0, error))
      this.#channel = undefined // The next opening comes in the open again.
    }
  }

  send(frame: Frame): void {
    if (!this.#channel) return
    const { write, takeFault } = this.#deps
    const fault = takeFault()
    if (fault === 'open') return write(JSON.stringify(frame))
    let enc = this.#channel.seal(frame)
    if (fault === 'skipped') return
    if (fault === 'damaged') enc = (enc.startsWith('A') ? 'B' : 'A') + enc.slice(1)
    write(JSON.stringify({ enc }))
    if (fault === 'doubled') write(JSON.stringify({ enc }))
  }

  close(): void {
    this.#socket.close()
  }

  cut(): void {
    this.#socket.terminate()
  }
}

/** The frame that refuses a request. */
export function refusalOf(tag: unknown, error: unknown): Frame {
  if (error instanceof Refused)
    return { err: tag, code: error.code, message: error.message, ...error.more }
  return { err: tag, code: 'internal', message: error instanceof Error ? error.message : '' }
}
