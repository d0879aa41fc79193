export interface SyncWaitResult {
  /** True if every pending request was answered or abandoned before the timeout. */
  completed: boolean
  eventsReceived: number
}

interface Wait {
  events: number
  end(completed: boolean): void
}

/** Lets a caller wait until a chat has no pending requests. Tracks one waiter per chat. */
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

  /** Adds received events to a chat's wait, and completes it if no request is pending. */
  resolve(chatId: string, events: number): void {
    const wait = this.#waits.get(chatId)
    if (!wait) return
    wait.events += events
    if (!this.hasPending(chatId)) wait.end(true)
  }

  /** Ends the wait of one chat, or of all chats, as incomplete. */
  end(chatId?: string): void {
    const waits = chatId === undefined ? [...this.#waits.values()] : [this.#waits.get(chatId)]
    for (const wait of waits) wait?.end(false)
  }
}
