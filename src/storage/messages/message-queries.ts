import { Dexie } from 'dexie'
import type { MessageView } from '@/protocol/types'
import { rowOrderKey } from '../db/row-rules'
import type { ChatTables } from '../db/tables'

export interface MessagesAround {
  messages: MessageView[]
  /** Index of the requested message in `messages`, or -1 if it is not stored. */
  targetIndex: number
  hasOlder: boolean
  hasNewer: boolean
}

export const getMessageView = (db: ChatTables, id: string): Promise<MessageView | undefined> =>
  db.messagesView.get(id)

/** Returns a chat's newest messages, oldest first. */
export const getChatMessageViews = (
  db: ChatTables,
  chatId: string,
  { limit = 100, includeDeleted = false } = {},
): Promise<MessageView[]> =>
  includeDeleted
    ? getMessagesBefore(db, chatId, Infinity, limit)
    : getChatMessages(db, chatId, { limit })

/** Returns the newest non-deleted messages, optionally before a given time, oldest first. */
export async function getChatMessages(
  db: ChatTables,
  chatId: string,
  { limit = 50, before }: { limit?: number; before?: Date } = {},
): Promise<MessageView[]> {
  const below = before ? before.getTime() * 1000 : Infinity
  return (await findNewestMessages(db, chatId, limit, (row) => !row.isDeleted, below)).reverse()
}

export const hasMessageBefore = async (
  db: ChatTables,
  chatId: string,
  pos: number,
): Promise<boolean> => (await rowsBelow(db, chatId, pos).limit(1).primaryKeys()).length > 0

/** Returns the messages just before an order key, oldest first. */
export const getMessagesBefore = async (
  db: ChatTables,
  chatId: string,
  pos: number,
  limit = 50,
): Promise<MessageView[]> =>
  (await rowsBelow(db, chatId, pos).reverse().limit(limit).toArray()).reverse()

/** Returns the messages just after an order key, oldest first. */
export const getMessagesAfter = (
  db: ChatTables,
  chatId: string,
  pos: number,
  limit = 50,
  inclusive = false,
): Promise<MessageView[]> =>
  db.messagesView
    .where('[chatId+pos]')
    .between([chatId, pos], [chatId, Dexie.maxKey], inclusive)
    .limit(limit)
    .toArray()

export async function getMessagesAround(
  db: ChatTables,
  chatId: string,
  id: string,
  limit = 100,
): Promise<MessagesAround> {
  const target = await db.messagesView.get(id)
  if (target?.chatId !== chatId)
    return { messages: [], targetIndex: -1, hasOlder: false, hasNewer: false }
  const half = Math.floor(limit / 2)
  const pos = rowOrderKey(target)
  const [older, twinIds, newer] = await Promise.all([
    getMessagesBefore(db, chatId, pos, half),
    // A sender can copy another message's order key. The index sorts such rows by id.
    db.messagesView.where('[chatId+pos]').equals([chatId, pos]).primaryKeys(),
    getMessagesAfter(db, chatId, pos, half),
  ])
  const twins = async (ids: string[]) =>
    ids.length ? (await db.messagesView.bulkGet(ids)).filter((row) => row !== undefined) : []
  const last = <Item>(items: Item[]) => items.slice(Math.max(0, items.length - half))
  const before = last([...older, ...(await twins(last(twinIds.filter((each) => each < id))))])
  const later = await twins(twinIds.filter((each) => each > id).slice(0, half))
  const after = [...later, ...newer].slice(0, half)
  return {
    messages: [...before, target, ...after],
    targetIndex: before.length,
    hasOlder: before.length === half,
    hasNewer: after.length === half,
  }
}

export async function getMessagesAroundTime(
  db: ChatTables,
  chatId: string,
  when: Date,
  limit = 100,
): Promise<Omit<MessagesAround, 'targetIndex'>> {
  const half = Math.floor(limit / 2)
  const pos = when.getTime() * 1000
  const [before, after] = await Promise.all([
    getMessagesBefore(db, chatId, pos, half),
    getMessagesAfter(db, chatId, pos, limit - half, true),
  ])
  return {
    messages: [...before, ...after],
    hasOlder: before.length === half,
    hasNewer: after.length === limit - half,
  }
}

/** Counts the chat's messages, including deleted ones. */
export const getMessageCount = (db: ChatTables, chatId: string): Promise<number> =>
  db.messagesView.where({ chatId }).count()

/** Returns our messages that are still waiting to be sent, across all chats. */
export const pendingSends = (db: ChatTables): Promise<MessageView[]> =>
  db.messagesView.where({ sending: 1 }).toArray()

/**
 * Returns the newest messages that pass the filter, newest first. Reads in growing pages to avoid
 * overfetching.
 */
export async function findNewestMessages(
  db: ChatTables,
  chatId: string,
  limit: number,
  fits: (row: MessageView) => boolean,
  below = Infinity,
): Promise<MessageView[]> {
  const found = new Map<string, MessageView>()
  for (let size = Math.max(limit, 8), end = below; found.size < limit; size *= 2) {
    // A later page includes its upper bound, because more rows may share that order key.
    const page = await rowsBelow(db, chatId, end, end < below)
      .reverse()
      .limit(size)
      .toArray()
    for (const row of page) if (fits(row)) found.set(row.id, row)
    if (page.length < size) break
    end = rowOrderKey(page.at(-1)!)
  }
  return [...found.values()].slice(0, limit)
}

const rowsBelow = (db: ChatTables, chatId: string, pos: number, inclusive = false) =>
  db.messagesView
    .where('[chatId+pos]')
    .between([chatId, Dexie.minKey], [chatId, pos], true, inclusive)
