import { logError } from '@/base/errors'
import { compareStrings } from '@/base/values'
import type { SyncContext } from '../sync-context'
import type { ChunkRequest } from '../wire/frames'
import { KEY_SEPARATOR } from './guards'

/** How long a member waits for each other member whose turn to answer comes first. */
export const TURN_MS = 150
/** In a larger chat, the turns follow more closely. */
const MAX_TURNS = 30
/** The maximum number of answers that wait for their turn. Other members can give the rest. */
const MAX_WAITING = 256
/** Sealed responses below this length (in characters) carry no event. */
const SHORTEST_ANSWER = 1100

/** How long a member who is catching up lets the others go first. */
const CATCHING_UP_MS = 1000
/** How long the member who announced a day is left to serve it. */
export const ANNOUNCER_LEAD_MS = 10_000
/** How long an announce makes its sender the one to serve its days. */
const ANNOUNCER_TERM_MS = 60_000

/** Returns the key under which answers to one session wait. `tag` is absent in an unasked response. */
export const turnKey = (chatId: string, tag = ''): string => chatId + KEY_SEPARATOR + tag

interface TurnOrder {
  /** What all members draw the order from. */
  seed: string
  /** The DID of the member who needs the answer. */
  asker?: string
}

/** Returns how long (ms) to let other members go first with what any of them could say. */
export async function turnDelay(
  context: SyncContext,
  chatId: string,
  { seed, asker }: TurnOrder,
): Promise<number> {
  const { S: own } = await context.frameHeader(chatId)
  const members = (await context.options.memberDids?.(chatId)) ?? []
  const others = members.filter((member) => member !== asker && member !== own)
  const spacing = TURN_MS * Math.min(1, MAX_TURNS / others.length)
  return (
    placeAmong(own, others, seed) * spacing + (context.flow.isArriving(chatId) ? CATCHING_UP_MS : 0)
  )
}

/**
 * Returns who announced what a request asks for, if that was recently. That member serves it at once,
 * and the others only in their place.
 */
export function findAnnouncer(
  { ledger }: SyncContext,
  chatId: string,
  { sneed, sids }: ChunkRequest,
  days: readonly string[],
): 'own' | 'other' | undefined {
  const since = Date.now() - ANNOUNCER_TERM_MS
  const namings = days.map((day) => ledger.lastNaming(chatId, day))
  if (sneed || sids) namings.push(ledger.lastCollections(chatId))
  const recent = namings.filter((naming) => naming && naming.at >= since)
  if (!recent.length) return undefined
  return recent.some((naming) => naming?.isOwn) ? 'own' : 'other'
}

/**
 * Returns how many of the `others` have their turn before `own`. The order is drawn from `seed`, so
 * all members agree on it.
 */
export function placeAmong(own: string, others: readonly string[], seed: string): number {
  const place = hash(seed + own)
  const earlier = others.filter((other) => {
    const theirs = hash(seed + other)
    return theirs < place || (theirs === place && compareStrings(other, own) < 0)
  })
  return earlier.length
}

/** A fast non-cryptographic hash (FNV-1a). Members only need to spread evenly. */
function hash(text: string): number {
  let value = 0x811c9dc5
  for (let at = 0; at < text.length; at++)
    value = Math.imul(value ^ text.charCodeAt(at), 0x01000193) >>> 0
  return value
}

export interface Turn {
  /** Whether another member has already refused the request. */
  isRefused: boolean
}

interface TurnOptions {
  delayMs: number
  /** Whether any response cancels the answer, however short. */
  isSpare?: boolean
}

interface WaitingTurn extends Turn {
  isSpare: boolean
  timer: ReturnType<typeof setTimeout>
}

/** Answers that wait while another member may give them. */
export class AnswerTurns {
  /** The waiting answers, by the chat and the session that they are for. */
  readonly #waiting = new Map<string, Set<WaitingTurn>>()
  #count = 0

  /** Runs `answer` after `delayMs`, unless another member answers the same session before that. */
  async take(
    key: string,
    { delayMs, isSpare = false }: TurnOptions,
    answer: (turn: Turn) => Promise<void>,
  ): Promise<void> {
    if (delayMs <= 0) return answer({ isRefused: false })
    if (this.#count >= MAX_WAITING) return
    this.#count++
    const turns = this.#waiting.get(key) ?? new Set()
    this.#waiting.set(key, turns)
    const timer = setTimeout(() => {
      this.#end(key, turn)
      answer(turn).catch(logError('[SyncCoordinator] Answer failed:'))
    }, delayMs)
    const turn: WaitingTurn = { isRefused: false, isSpare, timer }
    turns.add(turn)
  }

  /** Call for each response to another member's device. `length` is that of its sealed content. */
  notePassed(key: string, length: number): void {
    for (const turn of this.#waiting.get(key) ?? [])
      if (turn.isSpare || length >= SHORTEST_ANSWER) this.#end(key, turn)
      else turn.isRefused = true
  }

  clear(): void {
    for (const [key, turns] of this.#waiting) for (const turn of turns) this.#end(key, turn)
  }

  #end(key: string, turn: WaitingTurn): void {
    clearTimeout(turn.timer)
    const turns = this.#waiting.get(key)
    if (turns?.delete(turn)) this.#count--
    if (!turns?.size) this.#waiting.delete(key)
  }
}
