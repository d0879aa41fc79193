/*
 * Sends questions to the relay that serves a chat and matches incoming frames to the callers
 * waiting for them. Prices and ICE servers go through `PendingRequests`, whose keys include the
 * relay, so an answer from another relay finds no entry. Verdicts instead use the shared `ack` and
 * `knockRefused` listeners, because each knock needs its own result. Refusals reach those
 * listeners through the error handler set up in the constructor, which first checks which relay
 * sent them.
 */
import type { TransportEnvelope } from '@/protocol/types'
import { isOpen, sendFrame } from './connection-helpers'
import { KNOCK_REFUSAL_CODES, type ServerFrames } from './frames'
import type { RelayConnection, RelayKnockRefusal, RouterState } from './router-state'
import { RelayError } from './relay-error'
import { connectionForChat } from './routing'
import type { EnvelopeSender } from './sending'

export type KnockPrice = ServerFrames['knock_terms']

/**
 * `unknown` says only that no matching answer came in time; the knock may still have reached the
 * relay.
 */
export type KnockVerdict =
  | { outcome: 'accepted' }
  | { outcome: 'refused'; code: string }
  | { outcome: 'unknown' }

/** Stands for every mailbox that is in none of our pools. */
const ANY_MAILBOX = '__v'

/**
 * Request/response exchanges with a relay: a knock's price, a knock's verdict and ICE servers for
 * calls. Only the relay that was asked can answer.
 */
export class RelayRequests {
  /** Pending price requests, by relay and mailbox. */
  readonly #prices = new PendingRequests<string, KnockPrice>()
  /**
   * Keyed by relay alone because the request carries no chat: the answer serves every caller on
   * that connection.
   */
  readonly #iceServers = new PendingRequests<RelayConnection, ServerFrames['ice_servers']>()

  constructor(
    private readonly state: RouterState,
    private readonly sender: Pick<EnvelopeSender, 'sendTransportEnvelope'>,
  ) {
    // `on` gives no way to unsubscribe, so a second instance on the same state would emit each
    // knock refusal twice.
    const { frames } = state
    frames.on('ice_servers', (relay, answer) => this.#iceServers.answer(relay, answer))
    frames.on('knock_terms', (relay, price) =>
      this.#prices.answer(priceKey(relay, price.chatId), price),
    )
    frames.on('error', (relay, error) => {
      if (KNOCK_REFUSAL_CODES.has(error.code)) this.#handleKnockRefusal(relay, error)
    })
  }

  async askKnockPrice(chatId: string, withinMs = 10_000): Promise<KnockPrice> {
    const connection = connectionForChat(this.state, chatId)
    if (!connection) throw new RelayError(`[PoolRouter] No connection for chat: ${chatId}`)
    return this.#prices.ask(priceKey(connection, chatId), {
      send: () => sendFrame(connection, 'knock_probe', { chatId }),
      withinMs,
      timeoutMessage: '[PoolRouter] Релей не назвал цену стука',
    })
  }

  /**
   * Sends a knock and returns the relay's verdict. Resolves with "unknown" on timeout instead of
   * rejecting.
   */
  async sendKnockAwaitingVerdict(
    envelope: TransportEnvelope,
    withinMs = 10_000,
  ): Promise<KnockVerdict> {
    const { ack, knockRefused } = this.state.listeners
    // Noted before sending, so that an ack with the right id from another relay does not count as
    // acceptance.
    const asked = connectionForChat(this.state, envelope.c)?.serverId
    const stops: (() => void)[] = []
    const verdict = await new Promise<KnockVerdict>((settle) => {
      const limit = setTimeout(() => settle({ outcome: 'unknown' }), withinMs)
      // Whichever comes first decides, as later calls to `settle` have no effect. The listeners
      // must be added before the send below, or an answer emitted during it would be missed.
      stops.push(
        () => clearTimeout(limit),
        ack.add(
          (id, _, relay) =>
            id === envelope.id && relay === asked && settle({ outcome: 'accepted' }),
        ),
        knockRefused.add(
          (refusal) =>
            concerns(refusal, envelope) && settle({ outcome: 'refused', code: refusal.code }),
        ),
      )
      this.sender.sendTransportEnvelope(envelope)
    })
    // Without this, each knock would leave its two listeners in the shared state.
    for (const stop of stops) stop()
    return verdict
  }

  /**
   * The chat only selects the relay and is not sent.
   */
  async requestIceServers(chatId: string, withinMs = 5000): Promise<ServerFrames['ice_servers']> {
    const connection = connectionForChat(this.state, chatId)
    if (!isOpen(connection)) throw new RelayError('No connection for ice_request')
    return this.#iceServers.ask(connection, {
      send: () => sendFrame(connection, 'ice_request', {}),
      withinMs,
      timeoutMessage: 'ice_request timed out',
    })
  }

  #handleKnockRefusal(relay: RelayConnection, { code, id, chatId }: ServerFrames['error']): void {
    // A refusal without a mailbox is checked against the relay that `ANY_MAILBOX` routes to. If
    // mailbox M routes to relay A, a refusal for M from relay B stops here.
    if (connectionForChat(this.state, chatId ?? ANY_MAILBOX) !== relay) return
    console.warn(`[PoolRouter] Knock refused: ${code}, ${id ?? '?'}, ${chatId ?? '?'}`)
    this.state.listeners.knockRefused.emit({
      code,
      ...(id !== undefined && { frameId: id }),
      ...(chatId !== undefined && { mailbox: chatId }),
    })
  }
}

/**
 * Whether a refusal applies to this knock. One with no envelope id and no mailbox applies to every
 * knock.
 */
const concerns = ({ frameId, mailbox }: RelayKnockRefusal, { id, c }: TransportEnvelope) =>
  frameId ? frameId === id : !mailbox || mailbox === c

/**
 * The same mailbox on relays A and B gives two keys, so B's price cannot answer a request made to
 * A.
 */
const priceKey = ({ serverId }: RelayConnection, mailbox: string) => `${serverId} ${mailbox}`

interface RequestOptions {
  send: () => void
  withinMs: number
  /** Error message to reject with on timeout. */
  timeoutMessage: string
}

/** Deduplicates requests by key: concurrent callers share one request and its response. */
class PendingRequests<Key, Result> {
  /**
   * Holds unanswered requests only: an entry goes when it is answered or times out, so this is no
   * cache.
   */
  readonly #open = new Map<Key, { promise: Promise<Result>; settle: (answer: Result) => void }>()

  /**
   * A caller that joins an open request also takes over its time limit. If the first asked with
   * 10,000 ms and the second with 20, the second may wait for the rest of the 10,000.
   */
  ask(key: Key, { send, withinMs, timeoutMessage }: RequestOptions): Promise<Result> {
    const open = this.#open.get(key)
    if (open) return open.promise
    let settle: (answer: Result) => void
    const promise = new Promise<Result>((resolve, reject) => {
      const limit = setTimeout(() => {
        // Removed so that the next `ask` sends afresh; an answer arriving after this is ignored
        // unless a new request is open.
        this.#open.delete(key)
        reject(new RelayError(timeoutMessage, 'timeout'))
      }, withinMs)
      settle = (answer) => {
        // A timer left running would later delete a newer request under the same key. With a 5 s
        // limit, an answer at 1 s and a new request at 3 s, the old timer would remove that
        // request at 5 s.
        clearTimeout(limit)
        resolve(answer)
      }
    })
    // The promise callback has already run by now, so `settle` is assigned. The entry is stored
    // before `send` so that an answer or another `ask` during sending finds it.
    this.#open.set(key, { promise, settle: settle! })
    send()
    return promise
  }

  /**
   * Does nothing when no request is open for the key, as with unasked or repeated answers. Waiting
   * callers resume only after the entry is deleted, so asking again from there starts a new
   * request.
   */
  answer(key: Key, answer: Result): void {
    this.#open.get(key)?.settle(answer)
    this.#open.delete(key)
  }
}
