import { perOwner } from '@/base/per-owner'
import { rowOrderKey } from '@/storage/db/row-rules'
import type { ChatContext } from '../chat-context'
import type { IncomingReceipt } from './receipts'

/** By chat, the receipts that are newer than the read cursor. Their messages may arrive after them. */
const receiptsOf = perOwner<ChatContext, Map<string, readonly IncomingReceipt[]>>(() => new Map())

/**
 * Advances a chat's read cursor to the newest message that the user has confirmed with a receipt. Call it
 * after each part of the chat's history with the receipts in it. An imported account file only knows what was
 * read before it was exported.
 */
export async function followOwnReceipts(
  context: ChatContext,
  chatId: string,
  received: readonly IncomingReceipt[],
): Promise<void> {
  const { readCursors } = context.state
  const known = receiptsOf(context)
  const receipts = [...(known.get(chatId) ?? []), ...received]
  if (!receipts.length) return
  known.set(chatId, receipts)
  // Without a cursor, no message counts as unread.
  const reader = (await readCursors.loadCursor(chatId))?.avatarDid
  // A receipt's time is rounded down to the second.
  const isNews = ({ senderDid, readAt }: IncomingReceipt): boolean =>
    senderDid === reader && (readAt.getTime() + 1000) * 1000 > readCursors.position(chatId)
  const ids = receipts.filter(isNews).flatMap(({ messageIds }) => messageIds)
  const rows = ids.length ? await context.db.messagesView.bulkGet(ids) : []
  const [newest] = rows
    .flatMap((row) => (row?.chatId === chatId ? row : []))
    .sort((a, b) => rowOrderKey(b) - rowOrderKey(a))
  if (newest) await readCursors.advanceCursor(chatId, rowOrderKey(newest), newest.id, 'remote')
  known.set(chatId, (known.get(chatId) ?? []).filter(isNews))
}
