import { opaqueId } from '@/protocol/encoding'

/** So long after a question, answers that name no asker are taken. */
export const OPEN_REQUEST_TTL_MS = 30_000

/** Tells answers to this page from those to the person's other devices and pages. */
export class SyncSessions {
  readonly #tags = new Map<string, string>()
  readonly #openUntil = new Map<string, number>()

  /** The same for a chat as long as it is not forgotten. */
  tagOf(chatId: string): string {
    const tag = this.#tags.get(chatId) ?? opaqueId().slice(0, 16)
    this.#tags.set(chatId, tag)
    return tag
  }

  noteRequest(chatId: string): void {
    this.#openUntil.set(chatId, Date.now() + OPEN_REQUEST_TTL_MS)
  }

  hasOpenRequest = (chatId: string): boolean => Date.now() < (this.#openUntil.get(chatId) ?? 0)

  forget(): void {
    this.#tags.clear()
    this.#openUntil.clear()
  }
}
