import { nowMicroseconds } from '@/protocol/time'
import type { TransportEnvelope } from '@/protocol/types'
import { countWork } from '@/base/counters'
import { connectionForPool, hasLiveConnection, isOpen } from './carriers'
import type { AckPayload } from './frames'
import { SocketTraffic } from './socket-traffic'
import type { EnvelopeSendState, RelayConnection, RouterState } from './state'

const MAX_UNACKED_REMEMBERED = 1000
/** So many envelopes given up in a row, and the connection counts as dead. */
const DEAD_SEND_UNACKED_IN_A_ROW = 2

/** What sending asks of its siblings. */
export interface SendingCalls {
  getPoolIdForChat(chatId: string): string | undefined
  getConnectionForChat(chatId: string): RelayConnection | undefined
  /** Closes a socket that no longer answers, and reconnects. */
  dropLostSocket(connection: RelayConnection): void
  /** Relays give everybody their own envelopes back. */
  noteSent(envelope: TransportEnvelope): void
}

/** An envelope that somebody wants to know about until it is acknowledged or given up. */
interface TrackedEnvelope {
  readonly envelope: TransportEnvelope
  poolId: string
  /** Where it was last written; nothing while it is queued. */
  flight: Flight | undefined
  resent: boolean
  /** Microseconds. */
  sentAt: number | undefined
  waiters: { resolve: () => void; reject: (error: Error) => void }[]
}

interface Flight {
  readonly connection: RelayConnection
  readonly socket: WebSocket
  /** Its place in the traffic of the socket. */
  readonly mark: number
  /** What had left the socket's buffer at the last look. */
  left: number
  /** Whether the envelope stood in a moving buffer at the last look. */
  held: boolean
  deadline: ReturnType<typeof setTimeout>
}

/** Takes envelopes to their pools and follows them until they are acknowledged. */
export class EnvelopeSender {
  /** What waits for its pool: by pool id, then by envelope id. */
  readonly #queues = new Map<string, Map<string, TransportEnvelope>>()
  readonly #tracked = new Map<string, TrackedEnvelope>()
  /** Ids of envelopes given up: a late acknowledgement still counts. */
  readonly #unacked = new Set<string>()
  readonly #traffic = new SocketTraffic()

  constructor(
    private readonly state: RouterState,
    private readonly calls: SendingCalls,
  ) {}

  /** Resolves when the relay acknowledges. After most failures the envelope still waits for its pool. */
  async sendTransportEnvelopeTracked(envelope: TransportEnvelope): Promise<void> {
    const poolId = this.calls.getPoolIdForChat(envelope.c)
    if (poolId === undefined) throw new Error(`[PoolRouter] No pool for chat: ${envelope.c}`)
    const entry = this.#tracked.get(envelope.id) ?? this.#track(envelope, poolId)
    const acknowledged = new Promise<void>((resolve, reject) =>
      entry.waiters.push({ resolve, reject }),
    )
    if (!hasLiveConnection(this.state, poolId))
      reject(entry, `Not connected: pool of ${envelope.c} has no live connection`)
    this.flush(poolId)
    return acknowledged
  }

  /** Sent once, and nobody learns whether it arrived. */
  sendTransportEnvelope(envelope: TransportEnvelope): void {
    if (envelope.route === 'knock') return this.#sendKnock(envelope)
    const poolId = this.calls.getPoolIdForChat(envelope.c)
    if (poolId === undefined) {
      console.warn(`[PoolRouter] No pool for chat ${envelope.c}: ${envelope.id} not sent`)
      return
    }
    this.#enqueue(poolId, envelope)
    this.flush(poolId)
  }

  /** Sends now or never; answers which. */
  sendTransportEnvelopeEphemeral(envelope: TransportEnvelope): boolean {
    const poolId = this.calls.getPoolIdForChat(envelope.c)
    const connection = this.calls.getConnectionForChat(envelope.c)
    if (poolId === undefined || !this.state.poolReadySet.has(poolId) || !isOpen(connection))
      return false
    this.#write(connection.ws, envelope)
    return true
  }

  /** Bytes that the chat's socket still has to write; null without an open connection. */
  bufferedAmountForChat(chatId: string): number | null {
    const connection = this.calls.getConnectionForChat(chatId)
    return isOpen(connection) ? connection.ws.bufferedAmount : null
  }

  /** Resolves once the chat has a connection that takes messages. */
  async whenChatRoutable(chatId: string, signal?: AbortSignal): Promise<void> {
    const isRoutable = () => isOpen(this.calls.getConnectionForChat(chatId))
    if (isRoutable()) return
    const { poolReady, connection } = this.state.listeners
    const stops: (() => void)[] = []
    try {
      await new Promise<void>((resolve, fail) => {
        const abort = () => fail(new Error('whenChatRoutable aborted'))
        if (signal?.aborted) return abort()
        const check = () => {
          if (isRoutable()) resolve()
        }
        signal?.addEventListener('abort', abort)
        stops.push(poolReady.add(check), connection.add(check), () =>
          signal?.removeEventListener('abort', abort),
        )
      })
    } finally {
      for (const stop of stops) stop()
    }
  }

  /** Sends what waits for the pool, once it is ready and has a connection. */
  flush(poolId: string): void {
    const queue = this.#queues.get(poolId)
    if (!queue?.size || !this.state.poolReadySet.has(poolId)) return
    const connection = connectionForPool(this.state, poolId)
    if (!isOpen(connection)) return

    let sent = 0
    for (const [id, envelope] of queue) {
      queue.delete(id)
      const mark = this.#write(connection.ws, envelope)
      const entry = this.#tracked.get(id)
      if (entry) this.#follow(entry, { connection, socket: connection.ws, mark })
      sent++
    }
    if (sent > 1) console.log(`[PoolRouter] Sent ${sent} waiting envelopes`)
  }

  /** When (µs) an envelope was last sent; nothing when it is not tracked. */
  sentAt(envelopeId: string): number | undefined {
    return this.#tracked.get(envelopeId)?.sentAt
  }

  /** Counts the envelope as acknowledged, and tells the listeners. */
  takeAck(connection: RelayConnection, { eventId, chatId }: AckPayload): void {
    connection.unackedInARow = 0
    const entry = this.#tracked.get(eventId)
    if (entry) {
      const { flight, resent } = entry
      // The answer to an envelope sent twice may mean either.
      if (flight && !resent) this.#traffic.noteAck(flight.socket, flight.mark)
      this.#drop(entry)
      this.#queues.get(entry.poolId)?.delete(eventId)
      this.#report(entry.envelope, 'acked')
      for (const { resolve } of entry.waiters) resolve()
    } else if (this.#unacked.delete(eventId)) {
      this.#report({ id: eventId, c: chatId }, 'acked')
    }
    this.state.listeners.ack.emit(eventId, chatId, connection.serverId)
  }

  /** What was in flight on a lost connection waits for its pool again. */
  requeue(connection: RelayConnection): void {
    const lost = [...this.#tracked.values()].filter(
      ({ flight }) => flight?.connection === connection,
    )
    const waiting = new Map(lost.map(({ poolId }) => [poolId, this.#queues.get(poolId)]))
    for (const poolId of waiting.keys()) this.#queues.delete(poolId)
    for (const entry of lost) {
      land(entry)
      entry.resent = false
      this.#enqueue(entry.poolId, entry.envelope)
    }
    // What waited already was handed over later.
    for (const [poolId, queue] of waiting) this.#append(poolId, queue)

    for (const entry of this.#tracked.values())
      if (entry.waiters.length && !hasLiveConnection(this.state, entry.poolId))
        reject(entry, `Not connected: connection to ${connection.url} lost`)
    for (const poolId of waiting.keys()) this.flush(poolId)
  }

  /** Tells those who wait for a pool that no relay takes it; what they sent stays queued. */
  rejectWaiters(poolId: string, reason: string): void {
    for (const entry of this.#tracked.values())
      if (entry.poolId === poolId)
        reject(entry, `Not connected: pool ${poolId.slice(0, 16)}… ${reason}`)
  }

  /** Queued and tracked envelopes follow a pool whose id changed. */
  moveEnvelopes(oldPoolId: string, newPoolId: string): void {
    for (const entry of this.#tracked.values())
      if (entry.poolId === oldPoolId) entry.poolId = newPoolId
    this.#append(newPoolId, this.#queues.get(oldPoolId))
    this.#queues.delete(oldPoolId)
    this.flush(newPoolId)
  }

  /** Anybody may knock: neither queue nor a proven pool is needed. */
  #sendKnock(envelope: TransportEnvelope): void {
    const connection = this.calls.getConnectionForChat(envelope.c)
    if (isOpen(connection)) this.#write(connection.ws, envelope)
    else console.warn(`[PoolRouter] No connection for knock: ${envelope.c}`)
  }

  #track(envelope: TransportEnvelope, poolId: string): TrackedEnvelope {
    this.#unacked.delete(envelope.id)
    const entry: TrackedEnvelope = {
      envelope,
      poolId,
      flight: undefined,
      resent: false,
      sentAt: undefined,
      waiters: [],
    }
    this.#tracked.set(envelope.id, entry)
    this.#enqueue(poolId, envelope)
    return entry
  }

  #enqueue(poolId: string, envelope: TransportEnvelope): void {
    const queue = this.#queueOf(poolId)
    if (queue.has(envelope.id)) return
    queue.set(envelope.id, envelope)
    count('net.envelope.queued', envelope)
    if (this.#tracked.has(envelope.id)) this.#report(envelope, 'queued')
  }

  #queueOf(poolId: string): Map<string, TransportEnvelope> {
    const queue = this.#queues.get(poolId) ?? new Map<string, TransportEnvelope>()
    this.#queues.set(poolId, queue)
    return queue
  }

  #append(poolId: string, later: ReadonlyMap<string, TransportEnvelope> = new Map()): void {
    const queue = this.#queueOf(poolId)
    for (const [id, envelope] of later) queue.set(id, envelope)
  }

  #write(socket: WebSocket, envelope: TransportEnvelope): number {
    count('net.envelope.sent', envelope)
    this.calls.noteSent(envelope)
    return this.#traffic.send(socket, JSON.stringify(envelope))
  }

  #follow(entry: TrackedEnvelope, way: Pick<Flight, 'connection' | 'socket' | 'mark'>): void {
    land(entry)
    entry.sentAt = nowMicroseconds()
    const left = this.#traffic.left(way.socket)
    entry.flight = { ...way, left, held: false, deadline: this.#deadline(entry) }
    this.#report(entry.envelope, 'sent')
  }

  #deadline = (entry: TrackedEnvelope, withinMs = this.state.config.ackTimeout) =>
    setTimeout(() => this.#judge(entry), withinMs)

  /** No acknowledgement came in time: the envelope is sent once more, then given up. */
  #judge(entry: TrackedEnvelope): void {
    const { flight, envelope, poolId } = entry
    if (!flight) return
    const grace = this.#graceOf(flight)
    if (grace > 0) {
      flight.deadline = this.#deadline(entry, grace)
      return
    }
    if (entry.resent) return this.#giveUp(entry, flight.connection)
    land(entry)
    entry.resent = true
    count('net.envelope.resent', envelope)
    console.warn(`[PoolRouter] No acknowledgement for ${envelope.id}, sending it once more`)
    this.#enqueue(poolId, envelope)
    this.flush(poolId)
  }

  /**
   * How long (ms) the relay may still take. The line may be slow: as long as it moves what was sent
   * before the envelope, megabytes of a file perhaps, the relay is not late.
   */
  #graceOf(flight: Flight): number {
    const { socket, mark } = flight
    const { ackTimeout } = this.state.config
    const left = this.#traffic.left(socket)
    const wasHeld = flight.held
    flight.held = left > flight.left && left < mark
    flight.left = left
    if (flight.held || wasHeld) return ackTimeout
    const { acked, ackedAt } = this.#traffic.of(socket)
    return acked < mark ? ackedAt + ackTimeout - performance.now() : 0
  }

  #giveUp(entry: TrackedEnvelope, connection: RelayConnection): void {
    const { envelope } = entry
    this.#drop(entry)
    this.#unacked.add(envelope.id)
    const [oldest] = this.#unacked
    if (this.#unacked.size > MAX_UNACKED_REMEMBERED) this.#unacked.delete(oldest!)
    count('net.envelope.unacked', envelope)
    console.warn(`[PoolRouter] Envelope ${envelope.id} given up: never acknowledged`)
    this.#report(envelope, 'unacked')
    reject(entry, `ACK timeout for ${envelope.id}`)
    this.#doubt(connection, envelope)
  }

  #doubt(connection: RelayConnection, envelope: TransportEnvelope): void {
    if (++connection.unackedInARow < DEAD_SEND_UNACKED_IN_A_ROW) return
    if (this.state.connections.get(connection.serverId) !== connection || !connection.ws) return
    connection.unackedInARow = 0
    count('net.connection.sendDead', envelope)
    console.warn(`[PoolRouter] ${connection.url} acknowledges nothing, reconnecting`)
    this.calls.dropLostSocket(connection)
  }

  #drop(entry: TrackedEnvelope): void {
    land(entry)
    this.#tracked.delete(entry.envelope.id)
  }

  #report({ id, c }: Pick<TransportEnvelope, 'id' | 'c'>, state: EnvelopeSendState): void {
    this.state.listeners.envelopeState.emit(id, c, state)
  }
}

/** The envelope is no longer on its way. */
function land(entry: TrackedEnvelope): void {
  clearTimeout(entry.flight?.deadline)
  entry.flight = undefined
}

function reject(entry: TrackedEnvelope, reason: string): void {
  const { waiters } = entry
  entry.waiters = []
  for (const waiter of waiters) waiter.reject(new Error(reason))
}

const count = (what: string, { c }: TransportEnvelope) => countWork(what, 1, c)
