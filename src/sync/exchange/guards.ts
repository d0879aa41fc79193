import { RecentMap } from '@/base/recent-map'
import { steadyNow } from '@/base/steady-now'
import { sha256Hex } from '@/protocol/encoding'
import type { ChunkRequest, ChunkState } from '../wire/frames'

// Guards that stop members from repeating sync requests and responses that achieve nothing.

/** Returns the key for a peer's device in a chat. It starts with the chat id and the separator. */
export const peerKey = (chatId: string, did: string, deviceId = ''): string =>
  [chatId, did, deviceId].join(KEY_SEPARATOR)

export const KEY_SEPARATOR = '\0'

const isPeerOf = (peer: string, chatId: string): boolean => peer.startsWith(chatId + KEY_SEPARATOR)

/**
 * The maximum number of entries in a guard's memory. Its keys contain device ids, which senders
 * choose.
 */
export const KEPT_PEERS = 5000

// ── Fingerprints: hashes that are equal exactly when the states or requests are ──

const sorted = (texts: Iterable<string> = []): string[] => [...texts].sort()

export const chunkStatePrint = (state: ChunkState): string =>
  sha256Hex(
    sorted(Object.keys(state))
      .flatMap((stream) => {
        const days = state[stream as keyof ChunkState]!
        return sorted(Object.keys(days)).map((day) => {
          const { h, n } = days[day]!
          return [stream, day, h, n].join('/')
        })
      })
      .join(';'),
  )

/** Fingerprints our state together with a peer's, to detect a request that would be a repeat. */
export const statePairPrint = (
  local: ChunkState,
  localLatest: number,
  peer: ChunkState,
  peerLatest: number,
): string =>
  sha256Hex([localLatest, peerLatest, chunkStatePrint(local), chunkStatePrint(peer)].join('|'))

/**
 * Fingerprints a request together with our state when it arrived. After a change of the chat's key, a
 * requester repeats what was answered under a key that they lacked.
 */
export function requestPrint(
  local: ChunkState,
  localLatest: number,
  request: ChunkRequest,
): string {
  const { need, conf = [], dd = [], since = 0, keyId = '' } = request
  const asks = dd.map(({ st, d, hrs, ids, after = 0, want = '' }) =>
    [st, d, sorted(hrs).join('+'), sorted(ids).join('+'), `after=${after}`, want].join('/'),
  )
  return sha256Hex(
    [
      localLatest,
      chunkStatePrint(local),
      sorted([...need, ...conf]).join(','),
      `since=${since}`,
      `dd=${asks.join(';')}`,
      `key=${keyId}`,
    ].join('|'),
  )
}

// ── The requesting side ──

/** The size and newest time of our history of a chat, used to detect that it has changed. */
export interface HistoryMark {
  events: number
  /** The time of the newest event in epoch milliseconds, or 0 if there is none. */
  latest: number
}

export const sameHistoryMark = (one?: HistoryMark, other?: HistoryMark): boolean =>
  one !== undefined && one.events === other?.events && one.latest === other.latest

/** The increasing delays before an identical request is served again. The last one repeats. */
export const SERVE_HOLD_LADDER_MS = [0, 10_000, 60_000, 300_000, 1_200_000] as const
/** The longest cool-down that we honor, so that no member can stall a chat's sync indefinitely. */
export const MAX_COOL_DOWN_MS = 1_200_000

/**
 * Remembers the refusals of sync requests: which peers said "cool" (wait before asking again), and in
 * which chats one said "nothing" (nothing to send). A refusal is forgotten when our history of the
 * chat changes.
 */
export class RefusalMemory {
  /** By the key of the peer. The others may be asked. */
  readonly #pauses = new RecentMap<string, { until: number; mark: HistoryMark }>(KEPT_PEERS)
  readonly #nothing = new Map<string, HistoryMark>()

  noteCool(peer: string, pauseMs: number, mark: HistoryMark, now = steadyNow()): void {
    if (pauseMs > 0)
      this.#pauses.set(peer, { until: now + Math.min(pauseMs, MAX_COOL_DOWN_MS), mark })
  }

  /** Returns the milliseconds left in a peer's cool-down, or 0 if we may ask it. */
  coolingOff(peer: string, mark: HistoryMark, now = steadyNow()): number {
    const pause = this.#pauses.get(peer)
    if (pause && now < pause.until && sameHistoryMark(pause.mark, mark)) return pause.until - now
    this.#pauses.delete(peer)
    return 0
  }

  /** Returns the milliseconds until everybody in a chat may be asked. */
  longestPause(chatId: string, now = steadyNow()): number {
    let end = now
    for (const [peer, { until }] of this.#pauses)
      if (isPeerOf(peer, chatId)) end = Math.max(end, until)
    return end - now
  }

  noteNothing(chatId: string, mark: HistoryMark): void {
    this.#nothing.set(chatId, mark)
  }

  hasNothing = (chatId: string): boolean => this.#nothing.has(chatId)

  nothingToFetch(chatId: string, mark: HistoryMark): boolean {
    const isSame = sameHistoryMark(this.#nothing.get(chatId), mark)
    if (!isSame) this.#nothing.delete(chatId)
    return isSame
  }

  forgetNothing(chatId: string): void {
    this.#nothing.delete(chatId)
  }

  /** Forgets the refusals of one chat, or of all chats if none is given. */
  clear(chatId?: string): void {
    if (chatId === undefined) this.#nothing.clear()
    else this.#nothing.delete(chatId)
    for (const peer of this.#pauses.keys())
      if (chatId === undefined || isPeerOf(peer, chatId)) this.#pauses.delete(peer)
  }
}

/** Prevents a second request to a peer while neither its state nor ours has changed. */
export class AskGuard {
  readonly #asked = new RecentMap<string, string>(KEPT_PEERS)

  alreadyAsked(peer: string, print: string): boolean {
    if (this.#asked.get(peer) === print) return true
    this.#asked.set(peer, print)
    return false
  }

  /** Forgets what was requested from one peer, or from all if none is given. */
  forget(peer?: string): void {
    if (peer === undefined) this.#asked.clear()
    else this.#asked.delete(peer)
  }
}

// ── The serving side ──

/** Limits cool-down notices to one per peer and cool-down, however often the peer asks. */
export class CoolTeller {
  readonly #silentUntil = new RecentMap<string, number>(KEPT_PEERS)

  shouldTell(peer: string, pauseMs: number, now = steadyNow()): boolean {
    if (now < (this.#silentUntil.get(peer) ?? 0)) return false
    this.#silentUntil.set(peer, now + pauseMs)
    return true
  }
}

/** Makes a peer wait increasingly long before the same request is served again. */
export class ServeGuard {
  readonly #served = new RecentMap<string, { print: string; at: number; repeats: number }>(
    KEPT_PEERS,
  )

  constructor(private readonly now: () => number = steadyNow) {}

  /**
   * Returns the milliseconds that a request must wait, or 0 to serve it now, which counts as one
   * repeat.
   */
  holdFor(peer: string, print: string): number {
    const now = this.now()
    const served = this.#served.get(peer)
    if (served?.print !== print) {
      this.#served.set(peer, { print, at: now, repeats: 0 })
      return 0
    }
    const pause = SERVE_HOLD_LADDER_MS[served.repeats] ?? SERVE_HOLD_LADDER_MS.at(-1)!
    const elapsed = now - served.at
    if (elapsed < pause) return pause - elapsed
    this.#served.set(peer, { print, at: now, repeats: served.repeats + 1 })
    return 0
  }

  /** Forgets what was served to one peer, or to all if none is given. */
  forget(peer?: string): void {
    if (peer === undefined) this.#served.clear()
    else this.#served.delete(peer)
  }
}

const TOTALS_TERM_MS = 3_600_000

/** Counts the events that each member was served in the last hour, for whatever devices and requests. */
export class ServedTotals {
  readonly #served = new RecentMap<string, { since: number; events: number }>(KEPT_PEERS)

  constructor(private readonly now: () => number = steadyNow) {}

  add(member: string, events: number): void {
    const { since, events: earlier } = this.of(member)
    this.#served.set(member, { since, events: earlier + events })
  }

  of(member: string): { since: number; events: number } {
    const served = this.#served.get(member)
    const isRecent = served !== undefined && this.now() < served.since + TOTALS_TERM_MS
    return isRecent ? served : { since: this.now(), events: 0 }
  }

  /** Returns the milliseconds until a member's count starts anew. */
  msLeft = (member: string): number => this.of(member).since + TOTALS_TERM_MS - this.now()
}
