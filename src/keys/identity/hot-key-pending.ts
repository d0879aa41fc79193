/** Nothing may be signed in this chat for now. The message waits; it is not lost. */
export class HotKeyPendingError extends Error {
  override readonly name = 'HotKeyPendingError'
  readonly code = 'hot_key_pending'

  constructor(readonly chatId: string) {
    super('Ключ сменён на другом устройстве: ждём его, прежним в этот чат писать нельзя')
  }
}

export type SeatKeyListener = (chatId: string, did: string) => unknown

/**
 * Chats whose seat names another hot key than this device signs with: it has not arrived yet, or
 * this device is just announcing it. Whatever it signed there now would be refused by everybody.
 */
export class HotKeyPending {
  /** The key that this device is announcing. It signs with the one before until all chats were told. */
  ownRotation: { did: string; hotPublicKey: string } | undefined

  #chats: ReadonlySet<string> = new Set()
  #seatKeyListener: SeatKeyListener | undefined
  readonly #listeners = new Set<() => void>()

  has(chatId: string): boolean {
    return this.#chats.has(chatId)
  }

  replace(chatIds: Iterable<string>): void {
    const before = this.#chats
    this.#chats = new Set(chatIds)
    const isSame = before.size === this.#chats.size && [...before].every((id) => this.has(id))
    if (!isSame) for (const listener of this.#listeners) queueMicrotask(listener)
  }

  /** Tells when chats were added or may be written to again. */
  onChanged(listener: () => void): () => void {
    this.#listeners.add(listener)
    return () => void this.#listeners.delete(listener)
  }

  setSeatKeyListener(listener?: SeatKeyListener): void {
    this.#seatKeyListener = listener
  }

  /** For whoever has written another hot key into a member's seat. */
  notifySeatKeyChanged(chatId: string, did: string): void {
    // At once: the next message of this chat may be signed before any listener has read the seat.
    if (did === this.ownRotation?.did) this.replace([...this.#chats, chatId])
    this.#seatKeyListener?.(chatId, did)
  }
}

/** The page's own. */
export const hotKeyPending = new HotKeyPending()

export const hotKeyPendingFor = (chatId: string): boolean => hotKeyPending.has(chatId)
export const resetPendingChats = (): void => hotKeyPending.replace([])
export const setSeatKeyListener = (listener?: SeatKeyListener): void =>
  hotKeyPending.setSeatKeyListener(listener)
export const notifySeatKeyChanged = (chatId: string, did: string): void =>
  hotKeyPending.notifySeatKeyChanged(chatId, did)
