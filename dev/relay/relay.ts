import { once } from 'node:events'
import { createServer, type IncomingMessage } from 'node:http'
import type { AddressInfo } from 'node:net'
import type { Duplex } from 'node:stream'
import { WebSocketServer } from 'ws'
import type { IceServer, ServerFrames } from '@/relay/frames'
import { Connection, type Caller, type Surroundings, type Switches } from './connection'
import { Hub, type Neighbour } from './hub'
import { frame } from './message'
import { DEVELOPMENT_POOL, type Pool } from './pool'
import { FrameRecord, type FrameMatch, type RecordedFrame } from './record'
import { boundHost, poolsById } from './rounds'
import { asMessage, Rules, type RuleAction, type RuleMatch } from './rules'

export type { FrameMatch, Pool, RecordedFrame, Relay, RuleAction, RuleMatch, Switches }

export interface RelayOptions {
  /** The first port to try: a taken one gives way to the next. Without it, any free port. */
  port?: number
  /** Without them, the one pool of development. */
  pools?: Pool[]
  iceServers?: IceServer[]
  /** Address of a relay in this process with which this one shares chats and presence. */
  beside?: string
  /** Whether frames are recorded, for `frames` and `seen`. On by default. */
  record?: boolean
}

/** Switches of a client's newest connection. They fail when there is none, all but `cut`. */
export interface ClientSwitches {
  /** Ends the connection, with or without a close frame, and refuses the client for a time. */
  cut(how?: { abrupt?: boolean; outMs?: number }): void
  /** Stops reading from the client. */
  pause(): void
  resume(): void
  /** Forgets an accepted pool and the subscriptions under it. */
  withdraw(poolId: string): void
  /** Sends anything at all, past all rules. */
  send(frame: object | string): void
  /** Sends "evicted" for what the rules evicted: so many one by one, the rest by chat. */
  tellEvicted(named?: number): void
}

const HOST = '127.0.0.1'
/** How long a client may take to answer a close frame. */
const CLOSE_MS = 200
/** Below the test runner's own limit, whose message would not tell what was missing. */
const SEEN_MS = 30_000

/** Hubs of the relays that run in this process, by address. */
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
  readonly #surroundings: Surroundings
  readonly #neighbour: Neighbour
  readonly #connections = new Set<Connection>()
  /** Connections that were taken while the relay stalls. */
  readonly #stalled = new Set<Duplex>()
  /** Until when clients are refused, by name. */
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
      replayMs: 0,
      clockShift: 0,
    }
    this.#port = port
    this.#neighbour = { address: '', poolIds: [...known.keys()] }
    this.#surroundings = {
      hub,
      pools: known,
      iceServers,
      switches,
      rules: new Rules(),
      record: record ? new FrameRecord() : undefined,
      now: () => Date.now() * 1000 + switches.clockShift,
      peers: (caller) => this.#peers(caller),
    }
    this.#server.on('connection', (socket) => socket.unref())
    this.#server.on('upgrade', (request, socket, head) => this.#take(request, socket, head))
  }

  get url(): string {
    return `ws://${HOST}:${this.#port}/ws`
  }

  get frames(): RecordedFrame[] {
    return this.#record.frames.slice()
  }

  /** Opens the port; after a stop, the same one again. */
  async start(): Promise<void> {
    while (!(await this.#listen())) this.#port++
    this.#wasOpen = true
    this.#neighbour.address = `${HOST}:${this.#port}`
    this.#surroundings.hub.relays.add(this.#neighbour)
    hubs.set(this.url, this.#surroundings.hub)
  }

  /** Closes all connections and the port. */
  async stop(): Promise<void> {
    hubs.delete(this.url)
    this.#surroundings.hub.relays.delete(this.#neighbour)
    for (const connection of this.#connections) this.#end(connection, false)
    for (const socket of this.#stalled) socket.destroy()
    await new Promise((closed) => {
      this.#server.close(closed)
      this.#server.closeAllConnections()
    })
  }

  set(switches: Partial<Switches>): void {
    Object.assign(this.#surroundings.switches, switches)
    if (switches.replayMs === 0) this.#surroundings.hub.forgetKept()
  }

  /** Changes what happens to messages to clients, until the answered function is called. */
  rule(match: RuleMatch, action: RuleAction): () => void {
    return this.#surroundings.rules.add(match, action)
  }

  /** The first frame that fits, past ones included. */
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
        connection.transmit(frame('evicted', this.#surroundings.rules.evicted(name, named)))
      },
    }
  }

  get #record(): FrameRecord {
    const { record } = this.#surroundings
    if (!record) throw new Error('this relay was started without a record of frames')
    return record
  }

  /** Answers false when the port is taken and another one will do. */
  async #listen(): Promise<boolean> {
    this.#server.listen(this.#port, HOST)
    try {
      await once(this.#server, 'listening')
    } catch (error) {
      const taken = (error as NodeJS.ErrnoException).code === 'EADDRINUSE'
      if (taken && !this.#wasOpen) return false
      throw error
    }
    // Not earlier: while a caller waits for the port, the process has to live.
    this.#server.unref()
    this.#port = (this.#server.address() as AddressInfo).port
    return true
  }

  #take(request: IncomingMessage, socket: Duplex, head: Buffer): void {
    socket.on('error', () => socket.destroy())
    if (this.#surroundings.switches.stalled) {
      this.#stalled.add(socket)
      socket.on('close', () => this.#stalled.delete(socket))
      return
    }
    const caller = this.#caller(request)
    if (Date.now() < (this.#refused.get(caller.name) ?? 0))
      return void socket.end('HTTP/1.1 503 Service Unavailable\r\nConnection: close\r\n\r\n')
    this.#sockets.handleUpgrade(request, socket, head, (opened) =>
      this.#open(new Connection(caller, opened, socket, this.#surroundings)),
    )
  }

  #caller({ url = '', headers }: IncomingMessage): Caller {
    const path = /^\/(.+)\/ws$/.exec(url)?.[1] ?? ''
    const agent = headers['user-agent'] ?? ''
    // What browsers and Node call themselves is no name that a test gave.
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
      connection.take(isBinary ? '(binary)' : data.toString())
    })
    socket.on('error', () => socket.terminate())
    socket.on('close', () => this.#forget(connection))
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

  #peers({ path }: Caller): ServerFrames['peers'] {
    const others = [...this.#surroundings.hub.relays].filter((other) => other !== this.#neighbour)
    return {
      serverId: this.#neighbour.address,
      peers: others.map(({ address, poolIds }) => ({
        serverId: address,
        // With the name in it, a client keeps its name when it moves.
        endpoints: [`ws://${address}/${path && `${path}/`}peer`],
        poolIds,
        status: 'online',
        lastSeen: Date.now(),
      })),
    }
  }
}
