import type { EvictedPayload } from '@/relay/frames'
import { withFields, readMessage, type Fields, type Message } from './message'
import { matchesFields } from './record'

/** Selects the outgoing messages that a rule applies to. An empty object matches all of them. */
export interface RuleMatch {
  client?: string
  /** A frame type, or "envelope". */
  type?: string
  chat?: string
  id?: string
  cl?: string
  /** Removes the rule after it has matched this many messages. */
  times?: number
}

export type RuleAction =
  | 'drop'
  | 'twice'
  /** Drops the envelope and remembers it for the client's next "evicted" frame. */
  | 'evict'
  /**
   * Delays the message by this many milliseconds. A range picks a random delay, which reorders
   * messages.
   */
  | { delay: number | [from: number, to: number] }
  /** Corrupts one character of the named string field. */
  | { damage: string }
  /** Overwrites fields of the payload or envelope. */
  | { set: Fields }
  /** Sends this frame or text instead. */
  | { instead: object | string }

interface Rule {
  match: Omit<RuleMatch, 'times'>
  left: number
  action: RuleAction
}

/** Fault-injection rules for messages sent to clients. The oldest matching rule applies. */
export class Rules {
  readonly #rules = new Set<Rule>()
  readonly #evicted = new Map<string, Message[]>()

  add({ times = Infinity, ...match }: RuleMatch, action: RuleAction): () => void {
    const rule: Rule = { match, left: times, action }
    this.#rules.add(rule)
    return () => void this.#rules.delete(rule)
  }

  pass(client: string, message: Message, send: (message: Message) => void): void {
    const rule = this.#rules.size > 0 && this.#find(client, message)
    if (!rule) return send(message)
    if (--rule.left <= 0) this.#rules.delete(rule)
    this.#act(rule.action, client, message, send)
  }

  /**
   * Builds the "evicted" payload for a client and clears its list. The first `named` envelopes are
   * listed individually and the rest are summarized by chat.
   */
  evicted(client: string, named = Infinity): EvictedPayload {
    const lost = (this.#evicted.get(client) ?? []).map(({ chat, id, body }) => ({
      c: chat,
      id,
      ts: Number(body.ts),
    }))
    this.#evicted.delete(client)
    const folded = new Map<string, number>()
    for (const { c, ts } of lost.slice(named)) folded.set(c, Math.min(ts, folded.get(c) ?? ts))
    return {
      frames: lost.length,
      lost: lost.slice(0, named),
      folded: Object.fromEntries(folded),
      chats: Object.fromEntries(lost.map(({ c }) => [c, true])),
    }
  }

  #find(client: string, message: Message): Rule | undefined {
    const { type, chat, id, body } = message
    const subject = { client, type, chat, id, cl: body.cl }
    for (const rule of this.#rules) if (matchesFields(rule.match, subject)) return rule
    return undefined
  }

  #act(
    action: RuleAction,
    client: string,
    message: Message,
    send: (message: Message) => void,
  ): void {
    if (action === 'drop') return
    if (action === 'evict') {
      if (message.type === 'envelope')
        this.#evicted.set(client, [...(this.#evicted.get(client) ?? []), message])
      return
    }
    if (action === 'twice') {
      send(message)
      return send(message)
    }
    if ('delay' in action) return void setTimeout(send, delayOf(action.delay), message).unref()
    if ('damage' in action) return send(damaged(message, action.damage))
    if ('set' in action) return send(withFields(message, action.set))
    send(asMessage(action.instead))
  }
}

/** Converts a frame object or raw text to a `Message`. */
export const asMessage = (frame: object | string): Message =>
  readMessage(typeof frame === 'string' ? frame : JSON.stringify(frame))

const delayOf = (delay: number | [number, number]): number =>
  typeof delay === 'number' ? delay : delay[0] + Math.random() * (delay[1] - delay[0])

function damaged(message: Message, field: string): Message {
  const text = message.body[field]
  if (typeof text !== 'string') return message
  const at = text.length >> 1
  // Both letters are hex digits, so the value stays well-formed in hex and in base64.
  const other = text[at] === 'a' ? 'b' : 'a'
  return withFields(message, { [field]: text.slice(0, at) + other + text.slice(at + 1) })
}
