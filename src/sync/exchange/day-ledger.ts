import { RecentMap } from '@/base/recent-map'
import { steadyNow } from '@/base/steady-now'
import { OPEN_REQUEST_TTL_MS } from './sessions'

/** The maximum number of days remembered per chat. */
const KEPT_DAYS = 1000

export interface Naming {
  hash: string
  /** In milliseconds, by `steadyNow`. */
  at: number
}

/** The last announces of one day, or of a chat's collections. */
export interface Namings {
  own?: Naming | undefined
  others?: Naming | undefined
}

/** Whether anybody has announced something with this digest at `since` or later. */
export const isNamedSince = ({ own, others }: Namings = {}, hash: string, since: number): boolean =>
  [own, others].some((naming) => naming?.hash === hash && naming.at >= since)

/**
 * Remembers, for each chat, which days have changed while this page is open, and which days members
 * have announced. Days are identified by their chunk id.
 */
export class DayLedger {
  readonly #changed = new Map<string, RecentMap<string, number>>()
  readonly #asked = new Map<string, RecentMap<string, Naming>>()
  readonly #named = new Map<string, RecentMap<string, Namings>>()
  /** The last announced digests of each chat's collections. */
  readonly #collections = new Map<string, Namings>()

  noteChanged(chatId: string, dayId: string): void {
    recentIn(this.#changed, chatId).set(dayId, steadyNow())
  }

  /** Returns the days that have changed since a time (ms, by `steadyNow`). */
  changedDays = (chatId: string, since = 0): string[] =>
    [...(this.#changed.get(chatId) ?? [])].flatMap(([day, at]) => (at >= since ? day : []))

  noteNamed(chatId: string, dayId: string, hash: string, isOwn: boolean): void {
    const ofChat = recentIn(this.#named, chatId)
    ofChat.set(dayId, withNaming(ofChat.get(dayId), hash, isOwn))
  }

  namingsOf = (chatId: string, dayId: string): Namings | undefined =>
    this.#named.get(chatId)?.get(dayId)

  noteAsked(chatId: string, dayId: string, hash: string): void {
    recentIn(this.#asked, chatId).set(dayId, { hash, at: steadyNow() })
  }

  /** Whether we have just requested the day as a member announced it with this digest. */
  isAsked(chatId: string, dayId: string, hash: string): boolean {
    const asked = this.#asked.get(chatId)?.get(dayId)
    return asked?.hash === hash && steadyNow() - asked.at < OPEN_REQUEST_TTL_MS
  }

  forgetAsked = (chatId: string): void => void this.#asked.delete(chatId)

  noteCollections(chatId: string, hash: string, isOwn: boolean): void {
    this.#collections.set(chatId, withNaming(this.#collections.get(chatId), hash, isOwn))
  }

  collectionNamings = (chatId: string): Namings | undefined => this.#collections.get(chatId)

  /** Forgets one chat, or all chats if none is given. */
  forget(chatId?: string): void {
    for (const memory of [this.#changed, this.#asked, this.#named, this.#collections])
      if (chatId === undefined) memory.clear()
      else memory.delete(chatId)
  }
}

const withNaming = (known: Namings | undefined, hash: string, isOwn: boolean): Namings => ({
  ...known,
  [isOwn ? 'own' : 'others']: { hash, at: steadyNow() },
})

function recentIn<Value>(
  chats: Map<string, RecentMap<string, Value>>,
  chatId: string,
): RecentMap<string, Value> {
  const ofChat = chats.get(chatId) ?? new RecentMap<string, Value>(KEPT_DAYS)
  chats.set(chatId, ofChat)
  return ofChat
}
