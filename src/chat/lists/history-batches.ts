import { shallowReactive } from 'vue'
import { KeyedListeners } from '@/base/listeners'

/** Tracks the chats in which a batch of history is being applied. Reading it is reactive. */
export class HistoryBatches {
  readonly #running = shallowReactive(new Set<{ chatId: string }>())
  readonly #live = new KeyedListeners('[HistoryBatches] Live event listener:')

  /** Records a running batch until the returned function is called. */
  enter(chatId: string): () => void {
    const batch = { chatId }
    this.#running.add(batch)
    return () => void this.#running.delete(batch)
  }

  /** Records that a live event was applied, which views show without waiting for the batch. */
  noteLiveEvent(chatId: string): void {
    this.#live.emit(chatId)
  }

  onLiveEvent = (chatId: string, listener: () => void): (() => void) =>
    this.#live.add(chatId, listener)

  isRunning = (chatId: string): boolean => [...this.#running].some((each) => each.chatId === chatId)
}
