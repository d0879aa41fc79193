import { shallowReactive } from 'vue'

/** Tracks the chats in which a batch of history is being applied. Reading it is reactive. */
export class HistoryBatches {
  readonly #running = shallowReactive(new Set<{ chatId: string }>())

  /** Records a running batch until the returned function is called. */
  enter(chatId: string): () => void {
    const batch = { chatId }
    this.#running.add(batch)
    return () => void this.#running.delete(batch)
  }

  isRunning = (chatId: string): boolean => [...this.#running].some((each) => each.chatId === chatId)
}
