export interface SyncWaitResult {
  /** True if every pending request was answered or abandoned before the timeout. */
  completed: boolean
  eventsReceived: number
}

interface Wait {
  chatId: string
  events: number
  end(completed: boolean): void
}

/** Lets callers wait until a chat has no pending requests. */
export class SyncWaits {
  readonly #waits = new Set<Wait>()

  constructor(private readonly hasPending: (chatId: string) => boolean) {}

  async wait(chatId: string, timeoutMs: number): Promise<SyncWaitResult> {
    if (!this.hasPending(chatId)) return { completed: true, eventsReceived: 0 }
    return new Promise((resolve) => {
      const timer = setTimeout(() => wait.end(false), timeoutMs)
      const wait: Wait = {
        chatId,
        events: 0,
        end: (completed) => {
          clearTimeout(timer)
          this.#waits.delete(wait)
          resolve({ completed, eventsReceived: wait.events })
        },
      }
      this.#waits.add(wait)
    })
  }

  /** Adds received events to a chat's waits, and completes them if no request is pending. */
  resolve(chatId: string, events: number): void {
    for (const wait of this.#waits) {
      if (wait.chatId !== chatId) continue
      wait.events += events
      if (!this.hasPending(chatId)) wait.end(true)
    }
  }

  /** Ends the waits of one chat, or of all chats, as incomplete. */
  end(chatId?: string): void {
    for (const wait of this.#waits)
      if (chatId === undefined || wait.chatId === chatId) wait.end(false)
  }
}
