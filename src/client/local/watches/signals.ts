import type { Table } from 'dexie'
import type { ChatDatabase } from '../../../storage/database'
import type { ReactionEntry, ReceiptEntry, ViewParams } from '../../contract/types'
import { compareTexts, namesIn } from './collections'
import { requireChat, sourceOf, type View } from './start'
import { followQuery } from './stored'
import { idsInWindow } from './window'

export const watchReactions: View<'reactions'> = ({ reactions }, params, deliver) => {
  const { db } = sourceOf(reactions, 'reactions')
  const chat = requireChat('reactions', params)
  const read = async () => ({ chatId: chat, reactions: await reactionsViewOf(db, params) })
  return followQuery('reactions', read, deliver)
}

export const watchReceipts: View<'receipts'> = ({ receipts }, params, deliver) => {
  const { db } = sourceOf(receipts, 'receipts')
  const chat = requireChat('receipts', params)
  const read = async () => ({ chatId: chat, receipts: await receiptsViewOf(db, params) })
  return followQuery('receipts', read, deliver)
}

async function reactionsViewOf(
  db: ChatDatabase,
  window: ViewParams['reactions'],
): Promise<ReactionEntry[]> {
  const rows = await signalsIn(db, db.reactionsView, window)
  return rows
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
}

async function receiptsViewOf(
  db: ChatDatabase,
  window: ViewParams['reactions'],
): Promise<ReceiptEntry[]> {
  const rows = await signalsIn(db, db.readReceiptsView, window)
  return rows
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
}

interface Signal {
  messageId: string
  /** DID. */
  senderDid: string
  senderName: string
}

/** What was said of the messages in a window, or in the whole chat, by the names that people have there. */
function signalsIn<Row extends Signal>(
  db: ChatDatabase,
  table: Table<Row, string>,
  { limit, ...window }: ViewParams['reactions'],
): PromiseLike<Row[]> {
  const { chat } = window
  const ofMessage = (id: string) => table.where('[chatId+messageId]').equals([chat, id]).toArray()
  return db.transaction(
    'r',
    [db.messagesView, table, db.chatIntroductions, db.avatars],
    async () => {
      // One reading for each message: a single one for all of them takes eight times as long.
      const rows = limit
        ? (await Promise.all((await idsInWindow(db, { ...window, limit })).map(ofMessage))).flat()
        : await table.where({ chatId: chat }).toArray()
      const nameOf = await namesIn(
        db,
        chat,
        rows.map(({ senderDid }) => senderDid),
      )
      return rows.map((row) => ({ ...row, senderName: nameOf(row.senderDid) || row.senderName }))
    },
  )
}
