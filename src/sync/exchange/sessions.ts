import { steadyNow } from '@/base/steady-now'
import { opaqueId } from '@/protocol/encoding'

/** How long after a request we accept responses that carry no session tag. */
export const OPEN_REQUEST_TTL_MS = 30_000

/**
 * Per-chat session tags, which tell responses meant for this tab from those for other tabs and
 * devices.
 */
export class SyncSessions {
  readonly #tags = new Map<string, string>()
  readonly #openUntil = new Map<string, number>()

  /** Returns a chat's session tag, which stays the same until `forget` is called. */
  getTag(chatId: string): string {
    const tag = this.#tags.get(chatId) ?? opaqueId().slice(0, 16)
    this.#tags.set(chatId, tag)
    return tag
  }

  noteRequest(chatId: string): void {
    this.#openUntil.set(chatId, steadyNow() + OPEN_REQUEST_TTL_MS)
  }

  hasOpenRequest = (chatId: string): boolean => steadyNow() < (this.#openUntil.get(chatId) ?? 0)

  forget(): void {
    this.#tags.clear()
    this.#openUntil.clear()
  }
}
