import { Dexie } from 'dexie'
import { perOwner } from '@/base/per-owner'
import type { MessageView } from '@/protocol/types'
import { buildReadReceiptId } from '@/storage/database'
import { rowOrderKey } from '@/storage/db/row-rules'
import { isReadOnScreen, READ_ON_SCREEN } from '@/storage/messages/read-cursors'
import type { RawEventRow } from '@/storage/schema'
import type { ChatContext } from '../chat-context'
import type { ReadOrigin } from './cursors'
import type { IncomingReceipt } from './receipts'

/** Updates what counts as unread in a chat after a part of its history has been applied. */
export async function updateUnreadAfterHistory(
  context: ChatContext,
  chatId: string,
  received: Iterable<RawEventRow>,
  receipts: readonly IncomingReceipt[],
): Promise<void> {
  await followOwnReceipts(context, chatId, receipts)
  await countLateMessages(context, chatId, received)
}

/** By chat, when the user has read messages that have not arrived yet, by message id. */
const awaitedOf = perOwner<ChatContext, Map<string, Map<string, Date>>>(() => new Map())

/**
 * Advances a chat's read cursor to the newest message that the user has confirmed with a receipt. A look at
 * the chat may be too short for the timeline to mark it as read, another device may be closed before it
 * shares its read mark, and an imported account file only knows what was read before it was exported.
 */
export async function followOwnReceipts(
  context: ChatContext,
  chatId: string,
  receipts: readonly IncomingReceipt[],
  origin: ReadOrigin = 'remote',
): Promise<void> {
  const { readCursors } = context.state
  const awaited = awaitedOf(context).get(chatId) ?? new Map<string, Date>()
  if (!receipts.length && !awaited.size) return
  awaitedOf(context).set(chatId, awaited)
  // Without a cursor, no message counts as unread.
  const reader = (await readCursors.loadCursor(chatId))?.avatarDid
  for (const { senderDid, messageIds, readAt } of receipts)
    if (senderDid === reader) for (const id of messageIds) awaited.set(id, readAt)
  // A receipt's time is rounded down to the second.
  for (const [id, readAt] of awaited)
    if ((readAt.getTime() + 1000) * 1000 <= readCursors.position(chatId)) awaited.delete(id)
  if (!awaited.size) return
  const rows = await context.db.messagesView.bulkGet([...awaited.keys()])
  const arrived = rows.flatMap((row) => (row?.chatId === chatId ? row : []))
  const [newest] = arrived.sort((a, b) => rowOrderKey(b) - rowOrderKey(a))
  if (newest && origin === 'local') await readHere(context, chatId, arrived, rowOrderKey(newest))
  else if (newest) await readCursors.advanceCursor(chatId, rowOrderKey(newest), newest.id, origin)
  for (const { id } of arrived) awaited.delete(id)
}

/** Of the messages that have come late, only those count as read that are among the given ones. */
async function readHere(
  { state: { readCursors } }: Pick<ChatContext, 'state'>,
  chatId: string,
  messages: readonly MessageView[],
  newest: number,
): Promise<void> {
  const ids = messages.map(({ id }) => id)
  const isLate = readCursors.getCursor(chatId)?.late?.some(({ id }) => ids.includes(id))
  // The cursor is past the late ones already, so it moves on by the least step.
  const key = Math.max(newest, isLate ? readCursors.position(chatId) + 1 : 0)
  await readCursors.advanceCursor(chatId, key, READ_ON_SCREEN + key, 'local', ids)
}

/**
 * Counts messages as unread that arrive only now, although the user has read later ones. Their sender was
 * offline, or nobody else was online when they were sent.
 */
async function countLateMessages(
  { db, state: { readCursors } }: ChatContext,
  chatId: string,
  received: Iterable<RawEventRow>,
): Promise<void> {
  const cursor = await readCursors.loadCursor(chatId)
  // If the user has read on another device, only that one knows which messages it had.
  if (!cursor || !isReadOnScreen(cursor)) return readCursors.followLateElsewhere(chatId)
  // What was here before the cursor moved may have been read with the others.
  const earlier = [...received].filter(
    ({ envelopeType, timestamp, syncedAt }) =>
      envelopeType === 'M' && timestamp <= cursor.lastReadTs && Number(syncedAt) > cursor.updatedAt,
  )
  if (!earlier.length) return
  const [chat, first] = await Promise.all([
    db.chats.get(chatId),
    db.rawEvents
      .where('[chatId+timestamp]')
      .between([chatId, Dexie.minKey], [chatId, Dexie.maxKey])
      .first(),
  ])
  // Old history is what was written before the chat was on this device, and what comes back after a
  // retention rule has ended. Sync removes the rule's own mark before the last of it is applied.
  const heldSince = Math.max(
    Number((!first?.isOwn && first?.syncedAt) || first?.wallClockTime),
    chat?.retentionErasedUntilMs ?? 0,
    chat?.refetchedUntilMs ?? 0,
  )
  const ids = earlier.flatMap(({ id, wallClockTime }) =>
    Number(wallClockTime) > heldSince ? id : [],
  )
  const [messages, ownReceipts] = await Promise.all([
    db.messagesView.bulkGet(ids),
    db.readReceiptsView.bulkGet(ids.map((id) => buildReadReceiptId(id, cursor.avatarDid))),
  ])
  const unread = messages.flatMap((message, at) => (message && !ownReceipts[at] ? message : []))
  await readCursors.handleLateMessages(chatId, unread)
}
