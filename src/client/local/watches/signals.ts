/*
 * Keeps two live lists for a chat, its reactions and its read receipts, and delivers the full
 * sorted list anew after a change. Both go through one shared routine. There a table notice first
 * records the changed row ids and then asks for a build; the build takes those ids, drops the
 * cached messages they touch, reads what is missing and puts names on the rows. With a limit, a
 * query supplies the message ids of the window, and no build starts before it has answered.
 */
import type { Table } from 'dexie'
import type { ChatDatabase } from '@/storage/database'
import type { ReactionRow, ReadReceiptRow } from '@/storage/schema'
import { watchTable } from '@/storage/db/watch-table'
import type {
  ReactionEntry,
  ReceiptEntry,
  StopWatch,
  ViewName,
  ViewParams,
} from '../../contract/types'
import { serialBuilds } from './builds'
import { compareTexts, namesIn } from './collections'
import { requireChat, sourceOf, type View } from './start'
import { followQuery, TableNews } from './stored'
import { idsInWindow } from './window'

export const watchReactions: View<'reactions'> = ({ reactions }, params, deliver) => {
  const { db } = sourceOf(reactions, 'reactions')
  const chat = requireChat('reactions', params)
  return followSignals('reactions', db, db.reactionsView, params, (rows) =>
    deliver({ chatId: chat, reactions: reactionEntries(rows) }),
  )
}

export const watchReceipts: View<'receipts'> = ({ receipts }, params, deliver) => {
  const { db } = sourceOf(receipts, 'receipts')
  const chat = requireChat('receipts', params)
  return followSignals('receipts', db, db.readReceiptsView, params, (rows) =>
    deliver({ chatId: chat, receipts: receiptEntries(rows) }),
  )
}

/**
 * Equal times are ordered by message, emoji and sender, so the result does not depend on the order
 * of the rows read.
 */
const reactionEntries = (rows: readonly ReactionRow[]): ReactionEntry[] =>
  rows
    .map(({ messageId, emoji, senderDid, senderName, createdAt }) => ({
      messageId,
      emoji,
      senderDid,
      senderName,
      createdAt,
    }))
    .sort(
      (a, b) =>
        Number(a.createdAt) - Number(b.createdAt) ||
        compareTexts(a.messageId, b.messageId) ||
        compareTexts(a.emoji, b.emoji) ||
        compareTexts(a.senderDid, b.senderDid),
    )

const receiptEntries = (rows: readonly ReadReceiptRow[]): ReceiptEntry[] =>
  rows
    .map(({ messageId, senderDid, senderName, readAt }) => ({
      messageId,
      senderDid,
      senderName,
      readAt,
    }))
    .sort(
      (a, b) =>
        Number(a.readAt) - Number(b.readAt) ||
        compareTexts(a.messageId, b.messageId) ||
        compareTexts(a.senderDid, b.senderDid),
    )

interface Signal {
  id: string
  messageId: string
  /** DID. */
  senderDid: string
  senderName: string
}

/**
 * Delivers what was said of the messages in a window, or in the whole chat, by the names that people
 * have there. What was said of one message is read again only when that changed.
 */
function followSignals<Row extends Signal>(
  view: ViewName,
  db: ChatDatabase,
  table: Table<Row, string>,
  { limit, ...window }: ViewParams['reactions'],
  deliver: (rows: Row[]) => void,
): StopWatch {
  const { chat } = window
  const news = new TableNews()
  // Rows by message id. An empty array means that the message was read and has none; a missing key
  // means that it must be read.
  const known = new Map<string, Row[]>()
  // Stays undefined without a limit, which makes the build read the whole chat. An empty window is
  // an empty array, so it yields no rows.
  let messageIds: readonly string[] | undefined

  async function forget(changed: readonly string[] | undefined): Promise<void> {
    if (!changed) return known.clear()
    const ids = new Set(changed)
    // Finds the message of a row that was added or edited, even if the cache does not hold that
    // row yet.
    for (const row of await table.bulkGet([...ids])) if (row) known.delete(row.messageId)
    // What is gone is known by its id only.
    for (const [messageId, rows] of known)
      if (rows.some(({ id }) => ids.has(id))) known.delete(messageId)
  }

  /** One reading for each message: a single one for all of them takes eight times as long. */
  async function ofMessages(ids: readonly string[]): Promise<Row[]> {
    const missing = ids.filter((id) => !known.has(id))
    const read = missing.map((id) => table.where('[chatId+messageId]').equals([chat, id]).toArray())
    for (const [at, rows] of (await Promise.all(read)).entries()) known.set(missing[at]!, rows)
    return ids.flatMap((id) => known.get(id) ?? [])
  }

  async function build(): Promise<Row[]> {
    // Taken before the first read, so that a change noted during the build is left for the next
    // one.
    const changed = news.take()
    try {
      return await db.transaction('r', [table, db.chatIntroductions, db.avatars], async () => {
        await forget(changed)
        const rows = messageIds
          ? await ofMessages(messageIds)
          : await table.where({ chatId: chat }).toArray()
        const senders = rows.map(({ senderDid }) => senderDid)
        const nameOf = await namesIn(db, chat, senders)
        // Copies the row, so the cache keeps the stored name to fall back on.
        return rows.map((row) => ({ ...row, senderName: nameOf(row.senderDid) || row.senderName }))
      })
    } catch (error) {
      // The ids taken above are spent, so mark everything as changed, or the next build could use
      // stale rows.
      news.note()
      throw error
    }
  }

  const builds = serialBuilds(view, build, deliver)
  const start = () => {
    // Until the window is known, that would be what was said in the whole chat.
    if (!limit || messageIds) builds.start()
  }
  const stops = [
    watchTable(table.name, (ids) => {
      news.note(ids)
      start()
    }),
    ...['chatIntroductions', 'avatars'].map((names) => watchTable(names, start)),
  ]
  if (!limit) start()
  else
    stops.push(
      followQuery(
        view,
        () => idsInWindow(db, { ...window, limit }),
        (ids) => {
          // If the window moves from m5, m6 to m6, m7, the build reads m7 and takes m6 from the
          // cache.
          messageIds = ids
          builds.start()
        },
      ),
    )
  return () => {
    for (const stop of stops) stop()
    builds.stop()
  }
}
