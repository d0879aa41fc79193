import { invalidateChatFacts } from '@/protocol/trust/chat-facts'
import type { RawEventRow } from '../schema'

/** The first pause in asking for an event that arrives unverifiable again. Later ones double. */
const FIRST_PAUSE_MS = 60_000

interface Entry extends Pick<RawEventRow, 'chatId' | 'chunkId'> {
  timesAsked: number
  pausedUntil: number
}

/**
 * Tracks pending log rows that could not be decrypted or verified. Anybody can forge such a row with
 * the id of a real event, so it must not count as that event. Kept in memory only: pending rows are
 * checked again at every start.
 */
export class UnverifiedEvents {
  readonly #entries = new Map<string, Entry>()
  #replacements = 0

  /** Grows whenever a row is replaced, which counting the log's rows would not reveal. */
  get replacements(): number {
    return this.#replacements
  }

  add({ id, chatId, chunkId }: RawEventRow): void {
    const earlier = this.#entries.get(id)
    this.#entries.set(id, { timesAsked: 0, pausedUntil: 0, ...earlier, chatId, chunkId })
  }

  has = (id: string): boolean => this.#entries.has(id)
  delete = (id: string): void => void this.#entries.delete(id)

  /**
   * Whether a stored row gives way to another envelope with its id. That one need not verify yet,
   * because its key may arrive with it or later.
   */
  givesWay = (stored: RawEventRow, envelope: string): boolean =>
    this.has(stored.id) && !stored.materialized && stored.envelope !== envelope

  /** Call once a replacement is committed: the chat's facts were read from the old row. */
  noteReplaced(chatId: string): void {
    this.#replacements++
    invalidateChatFacts(chatId)
  }

  /** Whether sync should treat the event as absent. */
  isMissing = (id: string): boolean =>
    (this.#entries.get(id)?.pausedUntil ?? Infinity) <= Date.now()

  /** Returns the chunk id of each of a chat's rows that sync should treat as absent, by event id. */
  missingIn(chatId: string): Map<string, string> {
    const missing = new Map<string, string>()
    for (const [id, entry] of this.#entries)
      if (entry.chatId === chatId && this.isMissing(id)) missing.set(id, entry.chunkId)
    return missing
  }

  /**
   * Records that we asked the members for a verifiable copy of the event. From the second request
   * on, sync pauses asking for it: our row is probably genuine and only lacks its key.
   */
  noteAsked(id: string): void {
    const entry = this.#entries.get(id)
    if (entry && ++entry.timesAsked > 1)
      entry.pausedUntil = Date.now() + FIRST_PAUSE_MS * 2 ** (entry.timesAsked - 2)
  }
}
