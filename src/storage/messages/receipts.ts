import type { ReadReceiptRow } from '../schema'
import type { ChatTables } from '../db/tables'

/** One member's receipt for having read these messages. */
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

/** Returns for each message whether the member has confirmed it with a receipt. */
export async function haveReceipts(
  db: Pick<ChatTables, 'readReceiptsView'>,
  senderDid: string,
  messageIds: readonly string[],
): Promise<boolean[]> {
  const ids = messageIds.map((id) => buildReadReceiptId(id, senderDid))
  return (await db.readReceiptsView.bulkGet(ids)).map(Boolean)
}

export const getReceiptsForChat = (db: ChatTables, chatId: string): Promise<ReadReceiptRow[]> =>
  db.readReceiptsView.where({ chatId }).toArray()

/** Stores new read receipts. The first receipt for each message and sender is kept. */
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
