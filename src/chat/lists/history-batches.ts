import { shallowReactive } from 'vue'
import { KeyedListeners } from '@/base/listeners'

interface Batch {
  chatId: string
  applied: Promise<void>
}

/**
 * Tracks the chats in which a batch of history is being applied, and those in which live events are.
 * Reading `isRunning` is reactive.
 */
export class HistoryBatches {
  readonly #running = shallowReactive(new Set<Batch>())
  /** By chat, the number of writes of live events that are running or waiting. */
  readonly #liveWrites = new Map<string, number>()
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

  /**
   * Records a write of live events until the returned function is called. Once no other is left, views
   * show the events without waiting for the batch.
   */
  enterLive(chatId: string): () => void {
    this.#liveWrites.set(chatId, this.#liveWritesIn(chatId) + 1)
    return () => {
      const left = this.#liveWritesIn(chatId) - 1
      if (left) return void this.#liveWrites.set(chatId, left)
      this.#liveWrites.delete(chatId)
      this.#live.emit(chatId)
    }
  }

  onLiveEvent = (chatId: string, listener: () => void): (() => void) =>
    this.#live.add(chatId, listener)

  /** Whether further writes to the chat follow the present one, as with history or in a burst. */
  isWritingMuch = (chatId: string): boolean =>
    this.isRunning(chatId) || this.#liveWritesIn(chatId) > 1

  isRunning = (chatId: string): boolean => this.#of(chatId).length > 0

  /** Resolves when the chat's batches that are running now have been applied. */
  async whenApplied(chatId: string): Promise<void> {
    await Promise.all(this.#of(chatId).map(({ applied }) => applied))
  }

  #liveWritesIn = (chatId: string): number => this.#liveWrites.get(chatId) ?? 0

  #of = (chatId: string): Batch[] => [...this.#running].filter((each) => each.chatId === chatId)
}
