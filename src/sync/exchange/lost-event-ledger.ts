import { compareStrings } from '@/base/values'
import { SYNCED_STREAM_TYPES } from '@/protocol/codes'
import { microsToDate } from '@/protocol/time'
import { getUTCDateString } from '../chunks/chunks'
import type { DrillDownAsk, RefusalReason } from '../wire/frames'

/**
 * The maximum number of lost envelopes tracked by id per chat. Newer ones are covered by a floor
 * time instead.
 */
export const LOST_MAX_TOMBSTONES = 256
/** The number of lost envelopes asked for in one request. */
export const LOST_ASK_BATCH = 4
export const LOST_MAX_ANSWERED = 3
export const LOST_MAX_ROUNDS = 20

/** An envelope that a relay evicted before delivering it. */
export interface LostEnvelope {
  id: string
  /** The envelope's time in microseconds. */
  ts: number
}

interface Tombstone extends LostEnvelope {
  /** The number of requests that were answered without this envelope. */
  answered: number
  rounds: number
  inFlight: boolean
}

interface Floor {
  /** Everything from this time on (microseconds) may have been lost. */
  ts: number
  rounds: number
  inFlight: boolean
}

interface ChatLosses {
  tombstones: Map<string, Tombstone>
  floor?: Floor | undefined
  /** The id of the last request that asked for lost envelopes. */
  lastRid?: string | undefined
}

export interface LostEventRequest {
  dd: DrillDownAsk[]
  /** The time (epoch ms) from which to request everything, or 0 if there is no floor. */
  floorMs: number
}

/** Tracks envelopes that a relay evicted, until they are recovered from members or we give up. */
export class LostEventLedger {
  readonly #chats = new Map<string, ChatLosses>()

  /**
   * Records lost envelopes. If `floorMicros` is positive, everything from that time on counts as
   * lost too.
   */
  note(chatId: string, lost: readonly LostEnvelope[], floorMicros = 0): void {
    const losses = this.#chats.get(chatId) ?? { tombstones: new Map<string, Tombstone>() }
    this.#chats.set(chatId, losses)
    const { tombstones } = losses
    for (const { id, ts } of lost)
      if (!tombstones.has(id))
        tombstones.set(id, { id, ts, answered: 0, rounds: 0, inFlight: false })

    const folded = [...tombstones.values()].sort(byTime).slice(LOST_MAX_TOMBSTONES)
    for (const { id } of folded) tombstones.delete(id)
    const floors = [floorMicros, ...folded.map(({ ts }) => ts)].filter((ts) => ts > 0)
    const floor = floors.length ? Math.min(...floors) : 0
    if (folded.length)
      console.warn(
        `[LostEventLedger] ${chatId}: ${folded.length} lost envelopes too many, all since ${floor} count as lost`,
      )
    if (floor > 0)
      losses.floor = {
        ts: Math.min(floor, losses.floor?.ts ?? Infinity),
        rounds: 0,
        inFlight: false,
      }
    console.info(
      `[LostEventLedger] ${chatId}: ${lost.length} envelopes lost, ${tombstones.size} waited for, floor ${this.floorOf(chatId)}`,
    )
  }

  pending = (chatId: string): number => this.#chats.get(chatId)?.tombstones.size ?? 0
  floorOf = (chatId: string): number => this.#chats.get(chatId)?.floor?.ts ?? 0

  /**
   * Returns what the next request should ask for. `findLogged` returns those of the given ids that
   * have arrived in the meantime.
   */
  async ask(
    chatId: string,
    findLogged: (ids: string[]) => Promise<Iterable<string>>,
  ): Promise<LostEventRequest> {
    const losses = this.#chats.get(chatId)
    if (!losses) return { dd: [], floorMs: 0 }
    const floorMs = this.#askFloor(chatId, losses)
    const { tombstones } = losses
    if (tombstones.size) this.close(chatId, await findLogged([...tombstones.keys()]), 'the log')
    this.#giveUp(chatId, losses)
    const asked = [...tombstones.values()]
      .sort((a, b) => a.rounds - b.rounds || byTime(a, b))
      .slice(0, LOST_ASK_BATCH)
    for (const tombstone of asked) {
      tombstone.rounds++
      tombstone.inFlight = true
    }
    return { dd: asksFor(asked), floorMs }
  }

  /** Records the id of the request that carries the result of `ask`. */
  asked(chatId: string, rid: string): void {
    const losses = this.#chats.get(chatId)
    if (losses) losses.lastRid = rid
  }

  /** Counts a response to the last request. A "cool" (ask again later) refusal does not count. */
  answered(chatId: string, rid?: string, reason?: RefusalReason): void {
    const losses = this.#chats.get(chatId)
    if (!losses || !rid || reason === 'cool' || rid !== losses.lastRid) return
    losses.lastRid = undefined
    for (const tombstone of losses.tombstones.values()) {
      if (!tombstone.inFlight) continue
      tombstone.answered++
      tombstone.inFlight = false
    }
    if (losses.floor?.inFlight) losses.floor = undefined
  }

  /** Marks events as recovered and returns how many of them had been lost. */
  close(chatId: string, ids: Iterable<string>, source: string): number {
    const tombstones = this.#chats.get(chatId)?.tombstones
    let closed = 0
    for (const id of ids) if (tombstones?.delete(id)) closed++
    if (closed)
      console.info(
        `[LostEventLedger] ${chatId}: ${closed} lost envelopes came by ${source}, ${tombstones?.size} still waited for`,
      )
    return closed
  }

  #askFloor(chatId: string, losses: ChatLosses): number {
    const { floor } = losses
    if (!floor) return 0
    if (floor.rounds >= LOST_MAX_ROUNDS) {
      console.warn(`[LostEventLedger] ${chatId}: nobody has what was lost since ${floor.ts}`)
      losses.floor = undefined
      return 0
    }
    floor.rounds++
    floor.inFlight = true
    return Math.max(1, Math.floor(floor.ts / 1000))
  }

  #giveUp(chatId: string, { tombstones }: ChatLosses): void {
    for (const { id, answered, rounds } of tombstones.values()) {
      if (answered < LOST_MAX_ANSWERED && rounds < LOST_MAX_ROUNDS) continue
      console.warn(`[LostEventLedger] ${chatId}: nobody has the lost envelope ${id}`)
      tombstones.delete(id)
    }
  }
}

const byTime = (a: LostEnvelope, b: LostEnvelope): number =>
  a.ts - b.ts || compareStrings(a.id, b.id)

/** Builds the requests for lost envelopes. Their stream is unknown, so every stream is asked. */
function asksFor(lost: readonly LostEnvelope[]): DrillDownAsk[] {
  const days = new Map<string, string[]>()
  for (const { id, ts } of lost) {
    const day = getUTCDateString(microsToDate(ts))
    days.set(day, [...(days.get(day) ?? []), id])
  }
  return [...days.keys()].sort().flatMap((d) => {
    const ids = days.get(d)!.sort()
    return SYNCED_STREAM_TYPES.map((st) => ({ st, d, ids }))
  })
}
