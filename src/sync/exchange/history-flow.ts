import { steadyNow } from '@/base/steady-now'
import { OPEN_REQUEST_TTL_MS } from './sessions'

/** A response with fewer events is too cheap to be worth waiting for. */
const BULK_EVENTS = 100
/** How long after a large response another one is expected to follow. */
export const FLOW_GAP_MS = 3000

/**
 * Tracks the history that is on its way to this device. Announcing or requesting in the middle of
 * it would make members send the same events again.
 */
export class HistoryFlow {
  /** Until when (epoch ms) large responses count as arriving, by chat id. */
  readonly #arrivingUntil = new Map<string, number>()
  /** The unanswered requests for listed ids and when they expire, by request id. */
  readonly #listedAsks = new Map<string, { chatId: string; until: number }>()

  /** Runs the intake of a response with `count` events. */
  async during<Result>(chatId: string, count: number, intake: () => Promise<Result>) {
    if (count < BULK_EVENTS) return intake()
    this.#arrivingUntil.set(chatId, Infinity)
    return intake().finally(() => this.#arrivingUntil.set(chatId, steadyNow() + FLOW_GAP_MS))
  }

  isArriving = (chatId: string): boolean => steadyNow() < (this.#arrivingUntil.get(chatId) ?? 0)

  noteListedAsk(chatId: string, rid: string): void {
    this.#listedAsks.set(rid, { chatId, until: steadyNow() + OPEN_REQUEST_TTL_MS })
  }

  noteAnswer = (rid: string): void => void this.#listedAsks.delete(rid)

  forgetListedAsks(chatId: string): void {
    for (const [rid, ask] of this.#listedAsks) if (ask.chatId === chatId) this.noteAnswer(rid)
  }

  hasListedAsks(chatId: string): boolean {
    for (const [rid, { until }] of this.#listedAsks) if (until <= steadyNow()) this.noteAnswer(rid)
    return [...this.#listedAsks.values()].some((ask) => ask.chatId === chatId)
  }
}
