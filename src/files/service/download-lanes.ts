import { abortable } from '@/base/abortable'

export const DOWNLOADS_AT_ONCE = 2

export interface LaneRequest {
  /** Read whenever a lane becomes free, so a request can be promoted while it waits. */
  readonly background: boolean
  /** Whether an earlier download may have ended because nobody had the file, and no holder has answered since. */
  readonly mayLackHolder: boolean
  /** Whether any bytes have arrived. Until then, the download may be asking for a file that nobody has. */
  readonly hasReceived: boolean
}

type ReleaseLane = () => void

/**
 * Limits how many whole files download at once. Foreground requests overtake background ones. A download
 * that nobody has answered yet delays only requests that are no more urgent than itself.
 */
export class DownloadLanes {
  readonly #active = new Set<LaneRequest>()
  /** In order of arrival. */
  readonly #waiting = new Map<LaneRequest, (release: ReleaseLane) => void>()

  get state(): { active: number; waiting: number; waitingFront: number } {
    const waitingFront = [...this.#waiting.keys()].filter(({ background }) => !background).length
    return { active: this.#active.size, waiting: this.#waiting.size, waitingFront }
  }

  /** Waits until another download may run. If the signal aborts first, leaves the queue at once and rejects. */
  async take(request: LaneRequest, signal?: AbortSignal): Promise<ReleaseLane> {
    if (this.#hasLaneFor(request)) return this.#occupy(request)
    const granted = new Promise<ReleaseLane>((grant) => this.#waiting.set(request, grant))
    try {
      return await abortable(granted, signal)
    } catch (error) {
      // The lane may have been granted in the same turn as the abort.
      if (!this.#waiting.delete(request)) (await granted)()
      throw error
    }
  }

  /** Lets a waiting request proceed without a lane. */
  exempt(request: LaneRequest): void {
    this.#grant(request, () => {})
  }

  /** Gives free lanes to waiting requests. Call this too when a waiting request has been promoted. */
  fill(): void {
    const waiting = [...this.#waiting.keys()]
    const isFront = ({ background }: LaneRequest) => !background
    for (const next of [...waiting.filter(isFront), ...waiting])
      if (this.#waiting.has(next) && this.#hasLaneFor(next)) this.#grant(next, this.#occupy(next))
  }

  #hasLaneFor(request: LaneRequest): boolean {
    const urgency = urgencyOf(request)
    const others = [...this.#active].filter((it) => it.hasReceived || urgencyOf(it) >= urgency)
    return others.length < DOWNLOADS_AT_ONCE
  }

  #occupy(request: LaneRequest): ReleaseLane {
    this.#active.add(request)
    return () => {
      if (this.#active.delete(request)) this.fill()
    }
  }

  #grant(request: LaneRequest, release: ReleaseLane): void {
    this.#waiting.get(request)?.(release)
    this.#waiting.delete(request)
  }
}

const urgencyOf = ({ background, mayLackHolder }: LaneRequest): number => {
  if (!background) return 2
  return mayLackHolder ? 0 : 1
}
