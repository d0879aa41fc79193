/**
 * Keeps one day per chat and calls that chat's listeners when the day changes. The exported
 * functions share one instance, so a day set in one place is seen by listeners added elsewhere.
 */
type Listener = () => void

/** For each chat, the earliest day of messages that members are still asked for. */
export class MissingHistory {
  readonly #days = new Map<string, string>()
  readonly #listeners = new Map<string, Set<Listener>>()

  /** Null says that nothing is missing. Answers whether that is news. */
  set(chatId: string, day: string | null): boolean {
    // An empty day counts as null, and so clears.
    if (!chatId || (this.#days.get(chatId) ?? null) === (day || null)) return false
    if (day) this.#days.set(chatId, day)
    else this.#days.delete(chatId)
    for (const listener of this.#listeners.get(chatId) ?? []) {
      try {
        listener()
      } catch (error) {
        console.error('[Недостающая история] слушатель отказал:', error)
      }
    }
    return true
  }

  of = (chatId: string): string | undefined => this.#days.get(chatId)

  onChange(chatId: string, listener: Listener): () => void {
    const listeners = this.#listeners.get(chatId) ?? new Set()
    this.#listeners.set(chatId, listeners.add(listener))
    return () => {
      listeners.delete(listener)
      // The identity check matters when an old unsubscribe runs twice: by then the chat may have a
      // new set, which must stay.
      if (!listeners.size && this.#listeners.get(chatId) === listeners)
        this.#listeners.delete(chatId)
    }
  }
}

const page = new MissingHistory()

// The page's own.
export const setMissingHistory = (chatId: string, day: string | null): boolean =>
  page.set(chatId, day)
export const missingHistoryOf = (chatId: string): string | undefined => page.of(chatId)
export const onMissingHistoryChange = (chatId: string, listener: Listener): (() => void) =>
  page.onChange(chatId, listener)
