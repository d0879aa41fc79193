/*
 * Holds two reactive maps keyed by chat, which the setters change only when a value differs, so
 * repeating the same report triggers no watchers.
 */
import { shallowReactive } from 'vue'
import type { TimelineEdge, TimelineFill } from '../types'

/** Per-chat timeline state other than rows: loading progress, and why there is no older history. */
export class TimelineEdges {
  readonly #fills = shallowReactive(new Map<string, TimelineFill>())
  readonly #edges = shallowReactive(new Map<string, TimelineEdge>())

  /**
   * Arrow properties keep `this` when passed on as plain functions.
   */
  fillOf = (chatId: string): TimelineFill | null => this.#fills.get(chatId) ?? null
  edgeOf = (chatId: string): TimelineEdge | null => this.#edges.get(chatId) ?? null

  setFill(chatId: string, fill?: TimelineFill): void {
    const known = this.#fills.get(chatId)
    if (!fill) this.#fills.delete(chatId)
    else if (known?.done !== fill.done || known.total !== fill.total) this.#fills.set(chatId, fill)
  }

  setEdge(chatId: string, edge: TimelineEdge): void {
    const known = this.#edges.get(chatId)
    // Without a code or unreadable messages there is nothing to report, so `edgeOf` returns null
    // again.
    if (!edge.code && edge.unreadable <= 0) this.#edges.delete(chatId)
    else if (known?.code !== edge.code || known?.unreadable !== edge.unreadable)
      this.#edges.set(chatId, edge)
  }
}
