import { postFrame, type SendDeps } from './peers'

const REMINDER_GAP_MS = 2000
const REMINDERS = 3

/**
 * Asks a few more times for a file that all who answered have denied, since the only holder's answer
 * may have been lost. Only a holder replies to a beacon, and its claim wakes the stalled download.
 */
export class Reminders {
  readonly #timers = new Map<string, ReturnType<typeof setTimeout>>()

  constructor(private readonly deps: SendDeps) {}

  start(fileId: string, need: readonly string[], left = REMINDERS): void {
    this.stop(fileId)
    if (!left) return
    const remind = () => {
      postFrame(this.deps, fileId, { kind: 'beacon', need })
      this.start(fileId, need, left - 1)
    }
    this.#timers.set(fileId, setTimeout(remind, REMINDER_GAP_MS))
  }

  stop(fileId: string): void {
    clearTimeout(this.#timers.get(fileId))
    this.#timers.delete(fileId)
  }

  stopAll(): void {
    for (const fileId of this.#timers.keys()) this.stop(fileId)
  }
}
