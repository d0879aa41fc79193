import { Dexie } from 'dexie'
import type { MessageView } from '@/protocol/types'
import { rowOrderKey } from '@/storage/db/row-rules'
import { isReadOnScreen, READ_ON_SCREEN } from '@/storage/messages/read-cursors'
import { haveReceipts } from '@/storage/messages/receipts'
import { canBeUnread } from '@/storage/messages/unread'
import type { RawEventRow } from '@/storage/schema'
import type { ChatContext } from '../chat-context'
import type { ReadCursor, ReadOrigin } from './cursors'
import type { IncomingReceipt } from './receipts'

/** Follows the receipts that the user has sent from other devices, after a part of the history has been applied. */
export async function updateUnreadAfterHistory(
  context: ChatContext,
  chatId: string,
  received: Iterable<RawEventRow>,
  receipts: readonly IncomingReceipt[],
): Promise<void> {
  const { lastReadTs = Infinity, avatarDid } =
    (await context.state.readCursors.loadCursor(chatId)) ?? {}
  const hasNews =
    receipts.some(({ senderDid }) => senderDid === avatarDid) ||
    [...received].some(({ timestamp }) => timestamp > lastReadTs)
  if (hasNews) await followOwnReceipts(context, chatId)
}

/**
 * Advances a chat's read cursor over the messages that the user has confirmed with receipts, up to the first
 * one without. A look at the chat may be too short for the timeline to mark it as read, another device may be
 * closed before it shares its read mark, and an imported account file only knows what was read before it was
 * exported.
 */
export async function followOwnReceipts(
  context: ChatContext,
  chatId: string,
  origin: ReadOrigin = 'remote',
): Promise<void> {
  const { readCursors } = context.state
  // Without a cursor, no message counts as unread.
  const cursor = await readCursors.loadCursor(chatId)
  if (!cursor) return
  const last = await lastConfirmed(context, cursor)
  if (last && origin === 'remote') {
    // That device also tells which messages are late there.
    await readCursors.advanceCursor(chatId, rowOrderKey(last), last.id, origin)
    return
  }
  const late = cursor.late ?? []
  const isLateRead = await haveReceipts(context.db, cursor.avatarDid, idsOf(late))
  const lateRead = late.flatMap(({ id }, at) => (isLateRead[at] ? id : []))
  if (!last && !lateRead.length) return
  // That device shares its read mark later, which may be just past this cursor and must still count then.
  if (origin === 'remote') return readCursors.removeLate(chatId, lateRead)
  // The cursor is past the late ones already, so it moves on by the least step.
  const key = last ? rowOrderKey(last) : cursor.lastReadTs + 1
  await readCursors.advanceCursor(chatId, key, READ_ON_SCREEN + key, origin, lateRead)
}

/** How many messages are read at once in the search for the first one without a receipt. */
const SEARCH_STEP = 100
/**
 * The search ends after this many steps without a receipt. It would otherwise read all of them again for each
 * receipt, and anybody can log any number of events that do not count as unread, such as joining a call.
 */
const MAX_STEPS_WITHOUT_RECEIPT = 10

/**
 * Returns the last message after the cursor that the user has confirmed, and before which nothing is unread.
 * The user may have seen it on its own: in the media viewer, or as an event of a call whose card stands above
 * newer messages.
 */
async function lastConfirmed(
  context: ChatContext,
  cursor: ReadCursor,
): Promise<MessageView | undefined> {
  const { db, identities } = context
  const { chatId, avatarDid } = cursor
  const reader = {
    avatarDid,
    ownAvatarId: identities.all().find(({ did }) => did === avatarDid)?.id,
  }
  // The user cannot see what is still encrypted, and so sends no receipt for it.
  const needsReceipt = (row: MessageView): boolean =>
    canBeUnread(row, reader) && !row.undecrypted && !db.blockedPeople.has(row.senderAvatarId)
  let last: MessageView | undefined
  let from = cursor.lastReadTs
  for (let left = MAX_STEPS_WITHOUT_RECEIPT; left > 0; left--) {
    const rows = await db.messagesView
      .where('[chatId+pos]')
      .between([chatId, from], [chatId, Dexie.maxKey], false)
      .limit(SEARCH_STEP)
      .toArray()
    const isConfirmed = await haveReceipts(db, avatarDid, idsOf(rows))
    for (const [at, row] of rows.entries()) {
      if (isConfirmed[at]) last = row
      else if (needsReceipt(row)) return last
    }
    if (rows.length < SEARCH_STEP) return last
    if (isConfirmed.includes(true)) left = MAX_STEPS_WITHOUT_RECEIPT
    from = rowOrderKey(rows.at(-1)!)
  }
  return last
}

const idsOf = (messages: readonly { id: string }[]): string[] => messages.map(({ id }) => id)

/** What the search for late messages remembers while it goes through one batch of the history. */
export interface LateSearch {
  /** The time (ms) before which messages are old history, once it is known. */
  heldSince?: number
}

/**
 * Counts messages as unread that the history adds only now, although the user has read later ones. Their sender
 * or this device was offline, or nobody else was online when they were sent. Call it with the events that have
 * just been applied. Pass the timeline rows of messages that the caller has just written as `added`, so that they are
 * not read again.
 */
export async function countLateMessages(
  { db, state: { readCursors } }: ChatContext,
  chatId: string,
  applied: readonly RawEventRow[],
  added: readonly MessageView[] = [],
  search: LateSearch = {},
): Promise<void> {
  const isOld = (message: MessageView) => !(rowOrderKey(message) / 1000 > search.heldSince!)
  // While the user joins a chat, all messages are old history. Return before the database reads below, which would
  // delay the rest of the history.
  const isAllOld = search.heldSince !== undefined && !applied.length && added.every(isOld)
  if (isAllOld && isReadOnScreen(readCursors.getCursor(chatId))) return
  const cursor = await readCursors.loadCursor(chatId)
  // If the user has read on another device, only that one knows which messages it had.
  if (!cursor || !isReadOnScreen(cursor)) return readCursors.followLateElsewhere(chatId)
  const ids = applied.flatMap(({ id, envelopeType }) => (envelopeType === 'M' ? id : []))
  const messages = [...added, ...(ids.length ? await db.messagesView.bulkGet(ids) : [])]
  // The log holds times by the senders' clocks, which may be wrong.
  const earlier = messages.flatMap((message) =>
    message && rowOrderKey(message) <= cursor.lastReadTs ? message : [],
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
  search.heldSince = Math.max(
    Number((!first?.isOwn && first?.syncedAt) || first?.wallClockTime),
    chat?.retentionErasedUntilMs ?? 0,
    chat?.refetchedUntilMs ?? 0,
  )
  await readCursors.handleLateMessages(
    chatId,
    earlier.filter((message) => !isOld(message)),
  )
}
