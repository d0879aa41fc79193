import { Dexie } from 'dexie'
import { computeChunkId } from '@/protocol/time'
import { saveRawEventsTracked } from '../log/events'
import type { RawEventRow, ReactionRow } from '../schema'
import type { ChatTables } from '../db/tables'

/** A reaction event: "RC" adds an emoji and "RX" removes it. */
export interface ReactionItem {
  eventId: string
  chatId: string
  type: 'RC' | 'RX'
  messageId: string
  emoji: string
  senderDid: string
  /** Event time in microseconds. */
  timestamp: number
  wallClockTime: Date
  /** The event's time by the relay's clock. */
  givenAt?: Date
  /** The envelope's JSON. If given, the event is also written to the log. */
  envelope?: string
}

/**
 * A reaction's text and message id become index keys. Members can send any text there, and keys of
 * a megabyte slow the whole database down, so only this many characters are stored.
 */
const MAX_KEY_LENGTH = 256

const asKey = (text: string): string => text.slice(0, MAX_KEY_LENGTH)

export const buildReactionId = (messageId: string, emoji: string, senderDid: string): string =>
  `${asKey(messageId)}:${asKey(emoji)}:${senderDid}`

export const getReactionsForChat = (db: ChatTables, chatId: string): Promise<ReactionRow[]> =>
  db.reactionsView.where({ chatId }).toArray()

/** Stores the reaction unless it already exists. */
export const addReaction = (db: ChatTables, row: ReactionRow): Promise<void> =>
  db.transaction('rw', db.reactionsView, async () => {
    if (!(await db.reactionsView.get(row.id))) await db.reactionsView.add(row)
  })

/** Deletes a reaction and returns whether it existed. */
export const removeReaction = (
  db: ChatTables,
  messageId: string,
  emoji: string,
  senderDid: string,
): Promise<boolean> =>
  db.transaction('rw', db.reactionsView, async () => {
    const id = buildReactionId(messageId, emoji, senderDid)
    const row = await db.reactionsView.get(id)
    if (row) await db.reactionsView.delete(id)
    return row !== undefined
  })

/** Returns when the sender last added or removed the emoji (ms), or 0 if never. */
export async function lastReactionAt(
  db: ChatTables,
  { chatId, messageId, emoji, senderDid }: Omit<ReactionRow, 'id' | 'senderName' | 'createdAt'>,
): Promise<number> {
  const id = buildReactionId(messageId, emoji, senderDid)
  const [row, removals] = await Promise.all([
    db.reactionsView.get(id),
    removalsOf(db, [messageId], new Set([chatId])),
  ])
  return Math.max(Number(row?.createdAt ?? 0), removals.get(id) ?? 0)
}

/**
 * Logs and applies reaction events. They may arrive in any order and across calls: for each sender,
 * message and emoji, the latest event wins.
 */
export async function persistReactions(
  db: ChatTables,
  events: readonly ReactionItem[],
): Promise<void> {
  if (!events.length) return
  const items = events.map((item) => ({
    ...item,
    messageId: asKey(item.messageId),
    emoji: asKey(item.emoji),
  }))
  await db.transaction('rw', db.rawEvents, db.chunkCache, db.reactionsView, async () => {
    const removals = await laterRemovals(db, items)
    await logReactions(db, items)

    const ids = [...new Set(items.map(idOf))]
    const stored = await db.reactionsView.bulkGet(ids)
    const rows = new Map(ids.map((id, at) => [id, stored[at]]))
    for (const item of [...items].sort((a, b) => a.timestamp - b.timestamp)) {
      const id = idOf(item)
      rows.set(id, afterReaction(rows.get(id), item, removals.get(id)))
    }
    const changed = ids.filter((id, at) => rows.get(id) !== stored[at])
    await db.reactionsView.bulkPut(changed.flatMap((id) => rows.get(id) ?? []))
    await db.reactionsView.bulkDelete(changed.filter((id) => !rows.get(id)))
  })
}

const idOf = ({ messageId, emoji, senderDid }: ReactionItem): string =>
  buildReactionId(messageId, emoji, senderDid)

/** Returns the reaction's row after applying the event, or undefined if the reaction is removed. */
function afterReaction(
  row: ReactionRow | undefined,
  item: ReactionItem,
  removedAt: number | undefined,
): ReactionRow | undefined {
  const { chatId, messageId, emoji, senderDid, eventId, wallClockTime, givenAt } = item
  if (row && row.chatId !== chatId) return row
  if (item.type !== 'RC') return row && row.createdAt > wallClockTime ? row : undefined
  if (row && row.createdAt >= wallClockTime) return row
  const given = { createdAt: wallClockTime, givenAt, sourceEventId: eventId }
  if (row) return { ...row, ...given }
  if (removedAt !== undefined && removedAt > wallClockTime.getTime()) return undefined
  return {
    id: idOf(item),
    chatId,
    messageId,
    emoji,
    senderDid,
    senderName: senderDid.slice(-8),
    ...given,
  }
}

/** For reactions that arrive late, returns when they were already removed (ms), by reaction id. */
async function laterRemovals(
  db: ChatTables,
  items: readonly ReactionItem[],
): Promise<Map<string, number>> {
  const late: ReactionItem[] = []
  for (const chatId of new Set(items.map((item) => item.chatId))) {
    // A reaction newer than every logged reaction event cannot have been removed already.
    const newest = await newestReactionAt(db, chatId)
    if (newest) late.push(...items.filter((i) => i.chatId === chatId && i.wallClockTime < newest))
  }

  const targets = new Set(late.map(({ messageId }) => messageId))
  return removalsOf(db, [...targets], new Set(late.map(({ chatId }) => chatId)))
}

/** Returns when reactions to the messages were last removed (ms), by reaction id. */
async function removalsOf(
  db: ChatTables,
  messageIds: readonly string[],
  chatIds: ReadonlySet<string>,
): Promise<Map<string, number>> {
  const removals = new Map<string, number>()
  if (!messageIds.length) return removals
  const events = await db.rawEvents.where('targetMessageId').anyOf(messageIds.map(asKey)).toArray()
  for (const { chatId, targetMessageId = '', parked } of events) {
    if (parked?.kind !== 'unreact' || !chatIds.has(chatId)) continue
    const id = buildReactionId(targetMessageId, parked.emoji ?? '', parked.sender)
    removals.set(id, Math.max(removals.get(id) ?? 0, parked.at.getTime()))
  }
  return removals
}

async function newestReactionAt(db: ChatTables, chatId: string): Promise<Date | undefined> {
  const key = await db.rawEvents
    .where('[chatId+streamType+wallClockTime]')
    .between([chatId, 'reactions', Dexie.minKey], [chatId, 'reactions', Dexie.maxKey])
    .lastKey()
  return key ? (key as [string, string, Date])[2] : undefined
}

async function logReactions(db: ChatTables, items: readonly ReactionItem[]): Promise<void> {
  const stored = await db.rawEvents.bulkGet(items.map(({ eventId }) => eventId))
  const known = items.filter((item, at) => stored[at]?.chatId === item.chatId)
  await db.rawEvents.bulkUpdate(
    known.map((item) => ({
      key: item.eventId,
      changes: { ...(item.envelope && { materialized: true }), ...removalOf(item) },
    })),
  )
  await saveRawEventsTracked(
    db,
    items.flatMap((item, at) => (stored[at] ? [] : logRowOf(item))),
  )
}

function logRowOf(item: ReactionItem): RawEventRow[] {
  const { eventId, chatId, type, messageId, timestamp, wallClockTime, envelope } = item
  if (!envelope) return []
  const row: RawEventRow = {
    id: eventId,
    chatId,
    streamType: 'reactions',
    envelopeType: type,
    targetMessageId: messageId,
    timestamp,
    wallClockTime,
    envelope,
    chunkId: computeChunkId(chatId, 'reactions', wallClockTime),
    materialized: true,
    ...removalOf(item),
  }
  return [row]
}

/** Records a removal on its log row, because the reaction it removes may arrive later. */
const removalOf = (item: ReactionItem): Pick<RawEventRow, 'targetMessageId' | 'parked'> =>
  item.type === 'RC'
    ? {}
    : {
        targetMessageId: item.messageId,
        parked: {
          kind: 'unreact',
          sender: item.senderDid,
          at: item.wallClockTime,
          emoji: item.emoji,
        },
      }
