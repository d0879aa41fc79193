import type { Message } from './message'

/** One recorded WebSocket message. */
export interface RecordedFrame {
  /** Milliseconds since the Unix epoch. */
  at: number
  client: string
  /** Direction from the relay's point of view: "in" came from the client. */
  dir: 'in' | 'out'
  /** "envelope", the frame's type, or empty if the text could not be parsed. */
  type: string
  chat: string
  id: string
  text: string
}

export type FrameMatch = Partial<Pick<RecordedFrame, 'client' | 'dir' | 'type' | 'chat' | 'id'>>

interface Waiting {
  match: FrameMatch
  found: (frame: RecordedFrame) => void
}

/** Records the most recent frames of all connections, up to a total text length. */
export class FrameRecord {
  readonly frames: RecordedFrame[] = []
  #size = 0
  readonly #waiting = new Set<Waiting>()

  constructor(private readonly limit = 64 * 1024 * 1024) {}

  add(client: string, dir: 'in' | 'out', { type, chat, id, text }: Message): void {
    const frame = { at: Date.now(), client, dir, type, chat, id, text }
    this.frames.push(frame)
    this.#size += text.length
    if (this.#size > this.limit) this.#dropOldest()
    for (const waiting of this.#waiting)
      if (matchesFields(waiting.match, frame)) waiting.found(frame)
  }

  /**
   * Resolves with the first matching frame, including those already recorded. Rejects on timeout.
   */
  seen(match: FrameMatch, withinMs: number): Promise<RecordedFrame> {
    const past = this.frames.find((frame) => matchesFields(match, frame))
    if (past) return Promise.resolve(past)
    return new Promise((resolve, reject) => {
      const waiting: Waiting = {
        match,
        found: (frame) => {
          this.#waiting.delete(waiting)
          clearTimeout(timer)
          resolve(frame)
        },
      }
      const timer = setTimeout(() => {
        this.#waiting.delete(waiting)
        reject(new Error(`no frame ${JSON.stringify(match)} within ${withinMs} ms`))
      }, withinMs)
      timer.unref()
      this.#waiting.add(waiting)
    })
  }

  /** Frees a tenth of the limit at once, so that a full record need not splice on every frame. */
  #dropOldest(): void {
    let dropped = 0
    while (this.#size > this.limit * 0.9) this.#size -= this.frames[dropped++]?.text.length ?? 0
    this.frames.splice(0, dropped)
  }
}

/** Whether the frame has the same value for every field that `match` defines. */
export function matchesFields(match: object, frame: object): boolean {
  const fields = new Map(Object.entries(frame))
  return Object.entries(match).every(
    ([name, value]) => value === undefined || fields.get(name) === value,
  )
}
