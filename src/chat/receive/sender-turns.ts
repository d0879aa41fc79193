/**
 * How much of one sender may be applied at a time in a chat. It covers two batches of live messages,
 * so that one is verified while the other is written.
 */
const MAX_EVENTS = 200
const MAX_CHARS = 256 * 1024

/** An event that waits until it may start. */
export interface Turn {
  size: number
  start(): void
}

/** What one sender has under way in a chat, and what waits for that. */
class SenderLine {
  readonly waiting: Turn[] = []
  #events = 0
  #chars = 0

  get isIdle(): boolean {
    return !this.#events
  }

  enter(turn: Turn): void {
    this.waiting.push(turn)
    this.#startNext()
  }

  leave({ size }: Turn): void {
    this.#events--
    this.#chars -= size
    this.#startNext()
  }

  #startNext(): void {
    while (this.waiting.length && this.#hasRoomFor(this.waiting[0]!)) {
      const turn = this.waiting.shift()!
      this.#events++
      this.#chars += turn.size
      turn.start()
    }
  }

  #hasRoomFor = ({ size }: Turn): boolean =>
    this.isIdle || (this.#events < MAX_EVENTS && this.#chars + size <= MAX_CHARS)
}

/** Makes a sender's events wait for her own earlier ones, so that a flood delays nobody else's. */
export class SenderTurns {
  readonly #lines = new Map<string, SenderLine>()

  /** Runs `work` on an event of this many characters once it is its sender's turn. */
  async run(chatId: string, sender: string, size: number, work: () => Promise<unknown>) {
    const key = `${chatId}\0${sender}`
    const line = this.#lines.get(key) ?? new SenderLine()
    this.#lines.set(key, line)
    const turn: Turn = { size, start: () => {} }
    await new Promise<void>((start) => line.enter(Object.assign(turn, { start })))
    try {
      await work()
    } finally {
      line.leave(turn)
      if (line.isIdle) this.#lines.delete(key)
    }
  }
}
