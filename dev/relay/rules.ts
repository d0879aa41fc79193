import type { EvictedPayload } from '@/relay/frames'
import { changed, readMessage, type Members, type Message } from './message'
import { fits } from './record'

/** Names the messages to clients that a rule is for; without members, all of them. */
export interface RuleMatch {
  client?: string
  /** "envelope" for envelopes. */
  type?: string
  chat?: string
  id?: string
  cl?: string
  /** How many messages the rule is for, before it ends. */
  times?: number
}

export type RuleAction =
  | 'drop'
  | 'twice'
  /** Drops, and remembers for the client's "evicted". */
  | 'evict'
  /** Milliseconds; a range shuffles. */
  | { delay: number | [from: number, to: number] }
  /** Changes one character of that text. */
  | { damage: string }
  /** Overwrites members of the payload or envelope. */
  | { set: Members }
  /** Sends this frame or text in its place. */
  | { instead: object | string }

interface Rule {
  match: Omit<RuleMatch, 'times'>
  left: number
  action: RuleAction
}

/** What happens to messages on their way to clients. The oldest rule that fits decides. */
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

  /** Tells, and forgets, what was evicted for a client: so many one by one, the rest by chat. */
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
    for (const rule of this.#rules) if (fits(rule.match, subject)) return rule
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
    if ('set' in action) return send(changed(message, action.set))
    send(asMessage(action.instead))
  }
}

/** A frame, or any text at all, as it goes to a client. */
export const asMessage = (frame: object | string): Message =>
  readMessage(typeof frame === 'string' ? frame : JSON.stringify(frame))

const delayOf = (delay: number | [number, number]): number =>
  typeof delay === 'number' ? delay : delay[0] + Math.random() * (delay[1] - delay[0])

function damaged(message: Message, member: string): Message {
  const text = message.body[member]
  if (typeof text !== 'string') return message
  const at = text.length >> 1
  // Both letters are hex digits: the text keeps its form, whatever it encodes.
  const other = text[at] === 'a' ? 'b' : 'a'
  return changed(message, { [member]: text.slice(0, at) + other + text.slice(at + 1) })
}
