import type { JournalLine } from './ring'

const WRITE_DELAY_MS = 1000
const WRITE_AT_BYTES = 65_536
/** So many lines wait in memory while the ring cannot be written. */
const MAX_WAITING = 5000

export interface LineQueueOptions {
  write: (lines: JournalLine[]) => Promise<void>
  /** Hears the first failure after a success. */
  onFailure: (error: unknown) => void
  setTimer: (run: () => void, ms: number) => unknown
  clearTimer: (timer: unknown) => void
}

/** Lines on their way to the ring, written in batches, one after the other. */
export class LineQueue {
  private waiting: JournalLine[] = []
  private bytes = 0
  private timer: unknown
  private lastWrite = Promise.resolve()
  private nextWrite: Promise<void> | undefined
  private failing = false

  constructor(private readonly options: LineQueueOptions) {}

  add(line: JournalLine): void {
    this.waiting.push(line)
    this.bytes += line.bytes
    this.dropOldest()
    if (this.bytes >= WRITE_AT_BYTES) void this.flush()
    else this.timer ??= this.options.setTimer(() => void this.flush(), WRITE_DELAY_MS)
  }

  /** Resolves when all lines added so far were written, or failed to be. */
  flush(): Promise<void> {
    this.stop()
    this.nextWrite ??= this.lastWrite.then(() => {
      this.nextWrite = undefined
      return this.write()
    })
    this.lastWrite = this.nextWrite
    return this.lastWrite
  }

  stop(): void {
    this.options.clearTimer(this.timer)
    this.timer = undefined
  }

  private async write(): Promise<void> {
    const batch = this.waiting
    const { bytes } = this
    if (!batch.length) return
    this.waiting = []
    this.bytes = 0
    try {
      await this.options.write(batch)
      this.failing = false
    } catch (error) {
      this.waiting = [...batch, ...this.waiting]
      this.bytes += bytes
      this.dropOldest()
      if (!this.failing) this.options.onFailure(error)
      this.failing = true
    }
  }

  private dropOldest(): void {
    while (this.waiting.length > MAX_WAITING) this.bytes -= this.waiting.shift()!.bytes
  }
}
