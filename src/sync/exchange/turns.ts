import { logError } from '@/base/errors'
import { KEY_SEPARATOR } from './guards'

/** The maximum number of answers that wait for their turn. Other members can give the rest. */
const MAX_WAITING = 256
/** Sealed responses below this length (in characters) carry no event. */
const SHORTEST_ANSWER = 1100

/** Returns the key under which answers to one session wait. `tag` is absent in an unasked response. */
export const turnKey = (chatId: string, tag = ''): string => chatId + KEY_SEPARATOR + tag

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

/** Delays our responses, and cancels those that another member has sent in the meantime. */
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
