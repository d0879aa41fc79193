import { shallowReactive } from 'vue'
import { KeyedListeners } from '@/base/listeners'

interface Batch {
  chatId: string
  applied: Promise<void>
}

/** Tracks the chats in which a batch of history is being applied. Reading it is reactive. */
export class HistoryBatches {
  readonly #running = shallowReactive(new Set<Batch>())
  readonly #live = new KeyedListeners('[HistoryBatches] Live event listener:')

  /** Records a running batch until the returned function is called. */
  enter(chatId: string): () => void {
    let resolve!: () => void
    const batch = { chatId, applied: new Promise<void>((settle) => (resolve = settle)) }
    this.#running.add(batch)
    return () => {
      this.#running.delete(batch)
      resolve()
    }
  }

  /** Records that a live event was applied, which views show without waiting for the batch. */
  noteLiveEvent(chatId: string): void {
    this.#live.emit(chatId)
  }

  onLiveEvent = (chatId: string, listener: () => void): (() => void) =>
    this.#live.add(chatId, listener)

  isRunning = (chatId: string): boolean => this.#of(chatId).length > 0

  /** Resolves when the chat's batches that are running now have been applied. */
  async whenApplied(chatId: string): Promise<void> {
    await Promise.all(this.#of(chatId).map(({ applied }) => applied))
  }

  #of = (chatId: string): Batch[] => [...this.#running].filter((each) => each.chatId === chatId)
}
