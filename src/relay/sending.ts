import { nowMicroseconds } from '@/protocol/time'
import type { TransportEnvelope } from '@/protocol/types'
import { countWork } from '@/base/counters'
import { isOpen } from './connection-helpers'
import type { RelayConnections } from './connections'
import type { AckPayload } from './frames'
import { RelayError } from './relay-error'
import { connectionForChat, connectionsForPool, hasLiveConnection, poolIdForChat } from './routing'
import { SocketTraffic } from './socket-traffic'
import type { EnvelopeSendState, RelayConnection, RouterState } from './router-state'

const MAX_UNACKED_REMEMBERED = 1000
/** A connection is considered dead after this many envelopes in a row go unacknowledged. */
const DEAD_SEND_UNACKED_IN_A_ROW = 2

/** An envelope whose state is tracked until it is acknowledged or abandoned. */
interface TrackedEnvelope {
  readonly envelope: TransportEnvelope
  poolId: string
  /** The current transmission, or undefined while the envelope is queued. */
  flight: Flight | undefined
  resent: boolean
  /** When the envelope was last sent, in microseconds. */
  sentAt: number | undefined
  waiters: { resolve: () => void; reject: (error: Error) => void }[]
}

interface Flight {
  readonly connection: RelayConnection
  readonly socket: WebSocket
  /** The socket's byte offset at the end of this envelope. */
  readonly mark: number
  /** Bytes that had left the socket's buffer at the last check. */
  flushed: number
  /**
   * Whether, at the last check, the envelope was still in the buffer and the buffer was draining.
   */
  held: boolean
  deadline: ReturnType<typeof setTimeout>
}

/** Queues envelopes per pool, sends them, and tracks them until they are acknowledged. */
export class EnvelopeSender {
  /** Envelopes waiting for their pool to become ready, by pool id and then envelope id. */
  readonly #queues = new Map<string, Map<string, TransportEnvelope>>()
  readonly #tracked = new Map<string, TrackedEnvelope>()
  /** The pools of abandoned envelopes by id, kept so that a late ack is still reported. */
  readonly #unacked = new Map<string, string>()
  readonly #traffic = new SocketTraffic()

  constructor(
    private readonly state: RouterState,
    private readonly connections: Pick<RelayConnections, 'dropLostSocket'>,
  ) {
    const { frames, listeners } = state
    frames.on('ack', (connection, ack) => {
      listeners.reply.emit(connection, ack, this.#trackedAt(connection, ack.eventId)?.sentAt)
      this.handleAck(connection, ack)
    })
    listeners.lost.add((connection) => this.#requeue(connection))
    // A silent connection may have been heard again.
    listeners.connectionStatus.add(() => [...this.#queues.keys()].forEach(this.flush))
    listeners.poolAuthFailed.add((poolId, reason) => {
      if (!hasLiveConnection(state, poolId)) this.#rejectWaiters(poolId, reason)
    })
  }

  /**
   * Resolves when the relay acknowledges the envelope. If it rejects for lack of a connection, the
   * envelope stays queued.
   */
  async sendTransportEnvelopeTracked(envelope: TransportEnvelope): Promise<void> {
    const poolId = poolIdForChat(this.state, envelope.c)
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

  /** Takes a tracked envelope out of the queue. Returns false if none is waiting there. */
  withdraw(envelopeId: string): boolean {
    const entry = this.#tracked.get(envelopeId)
    if (!entry || entry.flight) return false
    this.#queues.get(entry.poolId)?.delete(envelopeId)
    this.#drop(entry)
    reject(entry, `${envelopeId} withdrawn`)
    return true
  }

  /** Queues the envelope and sends it once, without waiting for an ack or retrying. */
  sendTransportEnvelope(envelope: TransportEnvelope): void {
    if (envelope.route === 'knock') return this.#sendKnock(envelope)
    const poolId = poolIdForChat(this.state, envelope.c)
    if (poolId === undefined) {
      console.warn(`[PoolRouter] No pool for chat ${envelope.c}: ${envelope.id} not sent`)
      return
    }
    this.#enqueue(poolId, envelope)
    this.flush(poolId)
  }

  /**
   * Sends the envelope only if its pool is ready right now; never queues it. Returns whether it was
   * sent.
   */
  sendTransportEnvelopeEphemeral(envelope: TransportEnvelope): boolean {
    const poolId = poolIdForChat(this.state, envelope.c)
    if (poolId === undefined || !this.state.poolReadySet.has(poolId)) return false
    const connections = connectionsForPool(this.state, poolId).filter(isOpen)
    for (const { ws } of connections) this.#write(ws, envelope)
    return connections.length > 0
  }

  /** Returns the bytes buffered on the chat's socket, or null if it has no open connection. */
  bufferedAmountForChat(chatId: string): number | null {
    const connection = connectionForChat(this.state, chatId)
    return isOpen(connection) ? connection.ws.bufferedAmount : null
  }

  /** Resolves once the chat has an open connection. */
  async whenChatRoutable(chatId: string, signal?: AbortSignal): Promise<void> {
    const isRoutable = () => isOpen(connectionForChat(this.state, chatId))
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

  /**
   * Sends the pool's queued envelopes, provided the pool is ready and connected. Nothing is sent on a silent
   * connection: what its socket has taken still goes out when the network is back, even if the user has
   * deleted it meanwhile.
   */
  readonly flush = (poolId: string): void => {
    const queue = this.#queues.get(poolId)
    if (!queue?.size || !this.state.poolReadySet.has(poolId)) return
    const [connection, ...others] = connectionsForPool(this.state, poolId).filter(isOpen)
    if (!connection || connection.isSilent) return

    let sent = 0
    for (const [id, envelope] of queue) {
      queue.delete(id)
      const mark = this.#write(connection.ws, envelope)
      for (const { ws } of others) this.#write(ws, envelope)
      const entry = this.#tracked.get(id)
      if (entry) this.#startFlight(entry, { connection, socket: connection.ws, mark })
      sent++
    }
    if (sent > 1) console.log(`[PoolRouter] Sent ${sent} waiting envelopes`)
  }

  /** Marks the envelope as acknowledged and notifies the listeners. */
  handleAck(connection: RelayConnection, { eventId, chatId }: AckPayload): void {
    connection.unackedInARow = 0
    const entry = this.#trackedAt(connection, eventId)
    if (entry) {
      const { flight, resent } = entry
      // For a resent envelope, the ack could belong to either copy, so it says nothing about the
      // socket's progress.
      if (flight && !resent) this.#traffic.noteAck(flight.socket, flight.mark)
      this.#drop(entry)
      this.#queues.get(entry.poolId)?.delete(eventId)
      this.#emitState(entry.envelope, 'acked')
      for (const { resolve } of entry.waiters) resolve()
    } else if (connection.poolIds.includes(this.#unacked.get(eventId) ?? '')) {
      this.#unacked.delete(eventId)
      this.#emitState({ id: eventId, c: chatId }, 'acked')
    }
    this.state.listeners.ack.emit(eventId, chatId, connection.serverId)
  }

  /** Returns a tracked envelope that this relay may acknowledge. */
  #trackedAt({ poolIds }: RelayConnection, envelopeId: string): TrackedEnvelope | undefined {
    const entry = this.#tracked.get(envelopeId)
    return entry && poolIds.includes(entry.poolId) ? entry : undefined
  }

  /** Puts the in-flight envelopes of a lost connection back at the front of their pools' queues. */
  #requeue(connection: RelayConnection): void {
    const lost = [...this.#tracked.values()].filter(
      ({ flight }) => flight?.connection === connection,
    )
    const waiting = new Map(lost.map(({ poolId }) => [poolId, this.#queues.get(poolId)]))
    for (const poolId of waiting.keys()) this.#queues.delete(poolId)
    for (const entry of lost) {
      endFlight(entry)
      entry.resent = false
      this.#enqueue(entry.poolId, entry.envelope)
    }
    // Envelopes that were already queued are newer, so they go behind the requeued ones.
    for (const [poolId, queue] of waiting) this.#append(poolId, queue)

    for (const entry of this.#tracked.values())
      if (entry.waiters.length && !hasLiveConnection(this.state, entry.poolId))
        reject(entry, `Not connected: connection to ${connection.url} lost`)
    for (const poolId of waiting.keys()) this.flush(poolId)
  }

  /** Rejects the pending sends for a pool that no relay accepts. Their envelopes stay queued. */
  #rejectWaiters(poolId: string, reason: string): void {
    for (const entry of this.#tracked.values())
      if (entry.poolId === poolId)
        reject(entry, `Not connected: pool ${poolId.slice(0, 16)}… ${reason}`)
  }

  /** Reassigns queued and tracked envelopes after a pool's id has changed. */
  moveEnvelopes(oldPoolId: string, newPoolId: string): void {
    for (const entry of this.#tracked.values())
      if (entry.poolId === oldPoolId) entry.poolId = newPoolId
    this.#append(newPoolId, this.#queues.get(oldPoolId))
    this.#queues.delete(oldPoolId)
    this.flush(newPoolId)
  }

  /** Knocks bypass the queue, because relays accept them without pool authentication. */
  #sendKnock(envelope: TransportEnvelope): void {
    const connection = connectionForChat(this.state, envelope.c)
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
    if (this.#tracked.has(envelope.id)) this.#emitState(envelope, 'queued')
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
    this.state.recentEnvelopes.noteSent(envelope)
    return this.#traffic.send(socket, JSON.stringify(envelope))
  }

  #startFlight(entry: TrackedEnvelope, way: Pick<Flight, 'connection' | 'socket' | 'mark'>): void {
    endFlight(entry)
    entry.sentAt = nowMicroseconds()
    const flushed = this.#traffic.bytesFlushed(way.socket)
    entry.flight = { ...way, flushed, held: false, deadline: this.#deadline(entry) }
    this.#emitState(entry.envelope, 'sent')
  }

  #deadline = (entry: TrackedEnvelope, withinMs = this.state.config.ackTimeout) =>
    setTimeout(() => this.#handleAckTimeout(entry), withinMs)

  /** Handles an ack timeout: resends the envelope the first time and abandons it the second. */
  #handleAckTimeout(entry: TrackedEnvelope): void {
    const { flight, envelope, poolId } = entry
    if (!flight) return
    const grace = this.#remainingGrace(flight)
    if (grace > 0) {
      flight.deadline = this.#deadline(entry, grace)
      return
    }
    if (entry.resent) return this.#giveUp(entry, flight.connection)
    endFlight(entry)
    entry.resent = true
    count('net.envelope.resent', envelope)
    console.warn(`[PoolRouter] No acknowledgement for ${envelope.id}, sending it once more`)
    this.#enqueue(poolId, envelope)
    this.flush(poolId)
  }

  /**
   * Returns how much longer (ms) to wait for the ack. On a slow connection the relay is not late as
   * long as earlier data, such as a large file, is still being written or acknowledged.
   */
  #remainingGrace(flight: Flight): number {
    const { socket, mark } = flight
    const { ackTimeout } = this.state.config
    const flushed = this.#traffic.bytesFlushed(socket)
    const wasHeld = flight.held
    flight.held = flushed > flight.flushed && flushed < mark
    flight.flushed = flushed
    if (flight.held || wasHeld) return ackTimeout
    const { acked, ackedAt } = this.#traffic.of(socket)
    return acked < mark ? ackedAt + ackTimeout - performance.now() : 0
  }

  #giveUp(entry: TrackedEnvelope, connection: RelayConnection): void {
    const { envelope } = entry
    this.#drop(entry)
    this.#unacked.set(envelope.id, entry.poolId)
    const [oldest] = this.#unacked.keys()
    if (this.#unacked.size > MAX_UNACKED_REMEMBERED) this.#unacked.delete(oldest!)
    count('net.envelope.unacked', envelope)
    console.warn(`[PoolRouter] Envelope ${envelope.id} given up: never acknowledged`)
    this.#emitState(envelope, 'unacked')
    reject(entry, `ACK timeout for ${envelope.id}`, 'timeout')
    this.#countUnacked(connection, envelope)
  }

  #countUnacked(connection: RelayConnection, envelope: TransportEnvelope): void {
    if (++connection.unackedInARow < DEAD_SEND_UNACKED_IN_A_ROW) return
    if (this.state.connections.get(connection.serverId) !== connection || !connection.ws) return
    connection.unackedInARow = 0
    count('net.connection.sendDead', envelope)
    console.warn(`[PoolRouter] ${connection.url} acknowledges nothing, reconnecting`)
    this.connections.dropLostSocket(connection)
  }

  #drop(entry: TrackedEnvelope): void {
    endFlight(entry)
    this.#tracked.delete(entry.envelope.id)
  }

  #emitState({ id, c }: Pick<TransportEnvelope, 'id' | 'c'>, state: EnvelopeSendState): void {
    this.state.listeners.envelopeState.emit(id, c, state)
  }
}

/** Cancels the envelope's ack timeout and marks it as no longer in flight. */
function endFlight(entry: TrackedEnvelope): void {
  clearTimeout(entry.flight?.deadline)
  entry.flight = undefined
}

function reject(entry: TrackedEnvelope, reason: string, code?: RelayError['code']): void {
  const { waiters } = entry
  entry.waiters = []
  for (const waiter of waiters) waiter.reject(new RelayError(reason, code))
}

const count = (what: string, { c }: TransportEnvelope) => countWork(what, 1, c)
