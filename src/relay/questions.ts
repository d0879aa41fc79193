/*
 * Sends questions to relays and turns the frames that come back later into settled promises.
 * Prices and ICE servers go through a table of open questions, where an incoming frame finds its
 * waiting callers by chat or by connection. The verdict on a knock comes through the router's
 * shared listeners instead, since an ack or a refusal may concern other envelopes too. Each wait
 * has a time limit.
 */
import type { TransportEnvelope } from '@/protocol/types'
import { isOpen, sendFrame } from './carriers'
import type { ServerFrames } from './frames'
import type { RelayConnection, RelayKnockRefusal, RouterState } from './state'

export type KnockPrice = ServerFrames['knock_terms']

export type KnockVerdict =
  | { outcome: 'accepted' }
  | { outcome: 'refused'; code: string }
  | { outcome: 'unknown' }

/** What questions ask of their siblings. */
export interface QuestionCalls {
  getConnectionForChat(chatId: string): RelayConnection | undefined
  sendTransportEnvelope(envelope: TransportEnvelope): void
}

/** Questions that a relay answers: the price and verdict of a knock, servers for calls. */
export class RelayQuestions {
  /** By mailbox chat. */
  readonly #prices = new OpenQuestions<string, KnockPrice>()
  /**
   * Keyed by connection because the answer is matched by nothing else: chats served by the same
   * connection share one request.
   */
  readonly #iceServers = new OpenQuestions<RelayConnection, ServerFrames['ice_servers']>()

  constructor(
    private readonly state: RouterState,
    private readonly calls: QuestionCalls,
  ) {}

  /**
   * Callers that ask about the same chat while a question is open share its promise and its time
   * limit. If one asks at 0 ms and another at 9000 ms, both with 10,000, both fail at 10,000 ms.
   */
  async askKnockPrice(chatId: string, withinMs = 10_000): Promise<KnockPrice> {
    const connection = this.calls.getConnectionForChat(chatId)
    if (!connection) throw new Error(`[PoolRouter] No connection for chat: ${chatId}`)
    return this.#prices.ask(chatId, {
      send: () => sendFrame(connection, 'knock_probe', { chatId }),
      withinMs,
      silence: '[PoolRouter] Релей не назвал цену стука',
    })
  }

  /** Never fails: silence gives "unknown". */
  async sendKnockAwaitingVerdict(
    envelope: TransportEnvelope,
    withinMs = 10_000,
  ): Promise<KnockVerdict> {
    const { ack, knockRefused } = this.state.listeners
    const stops: (() => void)[] = []
    const verdict = await new Promise<KnockVerdict>((settle) => {
      const limit = setTimeout(() => settle({ outcome: 'unknown' }), withinMs)
      stops.push(
        () => clearTimeout(limit),
        ack.add((id) => id === envelope.id && settle({ outcome: 'accepted' })),
        knockRefused.add(
          (refusal) =>
            concerns(refusal, envelope) && settle({ outcome: 'refused', code: refusal.code }),
        ),
      )
      // Goes last, so that both listeners are in place even if the answer comes during the call.
      this.calls.sendTransportEnvelope(envelope)
    })
    // Whichever of the three settled first, the timer and both listeners must go, or they would
    // outlive this knock.
    for (const stop of stops) stop()
    return verdict
  }

  async requestIceServers(chatId: string, withinMs = 5000): Promise<ServerFrames['ice_servers']> {
    const connection = this.calls.getConnectionForChat(chatId)
    if (!isOpen(connection)) throw new Error('No connection for ice_request')
    return this.#iceServers.ask(connection, {
      send: () => sendFrame(connection, 'ice_request', {}),
      withinMs,
      silence: 'ice_request timed out',
    })
  }

  takeKnockPrice(price: KnockPrice): void {
    this.#prices.answer(price.chatId, price)
  }

  takeIceServers(connection: RelayConnection, answer: ServerFrames['ice_servers']): void {
    this.#iceServers.answer(connection, answer)
  }

  /** An "error" frame with one of the knock codes. */
  takeKnockRefusal({ code, id, chatId }: ServerFrames['error']): void {
    console.warn(`[PoolRouter] Knock refused: ${code}, ${id ?? '?'}, ${chatId ?? '?'}`)
    // Absent fields are left out. With a `frameId` only the envelope of that id is refused,
    // whatever the mailbox; with a mailbox alone, each knock waiting on that chat is.
    this.state.listeners.knockRefused.emit({
      code,
      ...(id !== undefined && { frameId: id }),
      ...(chatId !== undefined && { mailbox: chatId }),
    })
  }
}

/** A refusal that names nothing refuses every knock that waits. */
const concerns = ({ frameId, mailbox }: RelayKnockRefusal, { id, c }: TransportEnvelope) =>
  frameId ? frameId === id : !mailbox || mailbox === c

interface Question {
  send: () => void
  withinMs: number
  /** What the failure says when no answer comes in time. */
  silence: string
}

/** Each question goes out once, however many wait for its answer. */
class OpenQuestions<Key, Answer> {
  readonly #open = new Map<Key, { promise: Promise<Answer>; settle: (answer: Answer) => void }>()

  ask(key: Key, { send, withinMs, silence }: Question): Promise<Answer> {
    const open = this.#open.get(key)
    if (open) return open.promise
    let settle: (answer: Answer) => void
    const promise = new Promise<Answer>((resolve, reject) => {
      const limit = setTimeout(() => {
        this.#open.delete(key)
        reject(new Error(silence))
      }, withinMs)
      settle = (answer) => {
        clearTimeout(limit)
        resolve(answer)
      }
    })
    // The promise has already run its executor, so `settle` is set. The entry must exist before
    // `send`, or an answer given during that call would find nobody.
    this.#open.set(key, { promise, settle: settle! })
    send()
    return promise
  }

  /**
   * An answer to no open question, such as one after the time limit, is dropped. Answers are not
   * kept: the next `ask` for this key sends again.
   */
  answer(key: Key, answer: Answer): void {
    this.#open.get(key)?.settle(answer)
    this.#open.delete(key)
  }
}
