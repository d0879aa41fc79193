import { Dexie } from 'dexie'
import { CALL_ABANDONED_AFTER_MS } from '@/protocol/events/calls'
import type { MessageView } from '@/protocol/types'
import type { ChatDatabase } from '@/storage/database'
import type { MessagesAround } from '@/storage/messages/message-queries'
import { sentAtOf } from '@/storage/messages/order'
import type { ViewParams } from '../../contract/types'
import type { WindowSource } from '../deps'

export type SizedWindow = ViewParams['reactions'] & { limit: number }

type WindowRows = Omit<MessagesAround, 'targetIndex'>

/** During history or a burst of messages, a window is read at most this often, not after every write. */
const WRITING_GAP_MS = 500

/** Returns the pause between two reads of a chat's window, for `watchQuery`. */
export const windowReadPause = (source: WindowSource, chat: string) => ({
  gapMs: (): number => (source.isWritingMuch?.(chat) ? WRITING_GAP_MS : 0),
})

/**
 * Returns the rows around the window's anchor, or the newest rows if there is no anchor or nothing
 * is found there.
 */
export async function rowsInWindow(db: ChatDatabase, window: SizedWindow): Promise<WindowRows> {
  const anchored = await rowsAtAnchor(db, window)
  if (anchored) return anchored
  const { chat, limit } = window
  const rows = await db.getMessagesBefore(chat, Infinity, limit + 1)
  return { messages: rows.slice(-limit), hasOlder: rows.length > limit, hasNewer: false }
}

/** Like `rowsInWindow`, but returns only the message ids. */
export async function idsInWindow(db: ChatDatabase, window: SizedWindow): Promise<string[]> {
  const anchored = await rowsAtAnchor(db, window)
  if (anchored) return anchored.messages.map(({ id }) => id)
  const { chat, limit } = window
  return db.messagesView
    .where('[chatId+pos]')
    .between([chat, Dexie.minKey], [chat, Dexie.maxKey])
    .reverse()
    .limit(limit)
    .primaryKeys()
}

/** Anybody can log any number of call events. */
const CALLS_BEYOND_MAX = 500

/**
 * Returns the call events outside the window that can tell something of the calls in it: those from up to a
 * day before and after them.
 */
export async function callsBeyondWindow(
  db: ChatDatabase,
  chat: string,
  { messages, hasOlder, hasNewer }: WindowRows,
): Promise<MessageView[]> {
  const times = messages.filter(({ call }) => call).map((row) => sentAtOf(row).getTime())
  if (!times.length || !(hasOlder || hasNewer)) return []
  const since = new Date(Math.min(...times) - CALL_ABANDONED_AFTER_MS)
  const until = new Date(Math.max(...times) + CALL_ABANDONED_AFTER_MS)
  const ids = await db.rawEvents
    .where('[chatId+streamType+wallClockTime]')
    .between([chat, 'calls', since], [chat, 'calls', until])
    .reverse()
    .limit(CALLS_BEYOND_MAX)
    .primaryKeys()
  const inWindow = new Set(messages.map(({ id }) => id))
  const rows = await db.messagesView.bulkGet(ids.filter((id) => !inWindow.has(id)))
  return rows.filter((row) => row !== undefined)
}

async function rowsAtAnchor(
  db: ChatDatabase,
  { chat, limit, around, aroundTs }: SizedWindow,
): Promise<WindowRows | undefined> {
  const found =
    aroundTs !== undefined
      ? await db.getMessagesAroundTime(chat, new Date(Math.floor(aroundTs / 1000)), limit)
      : around && (await db.getMessagesAround(chat, around, limit))
  return found && found.messages.length ? found : undefined
}
