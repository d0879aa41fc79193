import { once } from 'node:events'
import { createServer, type IncomingMessage } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { Duplex } from 'node:stream'
import { WebSocketServer } from 'ws'
import type { IceServer, ServerFrames } from '@/relay/frames'
import { Connection, type ClientInfo, type ConnectionDeps, type Switches } from './connection'
import { Hub, type Neighbour } from './hub'
import { frame } from './message'
import { DEVELOPMENT_POOL, type Pool } from './pool'
import { FrameRecord, type FrameMatch, type RecordedFrame } from './record'
import { boundHost, poolsById } from './pool-auth'
import { asMessage, Rules, type RuleAction, type RuleMatch } from './rules'

export type { FrameMatch, Pool, RecordedFrame, Relay, RuleAction, RuleMatch, Switches }

export interface RelayOptions {
  /**
   * The first port to try; if it is taken, the following ones are tried. Defaults to any free port.
   */
  port?: number
  /** Defaults to the development pool. */
  pools?: Pool[]
  iceServers?: IceServer[]
  /** URL of another relay in this process to share chats and presence with. */
  beside?: string
  /** Whether to record frames for `frames` and `seen`. Defaults to true. */
  record?: boolean
}

/**
 * Controls for a client's most recent connection. All except `cut` throw if the client is not
 * connected.
 */
export interface ClientSwitches {
  /**
   * Closes the connection (without a close frame if `abrupt`) and rejects reconnects for `outMs`.
   */
  cut(how?: { abrupt?: boolean; outMs?: number }): void
  /** Stops reading from the client. */
  pause(): void
  resume(): void
  /** Revokes the client's access to a pool and drops its subscriptions in that pool. */
  withdraw(poolId: string): void
  /** Sends an arbitrary frame or text to the client, bypassing the rules. */
  send(frame: object | string): void
  /**
   * Sends an "evicted" frame for the envelopes that rules evicted. The first `named` are listed
   * individually and the rest are summarized by chat.
   */
  tellEvicted(named?: number): void
}

const HOST = '127.0.0.1'
/** How long to wait for the client's reply to a close frame. */
const CLOSE_MS = 200
/** How often a connection is probed. One that has not answered by the next probe is ended. */
const PROBE_MS = 15_000
/** Shorter than the test timeout, so that a failure names the frame that never came. */
const SEEN_MS = 90_000

/** The hub of each relay running in this process, by relay URL. */
const hubs = new Map<string, Hub>()

/** Starts a relay for development and tests. */
export async function startRelay(options: RelayOptions = {}): Promise<Relay> {
  const hub = options.beside ? hubs.get(options.beside) : new Hub()
  if (!hub) throw new Error(`no relay runs at ${options.beside}`)
  const relay = new Relay(options, hub)
  await relay.start()
  return relay
}

class Relay {
  readonly #server = createServer((_, response) => void response.writeHead(426).end())
  readonly #sockets = new WebSocketServer({ noServer: true, clientTracking: false })
  readonly #deps: ConnectionDeps
  readonly #neighbour: Neighbour
  readonly #connections = new Set<Connection>()
  /** Sockets accepted while the relay is stalled. */
  readonly #stalled = new Set<Duplex>()
  /** The time until which a client is rejected, by client name. */
  readonly #refused = new Map<string, number>()
  #port: number
  #wasOpen = false
  #unnamed = 0

  constructor({ port = 0, pools, iceServers = [], record = true }: RelayOptions, hub: Hub) {
    const known = poolsById(pools ?? [DEVELOPMENT_POOL])
    const switches: Switches = {
      stalled: false,
      difficulty: 0,
      knocks: '',
      piece: 0,
      onePresence: false,
      replayMs: 0,
      clockShift: 0,
      iceServers,
    }
    this.#port = port
    this.#neighbour = { address: '', poolIds: [...known.keys()] }
    this.#deps = {
      hub,
      pools: known,
      switches,
      rules: new Rules(),
      record: record ? new FrameRecord() : undefined,
      now: () => Date.now() * 1000 + switches.clockShift,
      peers: (caller) => this.#peers(caller),
    }
    this.#server.on('connection', (socket) => socket.unref())
    this.#server.on('upgrade', (request, socket, head) => this.#onUpgrade(request, socket, head))
  }

  get url(): string {
    return `ws://${HOST}:${this.#port}/ws`
  }

  get frames(): RecordedFrame[] {
    return this.#record.frames.slice()
  }

  /** Starts listening. After a stop, reuses the same port. */
  async start(): Promise<void> {
    while (!(await this.#listen())) this.#port++
    this.#wasOpen = true
    this.#neighbour.address = `${HOST}:${this.#port}`
    this.#deps.hub.relays.add(this.#neighbour)
    hubs.set(this.url, this.#deps.hub)
  }

  /** Closes all connections and stops listening. */
  async stop(): Promise<void> {
    hubs.delete(this.url)
    this.#deps.hub.relays.delete(this.#neighbour)
    for (const connection of this.#connections) this.#end(connection, false)
    for (const socket of this.#stalled) socket.destroy()
    await new Promise((closed) => {
      this.#server.close(closed)
      this.#server.closeAllConnections()
    })
  }

  set(switches: Partial<Switches>): void {
    Object.assign(this.#deps.switches, switches)
    if (switches.replayMs === 0) this.#deps.hub.forgetKept()
  }

  /** Adds a fault-injection rule for messages to clients. Returns a function that removes it. */
  rule(match: RuleMatch, action: RuleAction): () => void {
    return this.#deps.rules.add(match, action)
  }

  /**
   * Resolves with the first matching frame, including those already recorded. Rejects on timeout.
   */
  seen(match: FrameMatch, withinMs = SEEN_MS): Promise<RecordedFrame> {
    return this.#record.seen(match, withinMs)
  }

  client(name: string): ClientSwitches {
    const newest = (): Connection | undefined =>
      [...this.#connections].findLast(({ caller }) => caller.name === name)
    const connected = (): Connection => {
      const connection = newest()
      if (!connection) throw new Error(`"${name}" is not connected to ${this.url}`)
      return connection
    }
    return {
      cut: ({ abrupt = false, outMs = 0 } = {}) => {
        this.#refused.set(name, Date.now() + outMs)
        const connection = newest()
        if (connection) this.#end(connection, abrupt)
      },
      pause: () => connected().socket.pause(),
      resume: () => connected().socket.resume(),
      withdraw: (poolId) => connected().withdraw(poolId),
      send: (anything) => connected().transmit(asMessage(anything)),
      tellEvicted: (named) => {
        const connection = connected()
        connection.transmit(frame('evicted', this.#deps.rules.evicted(name, named)))
      },
    }
  }

  get #record(): FrameRecord {
    const { record } = this.#deps
    if (!record) throw new Error('this relay was started without a record of frames')
    return record
  }

  /** Returns false if the port is taken and the next one should be tried. */
  async #listen(): Promise<boolean> {
    this.#server.listen(this.#port, HOST)
    try {
      await once(this.#server, 'listening')
    } catch (error) {
      const taken = (error as NodeJS.ErrnoException).code === 'EADDRINUSE'
      if (taken && !this.#wasOpen) return false
      throw error
    }
    // Unref only now: the process must stay alive while the caller waits for the port.
    this.#server.unref()
    this.#port = (this.#server.address() as AddressInfo).port
    return true
  }

  #onUpgrade(request: IncomingMessage, socket: Duplex, head: Buffer): void {
    socket.on('error', () => socket.destroy())
    if (this.#deps.switches.stalled) {
      this.#stalled.add(socket)
      socket.on('close', () => this.#stalled.delete(socket))
      return
    }
    const caller = this.#caller(request)
    if (Date.now() < (this.#refused.get(caller.name) ?? 0))
      return void socket.end('HTTP/1.1 503 Service Unavailable\r\nConnection: close\r\n\r\n')
    this.#sockets.handleUpgrade(request, socket, head, (opened) =>
      this.#open(new Connection(caller, opened, socket, this.#deps)),
    )
  }

  #caller({ url = '', headers }: IncomingMessage): ClientInfo {
    const path = /^\/(.+)\/ws$/.exec(url)?.[1] ?? ''
    const agent = headers['user-agent'] ?? ''
    // Tests can name a client through its user agent. Ignore the defaults of browsers and Node.
    const named = path || (/^(Mozilla\/|node$)/.test(agent) ? '' : agent)
    return {
      name: named || `client ${++this.#unnamed}`,
      path,
      host: boundHost(headers.host ?? ''),
    }
  }

  #open(connection: Connection): void {
    const { socket } = connection
    this.#connections.add(connection)
    socket.on('message', (data: Buffer, isBinary) => {
      if (socket.readyState !== socket.OPEN) return
      connection.receive(isBinary ? '(binary)' : data.toString())
    })
    socket.on('error', () => socket.terminate())
    const stopProbing = this.#probe(connection)
    socket.on('close', () => {
      stopProbing()
      this.#forget(connection)
    })
  }

  /** Ends the connection once its client no longer answers, so that nobody sees it as connected. */
  #probe(connection: Connection): () => void {
    const { socket } = connection
    let hasAnswered = true
    socket.on('pong', () => (hasAnswered = true))
    const timer = setInterval(() => {
      // A paused socket would not tell of an answer.
      if (!hasAnswered && !socket.isPaused) return this.#end(connection, true)
      hasAnswered = false
      socket.ping()
    }, PROBE_MS)
    timer.unref()
    return () => clearInterval(timer)
  }

  #end(connection: Connection, abrupt: boolean): void {
    const { socket } = connection
    this.#forget(connection)
    if (abrupt) return socket.terminate()
    socket.close(1001)
    const late = setTimeout(() => socket.terminate(), CLOSE_MS)
    socket.on('close', () => clearTimeout(late))
  }

  #forget(connection: Connection): void {
    this.#connections.delete(connection)
    connection.leave()
  }

  #peers({ path }: ClientInfo): ServerFrames['peers'] {
    const others = [...this.#deps.hub.relays].filter((other) => other !== this.#neighbour)
    return {
      serverId: this.#neighbour.address,
      peers: others.map(({ address, poolIds }) => ({
        serverId: address,
        // Keep the client's name in the path, so that it has the same name on the other relay.
        endpoints: [`ws://${address}/${path && `${path}/`}peer`],
        poolIds,
        status: 'online',
        lastSeen: Date.now(),
      })),
    }
  }
}
