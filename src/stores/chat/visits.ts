import { shallowReactive } from 'vue'
import type { ReadCursorManager } from '@/chat/signals/cursors'
import type { Placer } from './context'

/**
 * The stays in each chat, and what the person did there. One counter numbers both, so that it is plain
 * which came first.
 */
export class Visits {
  #last = 0
  readonly #visits = shallowReactive(new Map<string, number>())
  /** The visit whose read position is known. */
  readonly #snapshots = shallowReactive(new Map<string, number>())
  /** When the person last moved the timeline. */
  readonly #placements = shallowReactive(new Map<string, number>())

  constructor(private readonly cursors: ReadCursorManager) {}

  begin(chatId: string): number {
    this.#visits.set(chatId, ++this.#last)
    return this.#last
  }

  /** Notes how far the chat is read as the visit begins. */
  takeSnapshot(chatId: string, readMark: number, visit = this.#visits.get(chatId)): void {
    if ((this.#placements.get(chatId) ?? Infinity) < (visit ?? 0)) this.#placements.delete(chatId)
    this.cursors.snapshotForChat(chatId, readMark)
    this.#snapshots.set(chatId, visit ?? this.#last)
  }

  snapshotReady(chatId: string): boolean {
    const visit = this.#visits.get(chatId)
    return visit !== undefined && this.#snapshots.get(chatId) === visit
  }

  /** The timeline stands where it does because somebody wanted it so. */
  notePlaced(chatId: string, placer: Placer, why: string): void {
    this.#placements.set(chatId, ++this.#last)
    console.info(`[Лента] ${chatId}: расставил ${placer} (${why})`)
  }

  personPlaced(chatId: string): boolean {
    return this.#placements.has(chatId)
  }
}
