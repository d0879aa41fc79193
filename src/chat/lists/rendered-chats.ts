import { shallowReactive } from 'vue'

export const RENDER_TTL_MS = 300_000

interface RenderedChat {
  renderers: number
  /** When the entry expires (ms). Set only while nothing renders the chat. */
  expiresAt?: number
}

/** Tracks the chats that are rendered on the page, or were until recently. */
export class RenderedChats {
  readonly #chats = shallowReactive(new Map<string, RenderedChat>())
  readonly #timers = new Map<string, ReturnType<typeof setTimeout>>()
  #expired: (chat: string) => void = () => {}

  constructor(readonly ttlMs = RENDER_TTL_MS) {}

  enter(chat: string): void {
    this.#keep(chat)
    this.#chats.set(chat, { renderers: this.#renderersOf(chat) + 1 })
  }

  leave(chat: string): void {
    const renderers = this.#renderersOf(chat) - 1
    if (renderers < 0) return
    if (renderers > 0) return void this.#chats.set(chat, { renderers })
    this.#chats.set(chat, { renderers, expiresAt: Date.now() + this.ttlMs })
    this.#timers.set(
      chat,
      setTimeout(() => {
        this.forget(chat)
        this.#expired(chat)
      }, this.ttlMs),
    )
  }

  isRendered(chat: string): boolean {
    return this.#renderersOf(chat) > 0
  }

  /** Removes a chat without calling the expiry callback. */
  forget(chat: string): void {
    this.#keep(chat)
    this.#chats.delete(chat)
  }

  /** Sets the callback for chats that have not been rendered for `ttlMs`. */
  onExpire(callback: (chat: string) => void): void {
    this.#expired = callback
  }

  snapshot(): ({ chatId: string } & RenderedChat)[] {
    return Array.from(this.#chats, ([chatId, chat]) => ({ chatId, ...chat }))
  }

  clear(): void {
    for (const chat of this.#chats.keys()) this.forget(chat)
  }

  #renderersOf(chat: string): number {
    return this.#chats.get(chat)?.renderers ?? 0
  }

  #keep(chat: string): void {
    clearTimeout(this.#timers.get(chat))
    this.#timers.delete(chat)
  }
}
