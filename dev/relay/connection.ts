import type { Duplex } from 'node:stream'
import type { WebSocket } from 'ws'
import type { IceServer, ServerFrames } from '@/relay/frames'
import type { Client, Hub } from './hub'
import { isKnock, isPaid, knockTerms } from './knocks'
import { frame, readMessage, type Message } from './message'
import { change, HIDDEN, nextPiece, told } from './presence'
import type { FrameRecord } from './record'
import { closeRound, openRound, slugOf, type Pools, type Round } from './rounds'
import type { Rules } from './rules'

export interface Switches {
  /** Takes connections, but never opens the socket. */
  stalled: boolean
  /** Bits of work asked for a knock. */
  difficulty: number
  /** The code that refuses all knocks; empty for none. */
  knocks: string
  /** Length of a piece of presence answers; 0 for the whole list. */
  piece: number
  /** How long accepted envelopes come back to new subscribers; 0 keeps nothing. */
  replayMs: number
  /** Microseconds by which the relay's clock is wrong. */
  clockShift: number
}

/** What a connection needs of its relay. */
export interface Surroundings {
  hub: Hub
  pools: Pools
  iceServers: IceServer[]
  switches: Switches
  rules: Rules
  record: FrameRecord | undefined
  /** Microseconds since 1970. */
  now(): number
  peers(caller: Caller): ServerFrames['peers']
}

export interface Caller {
  name: string
  /** What the address held before "/ws". */
  path: string
  /** The host that the client called. */
  host: string
}

/** One client's connection: reads what arrives, and answers. */
export class Connection implements Client {
  /** Slugs of the accepted pools by pool id. */
  readonly #accepted = new Map<string, string>()
  readonly #chats = new Set<string>()
  #round: Round = { poolIds: [], challenges: new Map() }
  #presence = HIDDEN

  constructor(
    readonly caller: Caller,
    readonly socket: WebSocket,
    private readonly stream: Duplex,
    private readonly relay: Surroundings,
  ) {}

  take(text: string): void {
    const message = readMessage(text)
    this.relay.record?.add(this.caller.name, 'in', message)
    if (message.type === 'envelope') this.#takeEnvelope(message)
    else this.#takeFrame(message)
  }

  /** Sends a message, unless a rule says otherwise. */
  deliver(message: Message): void {
    this.relay.rules.pass(this.caller.name, message, this.transmit)
  }

  readonly transmit = (message: Message): void => {
    if (this.socket.readyState !== this.socket.OPEN) return
    this.relay.record?.add(this.caller.name, 'out', message)
    this.#gather()
    this.socket.send(message.text)
  }

  /** Forgets an accepted pool and the subscriptions under it. */
  withdraw(poolId: string): void {
    this.#accepted.delete(poolId)
    for (const chat of this.#chats) if (!this.#serves(chat)) this.#unsubscribe(chat)
  }

  /** Takes the client out of everything that others see. */
  leave(): void {
    for (const chat of this.#chats) this.#unsubscribe(chat)
    change(this.relay.hub, this, this.#presence, HIDDEN, this.relay.now())
    this.#presence = HIDDEN
  }

  /** Lets all that is sent in one turn leave in one write. */
  #gather(): void {
    if (this.stream.writableCorked > 0) return
    this.stream.cork()
    process.nextTick(() => this.stream.uncork())
  }

  #answer<Type extends keyof ServerFrames>(type: Type, payload: ServerFrames[Type]): void {
    this.deliver(frame(type, payload))
  }

  #takeEnvelope(envelope: Message): void {
    const { hub, switches } = this.relay
    const { id, chat } = envelope
    const refusal = this.#refusal(envelope)
    if (refusal) return this.#answer('error', { code: refusal, chatId: chat, id })
    const now = this.relay.now()
    // One time for both: a sample in which the relay took longer than the whole trip is refused.
    this.#answer('ack', { eventId: id, chatId: chat, t2: now, t3: now })
    if (switches.replayMs > 0 && !envelope.body.cl) hub.keep(envelope, switches.replayMs)
    hub.pass(envelope)
  }

  #refusal(envelope: Message): string {
    const { difficulty, knocks } = this.relay.switches
    if (!isKnock(envelope)) return this.#serves(envelope.chat) ? '' : 'pool_auth_required'
    return knocks || (isPaid(envelope, difficulty, this.relay.now()) ? '' : 'knock_underpaid')
  }

  #takeFrame({ type, chat, body }: Message): void {
    const { hub, pools, switches } = this.relay
    switch (type) {
      case 'pool_auth_request':
        this.#round = openRound(body, pools)
        return this.#answer('pool_challenge', {
          challenges: Object.fromEntries(this.#round.challenges),
        })
      case 'pool_proof': {
        const results = closeRound(this.#round, body, this.caller.host, pools)
        for (const [id, holds] of results) if (holds) this.#accepted.set(id, slugOf(id, pools))
        return this.#answer('pool_authorized', { results: Object.fromEntries(results) })
      }
      case 'subscribe':
        return chat ? this.#subscribe(chat) : undefined
      case 'unsubscribe':
        this.#unsubscribe(chat)
        return this.#answer('unsubscribed', { chatId: chat })
      case 'peers_request':
        return this.#answer('peers', this.relay.peers(this.caller))
      case 'ice_request':
        return this.#answer('ice_servers', { servers: this.relay.iceServers })
      case 'knock_probe':
        return this.#answer('knock_terms', knockTerms(chat, switches.difficulty, this.relay.now()))
      case 'ping': {
        const now = this.relay.now()
        const before = this.#presence
        this.#presence = told(before, body)
        change(hub, this, before, this.#presence, now)
        const piece = nextPiece(hub, this.#presence, switches.piece)
        const t1 = typeof body.t1 === 'number' ? { t1: body.t1 } : {}
        return this.#answer('pong', { ...t1, t2: now, t3: now, ...piece })
      }
    }
  }

  #subscribe(chat: string): void {
    const { hub, switches } = this.relay
    if (!this.#serves(chat))
      return this.#answer('error', { code: 'pool_auth_required', chatId: chat })
    this.#chats.add(chat)
    hub.subscribers.add(chat, this)
    this.#answer('subscribed', { chatId: chat })
    for (const message of hub.kept(chat, switches.replayMs)) this.deliver(message)
  }

  #unsubscribe(chat: string): void {
    this.#chats.delete(chat)
    this.relay.hub.subscribers.remove(chat, this)
  }

  /** Whether the chat's pool is accepted here: its slug stands before the first ":". */
  #serves(chat: string): boolean {
    const slug = chat.split(':', 1)[0]
    for (const accepted of this.#accepted.values()) if (accepted === slug) return true
    return false
  }
}
