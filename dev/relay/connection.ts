import type { Duplex } from 'node:stream'
import type { WebSocket } from 'ws'
import type { IceServer, ServerFrames } from '@/relay/frames'
import type { Client, Hub } from './hub'
import { isKnock, hasValidWork, knockRequirements } from './knocks'
import { frame, readMessage, stringOrEmpty, type Message } from './message'
import {
  applyPresenceChange,
  HIDDEN,
  nextOnlinePage,
  type Presence,
  presenceAfterPing,
} from './presence'
import type { FrameRecord } from './record'
import { verifyAuthRound, startAuthRound, slugOf, type Pools, type AuthRound } from './pool-auth'
import type { Rules } from './rules'

export interface Switches {
  /** Accept TCP connections but never complete the WebSocket handshake. */
  stalled: boolean
  /** Proof-of-work difficulty for knocks, in bits. */
  difficulty: number
  /** Error code with which all knocks are rejected. Empty to accept knocks. */
  knocks: string
  /** How many watch-list entries one pong covers. 0 covers the whole list. */
  piece: number
  /** Know only the presence of a client's last ping, and not that in its other pools. */
  onePresence: boolean
  /** How long accepted envelopes are replayed to new subscribers. 0 disables replay. */
  replayMs: number
  /** Offset added to the relay's clock, in microseconds. */
  clockShift: number
  /** The STUN and TURN servers that callers are offered. */
  iceServers: IceServer[]
}

/** The relay state and services that a connection uses. */
export interface ConnectionDeps {
  hub: Hub
  pools: Pools
  switches: Switches
  rules: Rules
  record: FrameRecord | undefined
  /** Returns the relay's clock, in microseconds since the Unix epoch. */
  now(): number
  peers(caller: ClientInfo): ServerFrames['peers']
}

export interface ClientInfo {
  name: string
  /** The part of the URL path before "/ws". */
  path: string
  /** The host name that the client connected to. */
  host: string
}

/** One client's connection to the relay. Handles incoming frames and envelopes. */
export class Connection implements Client {
  /** Slugs of the pools that this client has authenticated for, by pool id. */
  readonly #accepted = new Map<string, string>()
  readonly #chats = new Set<string>()
  #round: AuthRound = { poolIds: [], challenges: new Map() }
  /** The client's presence in each pool, by pool id. */
  readonly #presence = new Map<string, Presence>()

  constructor(
    readonly caller: ClientInfo,
    readonly socket: WebSocket,
    private readonly stream: Duplex,
    private readonly relay: ConnectionDeps,
  ) {}

  receive(text: string): void {
    const message = readMessage(text)
    this.relay.record?.add(this.caller.name, 'in', message)
    if (message.type === 'envelope') this.#handleEnvelope(message)
    else this.#handleFrame(message)
  }

  /** Sends a message to the client, subject to the fault-injection rules. */
  deliver(message: Message): void {
    this.relay.rules.pass(this.caller.name, message, this.transmit)
  }

  readonly transmit = (message: Message): void => {
    if (this.socket.readyState !== this.socket.OPEN) return
    this.relay.record?.add(this.caller.name, 'out', message)
    this.#batchWrites()
    this.socket.send(message.text)
  }

  /** Revokes the client's access to a pool and drops its subscriptions in that pool. */
  withdraw(poolId: string): void {
    this.#accepted.delete(poolId)
    for (const chat of this.#chats) if (!this.#serves(chat)) this.#unsubscribe(chat)
  }

  /** Removes the client's subscriptions and presence. */
  leave(): void {
    for (const chat of this.#chats) this.#unsubscribe(chat)
    this.#hide()
  }

  /** Corks the stream so that everything sent in this tick goes out in one write. */
  #batchWrites(): void {
    if (this.stream.writableCorked > 0) return
    this.stream.cork()
    process.nextTick(() => this.stream.uncork())
  }

  #reply<Type extends keyof ServerFrames>(type: Type, payload: ServerFrames[Type]): void {
    this.deliver(frame(type, payload))
  }

  #handleEnvelope(envelope: Message): void {
    const { hub, switches } = this.relay
    const { id, chat } = envelope
    const refusal = this.#refusal(envelope)
    if (refusal) return this.#reply('error', { code: refusal, chatId: chat, id })
    const now = this.relay.now()
    // t2 equals t3 because clients discard a clock sample whose processing time exceeds the round
    // trip.
    this.#reply('ack', { eventId: id, chatId: chat, t2: now, t3: now })
    if (switches.replayMs > 0 && !envelope.body.cl) hub.keep(envelope, switches.replayMs)
    hub.broadcast(envelope)
  }

  #refusal(envelope: Message): string {
    const { difficulty, knocks } = this.relay.switches
    if (!isKnock(envelope)) return this.#serves(envelope.chat) ? '' : 'pool_auth_required'
    return knocks || (hasValidWork(envelope, difficulty, this.relay.now()) ? '' : 'knock_underpaid')
  }

  #handleFrame({ type, chat, body }: Message): void {
    const { hub, pools, switches } = this.relay
    switch (type) {
      case 'pool_auth_request':
        this.#round = startAuthRound(body, pools)
        return this.#reply('pool_challenge', {
          challenges: Object.fromEntries(this.#round.challenges),
        })
      case 'pool_proof': {
        const results = verifyAuthRound(this.#round, body, this.caller.host, pools)
        for (const [id, holds] of results) if (holds) this.#accepted.set(id, slugOf(id, pools))
        return this.#reply('pool_authorized', { results: Object.fromEntries(results) })
      }
      case 'subscribe':
        return chat ? this.#subscribe(chat) : undefined
      case 'unsubscribe':
        this.#unsubscribe(chat)
        return this.#reply('unsubscribed', { chatId: chat })
      case 'peers_request':
        return this.#reply('peers', this.relay.peers(this.caller))
      case 'ice_request':
        return this.#reply('ice_servers', { servers: this.relay.switches.iceServers })
      case 'knock_probe':
        return this.#reply(
          'knock_terms',
          knockRequirements(chat, switches.difficulty, this.relay.now()),
        )
      case 'ping': {
        const now = this.relay.now()
        const pool = stringOrEmpty(body.p)
        const before = this.#presence.get(pool) ?? HIDDEN
        const presence = presenceAfterPing(before, body)
        if (!pool || switches.onePresence) this.#hide(pool)
        applyPresenceChange(hub, this, before, presence, now)
        this.#presence.set(pool, presence)
        const piece = nextOnlinePage(hub, presence, switches.piece)
        const t1 = typeof body.t1 === 'number' ? { t1: body.t1 } : {}
        return this.#reply('pong', { ...t1, t2: now, t3: now, ...piece })
      }
    }
  }

  /** Removes the client's presence in all pools but this one. */
  #hide(except?: string): void {
    for (const [pool, presence] of this.#presence) {
      if (pool === except) continue
      applyPresenceChange(this.relay.hub, this, presence, HIDDEN, this.relay.now())
      this.#presence.delete(pool)
    }
  }

  #subscribe(chat: string): void {
    const { hub, switches } = this.relay
    if (!this.#serves(chat))
      return this.#reply('error', { code: 'pool_auth_required', chatId: chat })
    this.#chats.add(chat)
    hub.subscribers.add(chat, this)
    this.#reply('subscribed', { chatId: chat })
    for (const message of hub.kept(chat, switches.replayMs)) this.deliver(message)
  }

  #unsubscribe(chat: string): void {
    this.#chats.delete(chat)
    this.relay.hub.subscribers.remove(chat, this)
  }

  /**
   * Whether the client has authenticated for the chat's pool. The pool's slug is the part of the
   * chat id before the first ":".
   */
  #serves(chat: string): boolean {
    const slug = chat.split(':', 1)[0]
    for (const accepted of this.#accepted.values()) if (accepted === slug) return true
    return false
  }
}
