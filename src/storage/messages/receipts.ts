import type { ReadReceiptRow } from '../schema'
import type { ChatTables } from '../db/tables'

/** One member's word that these messages were read. */
export interface ReadReceiptItem {
  eventId: string
  chatId: string
  messageIds: readonly string[]
  senderDid: string
  senderName: string
  wallClockTime: Date
}

export const buildReadReceiptId = (messageId: string, senderDid: string): string =>
  `${messageId}:${senderDid}`

export const getReceiptsForChat = (db: ChatTables, chatId: string): Promise<ReadReceiptRow[]> =>
  db.readReceiptsView.where({ chatId }).toArray()

/** Adds the receipts that are new; the first one for a message and sender stays. */
export async function persistReadReceipts(
  db: ChatTables,
  items: readonly ReadReceiptItem[],
): Promise<void> {
  const rows = new Map<string, ReadReceiptRow>()
  for (const row of items.flatMap(receiptsOf)) if (!rows.has(row.id)) rows.set(row.id, row)
  if (!rows.size) return

  await db.transaction('rw', db.readReceiptsView, async () => {
    const stored = await db.readReceiptsView.bulkGet([...rows.keys()])
    for (const row of stored) if (row) rows.delete(row.id)
    await db.readReceiptsView.bulkAdd([...rows.values()])
  })
}

const receiptsOf = (item: ReadReceiptItem): ReadReceiptRow[] =>
  item.messageIds.map((messageId) => ({
    id: buildReadReceiptId(messageId, item.senderDid),
    chatId: item.chatId,
    messageId,
    senderDid: item.senderDid,
    senderName: item.senderName,
    readAt: item.wallClockTime,
    sourceEventId: item.eventId,
  }))
