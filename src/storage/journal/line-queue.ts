import type { JournalLine } from './ring'

const WRITE_DELAY_MS = 1000
const WRITE_AT_BYTES = 65_536
/** Maximum number of lines kept in memory while the journal's database cannot be written. */
const MAX_WAITING = 5000

export interface LineQueueOptions {
  write: (lines: JournalLine[]) => Promise<void>
  /** Called on the first failure in a run of failed writes. */
  onFailure: (error: unknown) => void
  setTimer: (run: () => void, ms: number) => unknown
  clearTimer: (timer: unknown) => void
}

/** Buffers journal lines and writes them in batches, one batch at a time. */
export class LineQueue {
  private waiting: JournalLine[] = []
  private bytes = 0
  private timer: unknown
  private lastWrite = Promise.resolve()
  private nextWrite: Promise<void> | undefined
  private failing = false
  private isPaused = false

  constructor(private readonly options: LineQueueOptions) {}

  add(line: JournalLine): void {
    this.waiting.push(line)
    this.bytes += line.bytes
    this.dropOldest()
    if (this.bytes >= WRITE_AT_BYTES) void this.flush()
    else this.timer ??= this.options.setTimer(() => void this.flush(), WRITE_DELAY_MS)
  }

  /** Resolves once all lines added so far have been written or the write has failed. */
  flush(): Promise<void> {
    this.stop()
    this.nextWrite ??= this.lastWrite.then(() => {
      this.nextWrite = undefined
      return this.write()
    })
    this.lastWrite = this.nextWrite
    return this.lastWrite
  }

  /** While paused, lines are only kept in memory. Resolves once nothing is being written. */
  async setPaused(isPaused: boolean): Promise<void> {
    this.isPaused = isPaused
    await this.flush()
  }

  stop(): void {
    this.options.clearTimer(this.timer)
    this.timer = undefined
  }

  private async write(): Promise<void> {
    const batch = this.waiting
    const { bytes } = this
    if (!batch.length || this.isPaused) return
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
