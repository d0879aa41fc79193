import { KeyedListeners } from '@/base/listeners'

type Listener = () => void

/** Tracks, for each chat, the earliest day of messages that sync is still requesting. */
export class MissingHistory {
  readonly #days = new Map<string, string>()
  readonly #listeners = new KeyedListeners('[Недостающая история] слушатель отказал:')

  /**
   * Sets a chat's earliest missing day, or clears it with null. Returns true if the value changed.
   */
  set(chatId: string, day: string | null): boolean {
    if (!chatId || (this.#days.get(chatId) ?? null) === (day || null)) return false
    if (day) this.#days.set(chatId, day)
    else this.#days.delete(chatId)
    this.#listeners.emit(chatId)
    return true
  }

  of = (chatId: string): string | undefined => this.#days.get(chatId)

  onChange(chatId: string, listener: Listener): () => void {
    return this.#listeners.add(chatId, listener)
  }
}

const page = new MissingHistory()

// Accessors for the page's shared instance.
export const setMissingHistory = (chatId: string, day: string | null): boolean =>
  page.set(chatId, day)
export const missingHistoryOf = (chatId: string): string | undefined => page.of(chatId)
export const onMissingHistoryChange = (chatId: string, listener: Listener): (() => void) =>
  page.onChange(chatId, listener)
