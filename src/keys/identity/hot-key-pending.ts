import { shallowRef } from 'vue'
import { errorCodeOf, errorMessageOf } from '@/base/errors'
import { Listeners } from '@/base/listeners'
import { HotKeyLockedError } from './key-access'

/**
 * Thrown when signing in a chat must wait for a new hot key. The message should be retried later.
 */
export class HotKeyPendingError extends Error {
  override readonly name = 'HotKeyPendingError'
  readonly code = 'hot_key_pending'

  constructor(readonly chatId: string) {
    super('Ключ сменён на другом устройстве: ждём его, прежним в этот чат писать нельзя')
  }
}

/**
 * Whether something was not sent for want of a hot key that may yet come: a new device must first read
 * which one the chat expects, and any device must wait until the user has entered the keys' password.
 */
export const awaitsHotKey = (error: unknown): error is HotKeyPendingError | HotKeyLockedError =>
  error instanceof HotKeyPendingError || error instanceof HotKeyLockedError

/** Logs why something was not sent. It is no error to wait for a hot key, or to lose the connection. */
export function logSendFailure(label: string, error: unknown): void {
  const isExpected = awaitsHotKey(error) || errorCodeOf(error) === 'offline'
  if (isExpected) console.log(label, errorMessageOf(error))
  else console.error(label, error)
}

export type SeatKeyListener = (chatId: string, did: string) => unknown

/**
 * Tracks chats where our seat has a different hot key from the one this device signs with, because
 * the new key has not arrived yet or is still being announced. Members would reject anything signed
 * there now.
 */
export class HotKeyPending {
  /**
   * The key that this device is announcing. The previous key keeps signing until all chats have
   * been notified.
   */
  ownRotation: { did: string; hotPublicKey: string } | undefined

  readonly #chats = shallowRef<ReadonlySet<string>>(new Set())
  #seatKeyListener: SeatKeyListener | undefined
  readonly #listeners = new Listeners('[HotKeyPending] A listener failed:')

  has(chatId: string): boolean {
    return this.#chats.value.has(chatId)
  }

  /**
   * Whether the chat expects a hot key that another device of the user has made and not passed on yet.
   * Reactive.
   */
  awaitsOtherDevice(chatId: string): boolean {
    return this.has(chatId) && !this.ownRotation
  }

  replace(chatIds: Iterable<string>): void {
    const before = this.#chats.value
    const chats = new Set(chatIds)
    this.#chats.value = chats
    const isSame = before.size === chats.size && [...before].every((id) => chats.has(id))
    if (!isSame) queueMicrotask(() => this.#listeners.emit())
  }

  /** Subscribes to changes in the set of pending chats. Returns a stop function. */
  onChanged(listener: () => void): () => void {
    return this.#listeners.add(listener)
  }

  setSeatKeyListener(listener?: SeatKeyListener): void {
    this.#seatKeyListener = listener
  }

  /** Call this after writing a new hot key to a member's seat. Resolves when the listener is done. */
  async notifySeatKeyChanged(chatId: string, did: string): Promise<void> {
    // Mark the chat synchronously: its next message could be signed before the listener has read
    // the seat.
    if (did === this.ownRotation?.did) this.replace([...this.#chats.value, chatId])
    await this.#seatKeyListener?.(chatId, did)
  }
}

/** The page-wide instance. */
export const hotKeyPending = new HotKeyPending()

export const hotKeyPendingFor = (chatId: string): boolean => hotKeyPending.has(chatId)
export const resetPendingChats = (): void => hotKeyPending.replace([])
export const setSeatKeyListener = (listener?: SeatKeyListener): void =>
  hotKeyPending.setSeatKeyListener(listener)
export const notifySeatKeyChanged = (chatId: string, did: string): Promise<void> =>
  hotKeyPending.notifySeatKeyChanged(chatId, did)
