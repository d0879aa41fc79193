export interface SyncWaitResult {
  /** Whether everything that was asked for was answered or given up in time. */
  completed: boolean
  eventsReceived: number
}

interface Wait {
  events: number
  end(completed: boolean): void
}

/** Who waits until the questions about a chat are answered: one for each chat. */
export class SyncWaits {
  readonly #waits = new Map<string, Wait>()

  constructor(private readonly hasPending: (chatId: string) => boolean) {}

  async wait(chatId: string, timeoutMs: number): Promise<SyncWaitResult> {
    if (!this.hasPending(chatId)) return { completed: true, eventsReceived: 0 }
    return new Promise((resolve) => {
      const timer = setTimeout(() => wait.end(false), timeoutMs)
      const wait: Wait = {
        events: 0,
        end: (completed) => {
          clearTimeout(timer)
          if (this.#waits.get(chatId) === wait) this.#waits.delete(chatId)
          resolve({ completed, eventsReceived: wait.events })
        },
      }
      this.#waits.set(chatId, wait)
    })
  }

  /** Tells of events that came, or of a request that was given up. */
  resolve(chatId: string, events: number): void {
    const wait = this.#waits.get(chatId)
    if (!wait) return
    wait.events += events
    if (!this.hasPending(chatId)) wait.end(true)
  }

  /** Nothing more will come, for one chat or for all. */
  end(chatId?: string): void {
    const waits = chatId === undefined ? [...this.#waits.values()] : [this.#waits.get(chatId)]
    for (const wait of waits) wait?.end(false)
  }
}
