import { sha256Hex } from '@/protocol/encoding'
import type { ChunkRequest, ChunkState } from './frames'

// What keeps members from asking and answering in vain.

/** A peer's device in a chat. Keys of one chat begin with its id and the separator. */
export const peerKey = (chatId: string, did: string, deviceId = ''): string =>
  [chatId, did, deviceId].join(KEY_SEPARATOR)

export const KEY_SEPARATOR = '\0'

// ── Prints: texts that are the same exactly when their subjects are ──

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

/** Two members as they were when one asked the other. */
export const statePairPrint = (
  local: ChunkState,
  localLatest: number,
  peer: ChunkState,
  peerLatest: number,
): string =>
  sha256Hex([localLatest, peerLatest, chunkStatePrint(local), chunkStatePrint(peer)].join('|'))

/** A request, and what this device held when it came. */
export function requestPrint(
  local: ChunkState,
  localLatest: number,
  request: ChunkRequest,
): string {
  const { need, conf = [], dd = [], since = 0 } = request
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
    ].join('|'),
  )
}

// ── The asking side ──

/** How much history a chat holds here. */
export interface HistoryMark {
  events: number
  /** Milliseconds; 0 when there is none. */
  latest: number
}

export const sameHistoryMark = (one?: HistoryMark, other?: HistoryMark): boolean =>
  one !== undefined && one.events === other?.events && one.latest === other.latest

/** Pauses of the serving side for one and the same request. The last one repeats. */
export const SERVE_HOLD_LADDER_MS = [0, 10_000, 60_000, 300_000, 1_200_000] as const
/** No member can silence a chat for longer. */
export const PAUSE_MAX_MS = 1_200_000

/** What members answered instead of history. It counts while the own history stays the same. */
export class RefusalMemory {
  readonly #pauses = new Map<string, { until: number; mark: HistoryMark }>()
  readonly #nothing = new Map<string, HistoryMark>()

  noteCool(chatId: string, pauseMs: number, mark: HistoryMark, now = Date.now()): void {
    if (pauseMs > 0)
      this.#pauses.set(chatId, { until: now + Math.min(pauseMs, PAUSE_MAX_MS), mark })
  }

  /** How much longer (ms) the chat must not be asked about; 0 when it may be. */
  coolingOff(chatId: string, mark: HistoryMark, now = Date.now()): number {
    const pause = this.#pauses.get(chatId)
    if (pause && now < pause.until && sameHistoryMark(pause.mark, mark)) return pause.until - now
    this.#pauses.delete(chatId)
    return 0
  }

  noteNothing(chatId: string, mark: HistoryMark): void {
    this.#nothing.set(chatId, mark)
  }

  nothingToFetch(chatId: string, mark: HistoryMark): boolean {
    const isSame = sameHistoryMark(this.#nothing.get(chatId), mark)
    if (!isSame) this.#nothing.delete(chatId)
    return isSame
  }

  forgetNothing(chatId: string): void {
    this.#nothing.delete(chatId)
  }

  /** One chat, or all. */
  clear(chatId?: string): void {
    for (const memory of [this.#pauses, this.#nothing])
      if (chatId === undefined) memory.clear()
      else memory.delete(chatId)
  }
}

/** Asks a peer once about the same two states. */
export class AskGuard {
  readonly #asked = new Map<string, string>()

  alreadyAsked(peer: string, print: string): boolean {
    if (this.#asked.get(peer) === print) return true
    this.#asked.set(peer, print)
    return false
  }

  /** One peer, or all. */
  forget(peer?: string): void {
    if (peer === undefined) this.#asked.clear()
    else this.#asked.delete(peer)
  }
}

// ── The serving side ──

/** Tells an asker of a pause once, however often it asks meanwhile. */
export class CoolTeller {
  readonly #silentUntil = new Map<string, number>()

  shouldTell(peer: string, pauseMs: number, now = Date.now()): boolean {
    if (now < (this.#silentUntil.get(peer) ?? 0)) return false
    this.#silentUntil.set(peer, now + pauseMs)
    return true
  }
}

/** Lets a peer wait longer and longer for the answer that it had already. */
export class ServeGuard {
  readonly #served = new Map<string, { print: string; at: number; repeats: number }>()

  constructor(private readonly now: () => number = Date.now) {}

  /** How long (ms) the request has to wait; 0 when it is to be served. */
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

  /** One peer, or all. */
  forget(peer?: string): void {
    if (peer === undefined) this.#served.clear()
    else this.#served.delete(peer)
  }
}
