import { once } from 'node:events'
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs'
import { createServer, type Server } from 'node:http'
import type { AddressInfo } from 'node:net'
import { dirname } from 'node:path'
import { WebSocketServer, type WebSocket } from 'ws'
import type { NodeContent } from './content/content'
import { ScriptedContent } from './content/scripted-content'
import { ByteServer } from './files/byte-server'
import { isFrame, Refused, type Frame } from './frame'
import { Connection, type FrameFault } from './link/connection'
import { NodeKey } from './link/node-keys'
import { Session } from './session'
import { Vault, type StoredVault } from './vault/vault'

export interface NodeOptions {
  /** The engine whose data the node serves. Without one, it serves what a test hands it. */
  engine?: NodeContent
  /** Where the lock is stored. Without it, the lock lives as long as this object. */
  file?: string
  /** The origin of the app, such as "https://app.example". No other page may connect. */
  origin?: string
}

/** Ways in which the node misbehaves. */
export interface NodeSwitches {
  /** Reads what pages send, but neither acts nor answers. */
  hangs: boolean
  /** Holds each frame to a page back for this time. */
  delayMs: number
  /** Signs its exchange keys with a key other than the one it announces. */
  forges: boolean
  /** Views, commands and options to leave out of the hello. */
  without: readonly string[]
}

/** Texts that crossed the socket, as an eavesdropper would record them. */
export interface RecordedText {
  from: 'page' | 'node'
  text: string
}

const HOST = '127.0.0.1'
const OPTIONS: Readonly<Record<string, readonly string[]>> = {
  timeline: ['patch', 'retune', 'relayed', 'win'],
  chats: ['patch'],
  members: ['patch'],
  files: ['patch'],
  'invite.create': ['password', 'expiresInHours'],
  'chat.join': ['password'],
  'chat.read': ['lateRead'],
}

/**
 * A stand-in for the local node: the program that holds an account's keys and data, and shows them
 * to the page over a sealed link. It listens on this machine only, and encrypts nothing on disk.
 */
export class LocalNode {
  readonly content: ScriptedContent
  /** All texts on the sockets so far. */
  readonly recorded: RecordedText[] = []
  /** The frames of admitted clients so far, opened. */
  readonly received: Frame[] = []
  vault: Vault
  readonly bytes: ByteServer
  readonly #options: NodeOptions
  readonly #sessions = new Map<Connection, Session>()
  #switches: NodeSwitches = { hangs: false, delayMs: 0, forges: false, without: [] }
  #fault: FrameFault | undefined
  #seqError = 0
  #stored: StoredVault | undefined
  #server: Server | undefined

  constructor(options: NodeOptions = {}) {
    this.#options = options
    this.content = new ScriptedContent(options.engine)
    const origin = () => (this.endpoint().url ?? '').replace('ws:', 'http:')
    this.bytes = new ByteServer(origin, this.content)
    if (options.engine) this.#serveFiles(options.engine)
    this.#stored = options.file ? readStored(options.file) : undefined
    this.vault = this.#loadVault()
  }

  #serveFiles(engine: NodeContent): void {
    const { bytes } = this
    this.content.setAnswer('upload.begin', (params) => bytes.begin(params))
    this.content.setAnswer('file.open', (params) => bytes.open(params))
    const withAddress = (attachment: unknown): unknown => {
      if (!isFrame(attachment) || isFrame(attachment.held)) return attachment
      const { staged, path, ...rest } = attachment
      return { ...rest, url: bytes.attachmentUrl({ staged, path }) }
    }
    this.content.setAnswer('file.send', ({ attachments, artwork, ...rest }) => {
      if (!Array.isArray(attachments)) throw new Refused('bad_request')
      const order = { ...rest, attachments: attachments.map(withAddress) }
      return engine.command(
        'file.send',
        artwork ? { ...order, artwork: withAddress(artwork) } : order,
      )
    })
  }

  /** What a shell answers when the page asks for the node. */
  endpoint(): { url: string } | { url?: undefined; reason: string } {
    const address = this.#server?.address() as AddressInfo | null | undefined
    return address ? { url: `ws://${HOST}:${address.port}/` } : { reason: 'starting' }
  }

  async start(port = 0): Promise<void> {
    const server = createServer((request, response) => {
      void this.bytes.answer(request, response)
    })
    // Any page in a browser on this machine can reach the address. Other programs name no origin.
    const verifyClient = ({ origin }: { origin?: string }) =>
      origin === undefined || origin === this.#options.origin
    const sockets = new WebSocketServer({ server, verifyClient })
    sockets.on('connection', (socket) => this.#connect(socket))
    server.listen(port, HOST)
    await once(server, 'listening')
    server.unref()
    this.#server = server
  }

  async stop(): Promise<void> {
    this.cut()
    const server = this.#server
    this.#server = undefined
    if (!server) return
    const closed = once(server, 'close')
    server.close()
    server.closeAllConnections()
    await closed
  }

  /**
   * Ends the process and starts it again, on another port. The vault is sealed afterwards, and the
   * tickets for files are gone.
   */
  async restart(): Promise<void> {
    await this.stop()
    this.bytes.reset()
    this.vault = this.#loadVault()
    await this.start()
  }

  set(switches: Partial<NodeSwitches>): void {
    this.#switches = { ...this.#switches, ...switches }
  }

  /** Spoils the next frame to a page. */
  spoilNext(fault: FrameFault): void {
    this.#fault = fault
  }

  /** Gives the next patch a wrong number. */
  miscountNextPatch(): void {
    this.#seqError = 1
  }

  /** Disconnects all pages. */
  cut(): void {
    for (const connection of this.#sessions.keys()) connection.cut()
  }

  lock(): void {
    this.vault.close('locked')
  }

  seal(): void {
    this.vault.close('sealed')
  }

  /** Loses the list of known clients. Those that are connected stay until they are cut. */
  forgetClients(): void {
    this.vault.access.clients.length = 0
    this.#store()
  }

  /** Comes back with another long-term key, as after a new installation over the same data. */
  async changeKey(): Promise<void> {
    await this.stop()
    this.#stored = { ...this.vault.export(), nodeKey: new NodeKey().export() }
    this.vault = this.#loadVault()
    this.#store()
    await this.start()
  }

  /** Erases the account and the lock, and disconnects all pages. */
  async wipe(): Promise<void> {
    await this.content.wipe()
    this.#stored = undefined
    this.vault = this.#loadVault()
    this.#store()
    for (const connection of this.#sessions.keys()) connection.close()
  }

  #loadVault(): Vault {
    const vault: Vault = new Vault(
      {
        onChange: () => {
          if (vault !== this.vault) return
          this.#store()
          for (const session of this.#sessions.values()) session.showVault()
        },
        onRevoked: (client) => {
          for (const connection of this.#sessions.keys())
            if (connection.client === client) connection.close()
        },
      },
      this.#stored,
    )
    return vault
  }

  #store(): void {
    this.#stored = this.vault.export()
    const { file } = this.#options
    if (!file) return
    mkdirSync(dirname(file), { recursive: true })
    writeFileSync(file, JSON.stringify(this.#stored), { mode: 0o600 })
  }

  #connect(socket: WebSocket): void {
    const { vault, content } = this
    const write = (text: string) => {
      const { hangs, delayMs } = this.#switches
      if (hangs) return
      const send = () => {
        if (socket.readyState !== socket.OPEN) return
        this.recorded.push({ from: 'node', text })
        socket.send(text)
      }
      if (delayMs > 0) setTimeout(send, delayMs)
      else send()
    }
    const connection: Connection = new Connection(socket, {
      vault,
      write,
      announcement: () => this.#announcement(),
      hasProfile: () => content.hasProfile(),
      takeFault: () => {
        const fault = this.#fault
        this.#fault = undefined
        return fault
      },
      onFrame: (frame) => {
        this.received.push(frame)
        session.receive(frame)
      },
    })
    const session = new Session(connection, {
      vault,
      content,
      takeSeqError: () => {
        const error = this.#seqError
        this.#seqError = 0
        return error
      },
      wipe: () => void this.wipe(),
    })
    this.#sessions.set(connection, session)
    socket.on('message', (data: Buffer) => {
      const text = data.toString()
      this.recorded.push({ from: 'page', text })
      if (!this.#switches.hangs) connection.receive(text)
    })
    socket.on('error', () => socket.terminate())
    socket.on('close', () => {
      this.#sessions.delete(connection)
      session.end()
    })
    connection.greet(this.#switches.forges ? new NodeKey() : undefined)
  }

  #announcement(): Frame {
    const { without } = this.#switches
    const isServed = (name: string) => !without.includes(name)
    const options = Object.entries(OPTIONS).map(([name, list]) => [name, list.filter(isServed)])
    return {
      proto: 'kiv-client/1',
      views: this.content.views.filter(isServed),
      commands: ['ping', ...this.content.commands].filter(isServed),
      options: Object.fromEntries(options),
    }
  }
}

function readStored(file: string): StoredVault | undefined {
  try {
    return JSON.parse(readFileSync(file, 'utf8')) as StoredVault // Written by `#store`.
  } catch {
    return undefined // The first start.
  }
}
