import type { Message } from './message'

/** A connection, as far as the hub is concerned. */
export interface Client {
  deliver(message: Message): void
}

/** A relay as it appears in other relays' peer lists. */
export interface Neighbour {
  /** The relay's "host:port". */
  address: string
  poolIds: string[]
}

interface Kept {
  at: number
  message: Message
}

/**
 * State shared by the relays of one cluster: subscriptions, presence and envelopes kept for replay.
 */
export class Hub {
  readonly relays = new Set<Neighbour>()
  readonly subscribers = new SetMap<Client>()
  /** Online connections, by their presence key. */
  readonly online = new SetMap<Client>()
  /** Connections that watch a presence key, by that key. */
  readonly watchers = new SetMap<Client>()
  readonly #kept = new Map<string, Kept[]>()
  #lastUpdate = 0

  broadcast(message: Message): void {
    for (const client of this.subscribers.of(message.chat)) client.deliver(message)
  }

  /** Keeps an envelope for replay to clients that subscribe within `forMs`. */
  keep(message: Message, forMs: number): void {
    const kept = this.#kept.get(message.chat) ?? []
    while (kept[0] && isExpired(kept[0], forMs)) kept.shift()
    kept.push({ at: Date.now(), message })
    this.#kept.set(message.chat, kept)
  }

  kept(chat: string, forMs: number): Message[] {
    const kept = this.#kept.get(chat) ?? []
    return kept.filter((one) => !isExpired(one, forMs)).map(({ message }) => message)
  }

  forgetKept(): void {
    this.#kept.clear()
  }

  /** Returns a strictly increasing timestamp for a presence update. */
  nextUpdateTime(now: number): number {
    return (this.#lastUpdate = Math.max(now, this.#lastUpdate + 1))
  }
}

/** A map from keys to sets, so that a change never has to scan all connections. */
export class SetMap<Member> {
  readonly #groups = new Map<string, Set<Member>>()

  of(key: string): ReadonlySet<Member> {
    return this.#groups.get(key) ?? NOBODY
  }

  /** Returns true if the group was empty before. */
  add(key: string, member: Member): boolean {
    const group = this.#groups.get(key)
    if (!group) this.#groups.set(key, new Set([member]))
    else group.add(member)
    return !group
  }

  /** Returns true if this removal emptied the group. */
  remove(key: string, member: Member): boolean {
    const group = this.#groups.get(key)
    if (!group?.delete(member) || group.size > 0) return false
    return this.#groups.delete(key)
  }
}

const isExpired = ({ at }: Kept, forMs: number): boolean => at + forMs <= Date.now()

const NOBODY: ReadonlySet<never> = new Set()
