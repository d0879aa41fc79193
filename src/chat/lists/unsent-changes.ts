import { shallowReactive } from 'vue'
import { localStorageKeys, readLocalStorage, writeLocalStorage } from '@/platform/local-storage'

const KEY_PREFIX = 'kiv-unsent-change:'

/**
 * Remembers which messages the user has edited or deleted while no relay has accepted that change:
 * the other members still see them as they were. Survives a reload, and is shared by all tabs.
 *
 * File events are kept here too, announcements under the file's id and others under their own: a message
 * that is sent again after a reload would otherwise arrive long before the announcements of its files.
 */
export class UnsentChanges {
  /** By message id (or file id), the id of the latest change's event. */
  readonly #eventIds = shallowReactive(new Map<string, string>())

  constructor() {
    for (const key of localStorageKeys(KEY_PREFIX)) this.#mirror(key, readLocalStorage(key))
    // Absent outside a browser.
    globalThis.addEventListener?.('storage', ({ key, newValue }) => {
      if (key?.startsWith(KEY_PREFIX)) this.#mirror(key, newValue ?? undefined)
    })
  }

  /** Whether the message has such a change. Reactive. */
  has = (messageId: string): boolean => this.#eventIds.has(messageId)
  eventIdOf = (id: string): string | undefined => this.#eventIds.get(id)
  eventIds = (): string[] => [...this.#eventIds.values()]

  add = (messageId: string, eventId: string): void => this.#write(messageId, eventId)

  /**
   * Forgets a change because a relay has accepted its event, or because it will never be sent. Returns
   * false if none is known under that id.
   */
  remove(eventId: string): boolean {
    const [change] = [...this.#eventIds].filter(([, waiting]) => waiting === eventId)
    if (change) this.#write(change[0], undefined)
    return change !== undefined
  }

  #write(messageId: string, eventId: string | undefined): void {
    const key = KEY_PREFIX + messageId
    writeLocalStorage(key, eventId)
    this.#mirror(key, eventId)
  }

  #mirror(key: string, eventId: string | undefined): void {
    const messageId = key.slice(KEY_PREFIX.length)
    if (eventId === undefined) this.#eventIds.delete(messageId)
    else this.#eventIds.set(messageId, eventId)
  }
}
