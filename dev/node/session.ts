/*
 * Routes the opened frames of one connection: a watch goes to the lock views kept here or to the
 * content watches, a command to the vault or to the content, and each reply leaves through the
 * connection under the frame's tag. Content is served only while the vault is unsealed, except for
 * the command that leaves a call. The node calls `showVault` after a vault change, and `end` once
 * the socket has closed.
 */
import { Watches, type WatchesDeps } from './content/watches'
import { Refused, textOf, type Frame } from './frame'
import { refusalOf, type Connection } from './link/connection'
import type { Vault } from './vault/vault'

export interface SessionDeps extends Pick<WatchesDeps, 'content' | 'takeSeqError'> {
  vault: Vault
  /** Erases the node, after the answer has left. */
  wipe(): void
}

/** Handles the commands and watches of one authenticated client. */
export class Session {
  readonly #watches: Watches
  /** The watches of "vault" and "access", by tag. */
  readonly #lockWatches = new Map<unknown, string>()
  readonly #connection: Connection
  readonly #deps: SessionDeps

  constructor(connection: Connection, deps: SessionDeps) {
    this.#connection = connection
    this.#deps = deps
    this.#watches = new Watches({
      ...deps,
      isOpen: () => deps.vault.state === 'unsealed',
      send: (frame) => connection.send(frame),
    })
  }

  receive(frame: Frame): void {
    const { vault } = this.#deps
    // Frames without this origin leave the idle timer running, so a page's own traffic does not
    // keep the vault open.
    if (frame.origin === 'user') vault.touch()
    if ('unwatch' in frame) {
      this.#lockWatches.delete(frame.unwatch)
      return this.#watches.stop(frame.unwatch)
    }
    const { tag } = frame
    if ('watch' in frame) {
      try {
        this.#watch(frame)
      } catch (error) {
        this.#connection.send(refusalOf(tag, error))
      }
    } else if ('do' in frame) {
      this.#run(frame).then(
        (result) => {
          this.#connection.send({ ok: tag, result })
          if (frame.do === 'vault.wipe') this.#deps.wipe()
        },
        (error: unknown) => this.#connection.send(refusalOf(tag, error)),
      )
    }
  }

  #watch(frame: Frame): void {
    const view = textOf(frame.watch)
    if (view !== 'vault' && view !== 'access') {
      this.#requireOpen()
      return this.#watches.start(frame)
    }
    // The watch is kept even if nothing can be shown yet: "access" stays silent on a closed vault
    // until `showVault` runs with it unsealed.
    this.#lockWatches.set(frame.tag, view)
    this.#showLock(frame.tag, view)
  }

  /**
   * Being async, it turns each throw into a rejection, which `receive` answers as a refusal. Only
   * the command's own parameters remain in `params`.
   */
  async #run({ do: name, tag: _tag, origin: _origin, ...params }: Frame): Promise<Frame> {
    const { vault, content } = this.#deps
    const command = textOf(name)
    if (command === 'ping') return {}
    if (command === 'vault.wipe') {
      vault.checkWipe(params.password)
      return {}
    }
    // The vault reports its change before this returns, so watchers get the new state ahead of the
    // reply.
    if (/^(vault|access)\./.test(command))
      return vault.command(command, params, this.#connection.client ?? '')
    // The page hangs up when the lock hides a running call.
    if (command !== 'call.leave') this.#requireOpen()
    return content.command(command, params)
  }

  #requireOpen(): void {
    if (this.#deps.vault.state !== 'unsealed') throw new Refused('sealed', 'the node is closed')
  }

  /** Tells the page what changed in the vault, and sends what waited for it to open. */
  showVault(): void {
    for (const [tag, view] of this.#lockWatches) this.#showLock(tag, view)
    if (this.#deps.vault.state === 'unsealed') this.#watches.release()
  }

  #showLock(tag: unknown, view: string): void {
    const { vault } = this.#deps
    if (view === 'vault') return this.#connection.send({ view: tag, state: vault.view })
    if (vault.state !== 'unsealed') return
    // Picks the fields one by one, so that public keys and the hashed device secret stay out of
    // the view.
    const clients = vault.access.clients.map(({ id, name, challenge, lastSeenAt }) => ({
      id,
      name,
      self: id === this.#connection.client,
      device: challenge !== undefined,
      lastSeenAt,
    }))
    this.#connection.send({ view: tag, state: { clients } })
  }

  end(): void {
    this.#watches.stopAll()
    this.#lockWatches.clear()
  }
}
