import { logError } from '@/base/errors'
import { isRecord } from '@/protocol/encoding'
import { type EventContent, readEvent, readTransport } from '@/protocol/events/envelope'
import type { ProtocolEvent, TransportEnvelope } from '@/protocol/types'
import { countWork } from '@/base/counters'
import type { ChatDatabase } from '@/storage/database'
import type { QuarantineRow } from '@/storage/schema'

export type HoldReason = QuarantineRow['reason']

/** The maximum number of quarantined envelopes per sender and chat. */
export const QUARANTINE_PER_SENDER_LIMIT = 50
export const QUARANTINE_TOTAL_LIMIT = 1000
/**
 * The longest envelope that is kept, as JSON. Anybody in the pool can send what nobody can open, and
 * all that a chat holds is read whenever a key or a member arrives. A new chat key is longer only in
 * a group of about a thousand.
 */
export const QUARANTINE_MAX_CHARS = 256 * 1024
const CROWDED_MS = 1000

export interface HeldEnvelope {
  transport: TransportEnvelope
  /** A placeholder with empty fields while the envelope cannot be decrypted. */
  metadata: ProtocolEvent
  content: EventContent | null
  reason: HoldReason
  attempts: number
}

/**
 * Persistent store for envelopes that cannot be verified yet because a key, sender or inviter is
 * unknown.
 */
export class Quarantine {
  /** Chat id by envelope id. Kept in memory, because it is checked for every incoming envelope. */
  readonly #chats = new Map<string, string>()
  /** By chat, when one of its envelopes last took the place of another (ms). */
  readonly #crowdedAt = new Map<string, number>()

  /**
   * @param onCrowdedOut called with the ids of the chats that have lost an envelope, because it was too
   *   long to keep or was deleted to make room for others
   */
  constructor(
    private readonly db: ChatDatabase,
    private readonly onCrowdedOut?: (chatIds: ReadonlySet<string>) => void,
  ) {}

  /** Loads the index of envelopes that were quarantined before the page was loaded. */
  async prime(): Promise<void> {
    const byChat = this.db.suspiciousEvents.orderBy('chatId')
    const [ids, chats] = await this.db.transaction('r', this.db.suspiciousEvents, () =>
      Promise.all([byChat.primaryKeys(), byChat.keys()]),
    )
    for (const [at, id] of ids.entries()) this.#chats.set(id, chats[at] as string)
  }

  async hold(envelope: Omit<HeldEnvelope, 'attempts'>, now = new Date()): Promise<void> {
    const table = this.db.suspiciousEvents
    const row = rowOf(envelope, now)
    if (row.transport.length > QUARANTINE_MAX_CHARS)
      return this.onCrowdedOut?.(new Set([row.chatId]))
    const evicted = await this.db.transaction('rw', table, async () => {
      const known = await table.get(row.id)
      const crowdedOut = known ? [] : await this.#makeRoomFor(row)
      if (known?.reason !== row.reason) await table.put(known ? heldAgain(known, row) : row)
      return crowdedOut
    })
    this.#chats.set(row.id, row.chatId)
    this.#noteRejected(evicted, 'overflow')
    if (!evicted.length) return
    this.#crowdedAt.set(row.chatId, now.getTime())
    this.onCrowdedOut?.(new Set(evicted.map(({ chatId }) => chatId)))
  }

  /** Whether one of the chat's envelopes has just taken the place of another. */
  isCrowded = (chatId: string): boolean =>
    Math.abs(Date.now() - (this.#crowdedAt.get(chatId) ?? 0)) < CROWDED_MS

  /**
   * Returns a chat's quarantined envelopes, or only those of one type, oldest first, and increments their
   * attempt counters.
   */
  async claimForChat(chatId: string, type?: string, now = new Date()): Promise<HeldEnvelope[]> {
    if (!this.hasChat(chatId)) return []
    const table = this.db.suspiciousEvents
    const rows = await this.db.transaction('rw', table, async () => {
      // A filter inside the query would read the rows one by one, which is several times slower.
      const ofChat = await table.where({ chatId }).toArray()
      const held = type ? ofChat.filter(({ eventType }) => eventType === type) : ofChat
      for (const row of held) {
        row.revalidationAttempts++
        row.lastRevalidatedAt = now
      }
      await table.bulkPut(held)
      return held
    })
    return rows
      .flatMap((row) => envelopeIn(row) ?? [])
      .sort((a, b) => a.transport.ts - b.transport.ts)
  }

  async release(id: string): Promise<void> {
    this.#chats.delete(id)
    await this.db.suspiciousEvents.delete(id)
  }

  /** Releases an envelope that has also arrived through sync and is now retried from the log. */
  async handOverToLog(id: string): Promise<void> {
    await this.release(id)
    countWork('membership.seatwait.handover')
    console.log(`[Quarantine] ${id} приехало историей — дальше его ведёт журнал`)
  }

  async reject(id: string, reason: string): Promise<void> {
    const table = this.db.suspiciousEvents
    const rejected = await this.db.transaction('rw', table, () => this.#remove([id]))
    this.#noteRejected(rejected, reason)
  }

  async clearChat(chatId: string): Promise<void> {
    for (const [id, chat] of this.#chats) if (chat === chatId) this.#chats.delete(id)
    await this.db.suspiciousEvents.where({ chatId }).delete()
  }

  async clear(): Promise<void> {
    this.#chats.clear()
    await this.db.suspiciousEvents.clear()
  }

  size = (): Promise<number> => this.db.suspiciousEvents.count()
  has = (id: string): boolean => this.#chats.has(id)
  hasChat = (chatId: string): boolean => this.chats().includes(chatId)
  chats = (): string[] => [...new Set(this.#chats.values())]

  /**
   * Evicts the oldest envelopes to stay within the per-sender limit, then within the total limit.
   */
  async #makeRoomFor({ chatId, senderDid }: QuarantineRow): Promise<QuarantineRow[]> {
    const table = this.db.suspiciousEvents
    // Read keys only, so that a flood does not load a thousand rows for every envelope.
    const [ofChat, ofSender, total] = await Promise.all([
      table.where({ chatId }).primaryKeys(),
      table.where({ senderDid }).primaryKeys(),
      table.count(),
    ])
    const here = new Set(ofChat)
    const rivals = new Set(ofSender.filter((id) => here.has(id)))
    const surplus = Math.max(rivals.size + 1 - QUARANTINE_PER_SENDER_LIMIT, 0)
    const rest = Math.max(total - surplus + 1 - QUARANTINE_TOTAL_LIMIT, 0)
    if (!surplus && !rest) return []

    const byAge = await table.orderBy('receivedAt').primaryKeys()
    const evicted = new Set(byAge.filter((id) => rivals.has(id)).slice(0, surplus))
    const others = byAge.filter((id) => !evicted.has(id))
    return this.#remove([...evicted, ...others.slice(0, rest)])
  }

  /** Deletes envelopes and returns the rows that existed. Must run in the caller's transaction. */
  async #remove(ids: string[]): Promise<QuarantineRow[]> {
    for (const id of ids) this.#chats.delete(id)
    const rows = await this.db.suspiciousEvents.bulkGet(ids)
    await this.db.suspiciousEvents.bulkDelete(ids)
    return rows.filter((row) => row !== undefined)
  }

  #noteRejected(rows: readonly QuarantineRow[], reason: string): void {
    if (!rows.length) return
    countWork('membership.seatwait.rejected', rows.length)
    countWork(`membership.seatwait.rejected.${reason}`, rows.length)
    for (const { id, chatId, eventType, senderDid } of rows)
      console.warn(`[Quarantine] Отказ ${eventType} ${id} от ${senderDid} в ${chatId}: ${reason}`)
  }
}

function rowOf(
  { transport, metadata, content, reason }: Omit<HeldEnvelope, 'attempts'>,
  receivedAt: Date,
): QuarantineRow {
  const isOpen = reason !== 'epoch-key'
  return {
    id: transport.id,
    chatId: transport.c,
    eventType: isOpen ? metadata.T : '',
    senderDid: isOpen ? metadata.S : '',
    envelope: isOpen ? JSON.stringify(metadata) : '{}',
    transport: JSON.stringify(transport),
    ...(content && { content: JSON.stringify(content) }),
    reason,
    receivedAt,
    revalidationAttempts: 0,
  }
}

/**
 * Updates the row of an envelope that is held again. One that was undecryptable gains its type and
 * sender.
 */
function heldAgain(known: QuarantineRow, row: QuarantineRow): QuarantineRow {
  if (known.reason !== 'epoch-key') return { ...known, reason: row.reason }
  const { receivedAt, revalidationAttempts, lastRevalidatedAt } = known
  return {
    ...row,
    receivedAt,
    revalidationAttempts,
    ...(lastRevalidatedAt && { lastRevalidatedAt }),
  }
}

function envelopeIn(row: QuarantineRow): HeldEnvelope | undefined {
  try {
    const transport = readTransport(JSON.parse(row.transport))
    const metadata = readEvent(JSON.parse(row.envelope)) ?? { T: '', S: '' }
    const content: unknown = row.content === undefined ? null : JSON.parse(row.content)
    if (!transport) throw new Error('Not an envelope')
    return {
      transport,
      metadata,
      content: isRecord(content) ? content : null,
      reason: row.reason,
      attempts: row.revalidationAttempts,
    }
  } catch (error) {
    logError(`[Quarantine] Не разобрать запись ${row.id}:`)(error)
    return undefined
  }
}
