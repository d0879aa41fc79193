import { shallowReactive } from 'vue'
import type { ReadCursorManager } from '@/chat/signals/cursors'
import type { WindowMoveOrigin } from './types'

/**
 * Tracks each visit to a chat and when the user moved its timeline. Both are numbered from one
 * counter, so that they can be ordered.
 */
export class ChatVisits {
  #last = 0
  readonly #visits = shallowReactive(new Map<string, number>())
  /** Per chat, the visit for which the read position has been captured. */
  readonly #snapshots = shallowReactive(new Map<string, number>())
  /** Per chat, the visit in which its timeline was closed last. */
  readonly #shown = new Map<string, number>()
  /** Per chat, the counter value at which the user last moved the timeline. */
  readonly #placements = shallowReactive(new Map<string, number>())

  constructor(private readonly cursors: ReadCursorManager) {}

  begin(chatId: string): number {
    this.#visits.set(chatId, ++this.#last)
    return this.#last
  }

  /** Returns the number of the chat's current visit, or undefined if it was never shown. */
  current(chatId: string): number | undefined {
    return this.#visits.get(chatId)
  }

  noteShown(chatId: string): void {
    this.#shown.set(chatId, this.#visits.get(chatId) ?? 0)
  }

  /** Whether the timeline was shown before in this visit. A search panel takes its place for a while. */
  wasShown(chatId: string): boolean {
    return this.#shown.get(chatId) === this.#visits.get(chatId)
  }

  /** Captures the read position at the start of a visit. */
  takeSnapshot(chatId: string, readMark: number, visit = this.#visits.get(chatId)): void {
    if ((this.#placements.get(chatId) ?? Infinity) < (visit ?? 0)) this.#placements.delete(chatId)
    this.cursors.snapshotForChat(chatId, readMark)
    this.#snapshots.set(chatId, visit ?? this.#last)
  }

  snapshotReady(chatId: string): boolean {
    const visit = this.#visits.get(chatId)
    return visit !== undefined && this.#snapshots.get(chatId) === visit
  }

  /**
   * Records that the timeline was positioned deliberately, so that it is not moved automatically.
   */
  notePlaced(chatId: string, placer: WindowMoveOrigin, why: string): void {
    this.#placements.set(chatId, ++this.#last)
    console.info(`[Лента] ${chatId}: расставил ${placer} (${why})`)
  }

  personPlaced(chatId: string): boolean {
    return this.#placements.has(chatId)
  }
}
