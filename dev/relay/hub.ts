import type { Message } from './message'

/** What the hub needs of a connection. */
export interface Client {
  deliver(message: Message): void
}

/** A relay as its neighbours name it. */
export interface Neighbour {
  /** Host and port. */
  address: string
  poolIds: string[]
}

interface Kept {
  at: number
  message: Message
}

/** What relays that stand beside each other share: who listens to a chat, who is online. */
export class Hub {
  readonly relays = new Set<Neighbour>()
  readonly subscribers = new Groups<Client>()
  /** Connections that are online, by presence key. */
  readonly online = new Groups<Client>()
  /** Connections that watch, by presence key. */
  readonly watchers = new Groups<Client>()
  readonly #kept = new Map<string, Kept[]>()
  #lastUpdate = 0

  pass(message: Message): void {
    for (const client of this.subscribers.of(message.chat)) client.deliver(message)
  }

  /** Keeps an envelope for those who subscribe within that time. */
  keep(message: Message, forMs: number): void {
    const kept = this.#kept.get(message.chat) ?? []
    while (kept[0] && isOver(kept[0], forMs)) kept.shift()
    kept.push({ at: Date.now(), message })
    this.#kept.set(message.chat, kept)
  }

  kept(chat: string, forMs: number): Message[] {
    const kept = this.#kept.get(chat) ?? []
    return kept.filter((one) => !isOver(one, forMs)).map(({ message }) => message)
  }

  forgetKept(): void {
    this.#kept.clear()
  }

  /** A time for a presence update: later than that of each one before. */
  updateTime(now: number): number {
    return (this.#lastUpdate = Math.max(now, this.#lastUpdate + 1))
  }
}

/** Members by key, so that one change never walks all connections. */
export class Groups<Member> {
  readonly #groups = new Map<string, Set<Member>>()

  of(key: string): ReadonlySet<Member> {
    return this.#groups.get(key) ?? NOBODY
  }

  /** Answers whether the group was empty before. */
  add(key: string, member: Member): boolean {
    const group = this.#groups.get(key)
    if (!group) this.#groups.set(key, new Set([member]))
    else group.add(member)
    return !group
  }

  /** Answers whether the group is empty now. */
  remove(key: string, member: Member): boolean {
    const group = this.#groups.get(key)
    if (!group?.delete(member) || group.size > 0) return false
    return this.#groups.delete(key)
  }
}

const isOver = ({ at }: Kept, forMs: number): boolean => at + forMs <= Date.now()

const NOBODY: ReadonlySet<never> = new Set()
