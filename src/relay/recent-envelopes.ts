import { frameClass } from '@/protocol/events/envelope'
import type { TransportEnvelope } from '@/protocol/types'

export const REPLAY_WINDOW_MS = 300_000
export const MAX_DEDUP_ENTRIES = 50_000
/** Expired envelope ids are pruned once per this many envelopes. */
const CLEAN_UP_EVERY = 1000

const copyOf = ({ c, id, e }: TransportEnvelope): string => `${c} ${id} ${String(e).slice(-16)}`

/** Recognises envelopes that arrive again, from the same relay or from another one. */
export class RecentEnvelopes {
  /** When each envelope was first seen (ms), oldest first, by its chat, its id and the end of its payload. */
  readonly #seen = new Map<string, number>()
  #arrived = 0

  /**
   * Marks an outgoing sync frame or file chunk as seen, so that the relay's echo, which may be large,
   * is dropped without decrypting.
   */
  noteSent(envelope: TransportEnvelope): void {
    if (frameClass(envelope)) this.add(envelope)
  }

  /**
   * Returns whether the envelope is new. A sender may replace an envelope that was refused, so the id
   * alone does not identify it.
   */
  add(envelope: TransportEnvelope): boolean {
    const seen = this.#seen
    const now = Date.now()
    const copy = copyOf(envelope)
    if (seen.has(copy)) return false
    seen.set(copy, now)
    if (seen.size > MAX_DEDUP_ENTRIES) this.#forgetOldest(seen.size - MAX_DEDUP_ENTRIES / 2)
    else if (++this.#arrived % CLEAN_UP_EVERY === 0 && seen.size > MAX_DEDUP_ENTRIES / 2)
      this.#forgetOldest(seen.size, now - REPLAY_WINDOW_MS)
    return true
  }

  /** Lets an envelope that could not be used yet count as new if it arrives again. */
  forget(envelope: TransportEnvelope): void {
    this.#seen.delete(copyOf(envelope))
  }

  /** Lets all envelopes of a chat count as new if they arrive again. */
  forgetChat(chatId: string): void {
    for (const copy of this.#seen.keys()) if (copy.startsWith(`${chatId} `)) this.#seen.delete(copy)
  }

  /**
   * Forgets up to `count` of the oldest envelopes, stopping at the first one seen at or after `until`.
   */
  #forgetOldest(count: number, until = Infinity): void {
    let left = count
    for (const [copy, at] of this.#seen) {
      if (left-- <= 0 || at >= until) return
      this.#seen.delete(copy)
    }
  }
}
