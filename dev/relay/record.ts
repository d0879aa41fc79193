import type { Message } from './message'

/** One text that went over a connection. */
export interface RecordedFrame {
  /** Milliseconds since 1970. */
  at: number
  client: string
  /** Seen from the relay: "in" came from the client. */
  dir: 'in' | 'out'
  /** "envelope", the type of a frame, or empty when the text could not be read. */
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

/** The newest frames of all connections, up to a sum of text lengths. */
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
    for (const waiting of this.#waiting) if (fits(waiting.match, frame)) waiting.found(frame)
  }

  /** The first frame that fits, past ones included. */
  seen(match: FrameMatch, withinMs: number): Promise<RecordedFrame> {
    const past = this.frames.find((frame) => fits(match, frame))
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

  /** Makes room for a tenth at a time, so that a full record costs each frame little. */
  #dropOldest(): void {
    let dropped = 0
    while (this.#size > this.limit * 0.9) this.#size -= this.frames[dropped++]?.text.length ?? 0
    this.frames.splice(0, dropped)
  }
}

/** Whether a frame has all members that the match names. */
export function fits(match: object, frame: object): boolean {
  const members = new Map(Object.entries(frame))
  return Object.entries(match).every(
    ([name, value]) => value === undefined || members.get(name) === value,
  )
}
