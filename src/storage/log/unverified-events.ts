import { invalidateChatFacts } from '@/protocol/trust/chat-facts'
import type { RawEventRow } from '../schema'

/** The first pause in asking for an event that arrives unverifiable again. Later ones double. */
const FIRST_PAUSE_MS = 60_000

/** How long an event dropped at the limit is not requested again, and how many are remembered. */
const REFUSAL_MS = 600_000
const MAX_REFUSALS = 20_000

interface Entry extends Pick<RawEventRow, 'chatId' | 'chunkId' | 'streamType'> {
  /** Whether its signature is right, so that only its sender's seat is in doubt. */
  isSigned: boolean
  /** When the row was received (ms). */
  receivedAt: number
  timesAsked: number
  pausedUntil: number
}

/** Which of the events that failed verification may stay. By default, none. */
export interface UnverifiedLimit {
  /** How many in each chat. */
  keep?: number
  /** Only those received since then (ms). */
  since?: number
}

/**
 * Tracks pending log rows that nobody can vouch for yet. Most could not be decrypted or verified:
 * anybody can forge such a row with the id of a real event, so it must not count as that event. Kept
 * in memory only: pending rows are checked again at every start.
 */
export class UnverifiedEvents {
  readonly #entries = new Map<string, Entry>()
  /** The events dropped at the limit, by id, with the time (ms) until which to ignore them. */
  readonly #refused = new Map<string, { until: number; fullChat: string | undefined }>()
  #replacements = 0

  /** Grows whenever a row is replaced, which counting the log's rows would not reveal. */
  get replacements(): number {
    return this.#replacements
  }

  /** @param isSigned whether the signature is right, and only the sender's seat is missing */
  add({ id, chatId, chunkId, streamType, syncedAt }: RawEventRow, isSigned = false): void {
    const earlier = this.#entries.get(id)
    const receivedAt = Number(syncedAt ?? Infinity)
    const place = { chatId, chunkId, streamType, isSigned, receivedAt }
    this.#entries.set(id, { timesAsked: 0, pausedUntil: 0, ...earlier, ...place })
  }

  has = (id: string): boolean => this.#entries.get(id)?.isSigned === false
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
    this.has(id) && this.#entries.get(id)!.pausedUntil <= Date.now()

  /** Returns the chunk id of each of a chat's rows that sync should treat as absent, by event id. */
  missingIn(chatId: string): Map<string, string> {
    const missing = new Map<string, string>()
    for (const [id, entry] of this.#entries)
      if (entry.chatId === chatId && this.isMissing(id)) missing.set(id, entry.chunkId)
    return missing
  }

  /**
   * Whether other members may be given the row. Membership events always pass, because another member
   * may hold what this one lacks to accept them.
   */
  mayServe = ({ id }: Pick<RawEventRow, 'id'>): boolean =>
    (this.#entries.get(id)?.streamType ?? 'membership') === 'membership'

  /**
   * Records that we asked the members for a verifiable copy of the event. From the second request
   * on, sync pauses asking for it: our row is probably genuine and only lacks its key.
   */
  noteAsked(id: string): void {
    const entry = this.#entries.get(id)
    if (entry && ++entry.timesAsked > 1)
      entry.pausedUntil = Date.now() + FIRST_PAUSE_MS * 2 ** (entry.timesAsked - 2)
  }

  // ── Room for them ──

  /** Returns the rows that exceed a chat's limit. */
  surplusOf(chatId: string, rows: readonly RawEventRow[], limit: number): string[] {
    const fresh = rows.map(({ id }) => id).filter((id) => this.#entries.has(id))
    if (!fresh.length) return []
    return fresh.slice(Math.max(limit - (this.#countIn(chatId) - fresh.length), 0))
  }

  #countIn(chatId: string): number {
    let count = 0
    for (const entry of this.#entries.values()) if (entry.chatId === chatId) count++
    return count
  }

  /**
   * Returns the rows that failed verification, except the `keep` newest ones of each chat if they were
   * received after `since` (ms). Membership events are left out, because others may need them to accept
   * a member.
   */
  dispensable({ keep = 0, since = 0 }: UnverifiedLimit): string[] {
    const failed = [...this.#entries].filter(
      ([, { isSigned, streamType }]) => !isSigned && streamType !== 'membership',
    )
    failed.sort(([, a], [, b]) => b.receivedAt - a.receivedAt)
    const kept = new Map<string, number>()
    return failed.flatMap(([id, { chatId, receivedAt }]) => {
      const count = kept.get(chatId) ?? 0
      if (count >= keep || receivedAt < since) return id
      kept.set(chatId, count + 1)
      return []
    })
  }

  /**
   * Call after deleting rows. Their events are ignored for a while. Pass the chat if it only had no room for them: then they
   * are ignored until `readmit` finds some.
   */
  refuse(ids: readonly string[], fullChat?: string): void {
    const until = Date.now() + REFUSAL_MS
    for (const id of ids) {
      this.#entries.delete(id)
      this.#refused.delete(id)
      this.#refused.set(id, { until, fullChat })
    }
    for (const id of this.#refused.keys()) {
      if (this.#refused.size <= MAX_REFUSALS) return
      this.#refused.delete(id)
    }
  }

  /**
   * Stops ignoring the events for which a chat had no room, if at most `limit` of its rows still cannot be verified: what
   * the others had waited for, such as their senders' seats, has arrived. Returns whether there were any.
   */
  readmit(chatId: string, limit: number): boolean {
    if (!this.#refused.size || this.#countIn(chatId) > limit) return false
    const ids = [...this.#refused].flatMap(([id, { fullChat }]) => (fullChat === chatId ? id : []))
    for (const id of ids) this.#refused.delete(id)
    return ids.length > 0
  }

  isRefused = (id: string): boolean => Number(this.#refused.get(id)?.until) > Date.now()
}
