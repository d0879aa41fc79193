import { abortable } from '@/base/abortable'

export const DOWNLOADS_AT_ONCE = 2

export interface LaneRequest {
  /** Read whenever a lane becomes free, so a request can be promoted while it waits. */
  readonly background: boolean
}

type ReleaseLane = () => void

/** Limits how many whole files download at once. Foreground requests overtake background ones. */
export class DownloadLanes {
  #active = 0
  /** In order of arrival. */
  readonly #waiting = new Map<LaneRequest, (release: ReleaseLane) => void>()

  get state(): { active: number; waiting: number; waitingFront: number } {
    const waitingFront = [...this.#waiting.keys()].filter(({ background }) => !background).length
    return { active: this.#active, waiting: this.#waiting.size, waitingFront }
  }

  /** Waits until another download may run. If the signal aborts first, leaves the queue at once and rejects. */
  async take(request: LaneRequest, signal?: AbortSignal): Promise<ReleaseLane> {
    if (this.#active < DOWNLOADS_AT_ONCE) return this.#occupy()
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

  #occupy(): ReleaseLane {
    this.#active++
    let isHeld = true
    return () => {
      if (!isHeld) return
      isHeld = false
      this.#active--
      const waiting = [...this.#waiting.keys()]
      const next = waiting.find(({ background }) => !background) ?? waiting[0]
      if (next) this.#grant(next, this.#occupy())
    }
  }

  #grant(request: LaneRequest, release: ReleaseLane): void {
    this.#waiting.get(request)?.(release)
    this.#waiting.delete(request)
  }
}
