/** How much one sender may have under way in a chat, in characters. A larger event runs alone. */
const MAX_COST = 256_000

/** An event that waits until it may start. */
export interface Turn {
  size: number
  start(): void
}

/** What one sender has under way in a chat, and what waits for that. */
class SenderLine {
  readonly #waiting: Turn[] = []
  #running = 0
  #size = 0

  get isIdle(): boolean {
    return !this.#running
  }

  enter(turn: Turn): void {
    this.#waiting.push(turn)
    this.#startNext()
  }

  leave({ size }: Turn): void {
    this.#running--
    this.#size -= size
    this.#startNext()
  }

  #startNext(): void {
    for (let next = this.#waiting[0]; next && this.#hasRoomFor(next); next = this.#waiting[0]) {
      this.#waiting.shift()
      this.#running++
      this.#size += next.size
      next.start()
    }
  }

  #hasRoomFor = ({ size }: Turn): boolean => this.isIdle || this.#size + size <= MAX_COST
}

/** Makes a sender's events wait for her own earlier ones, so that a flood delays nobody else's. */
export class SenderTurns {
  readonly #lines = new Map<string, SenderLine>()

  /** Runs `work` once it is its turn. */
  async run(
    chatId: string,
    sender: string,
    size: number,
    work: () => Promise<unknown>,
  ): Promise<void> {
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
