import { Dexie } from 'dexie'
import { CALL_ABANDONED_AFTER_MS } from '@/protocol/events/calls'
import type { MessageView } from '@/protocol/types'
import type { ChatDatabase } from '@/storage/database'
import type { MessagesAround } from '@/storage/messages/message-queries'
import { dependOnRows } from '@/storage/db/live-query'
import { watchTable } from '@/storage/db/watch-table'
import { sentAtOf } from '@/storage/messages/order'
import type { ViewParams } from '../../contract/types'
import type { WindowSource } from '../deps'
import { ChangedRowTracker } from './database-changes'

export type SizedWindow = ViewParams['reactions'] & { limit: number }

type WindowRows = Omit<MessagesAround, 'targetIndex'>

/** During history or a burst of messages, a window is read at most this often, not after every write. */
const WRITING_GAP_MS = 500

/** Returns the pause between two reads of a chat's window, for `watchQuery`. */
export const windowReadPause = (source: WindowSource, chat: string) => ({
  gapMs: (): number => (source.isWritingMuch?.(chat) ? WRITING_GAP_MS : 0),
})

/** If more rows than this are missing, it is faster to read the whole window than each of them. */
const SINGLE_READS_MAX = 10

/**
 * Returns a function for a live query, and one that ends its use. The first reads the rows around the window's anchor,
 * or the newest rows if there is no anchor or nothing is found there. It keeps the newest rows between the reads, so
 * that a new message does not make the page read all the others again.
 */
export function windowReader(db: ChatDatabase, window: SizedWindow) {
  const { chat, limit } = window
  const table = db.messagesView
  const changes = new ChangedRowTracker()
  let kept = new Map<string, MessageView>()

  async function readNewest(): Promise<WindowRows> {
    const ids = (await newestIds(db, chat, limit + 1)).reverse()
    dependOnRows(table, ids)
    // The tracker hears of a commit slightly later than the live query, but before the ids have been read.
    const changed = new Set(changes.take() ?? ids)
    // A new map, because an earlier run may still add rows to the old one that have changed since.
    const rows = new Map<string, MessageView>()
    for (const id of ids) if (!changed.has(id) && kept.has(id)) rows.set(id, kept.get(id)!)
    kept = rows
    const missing = ids.filter((id) => !rows.has(id))
    const read =
      missing.length > SINGLE_READS_MAX
        ? await db.getMessagesBefore(chat, Infinity, limit + 1)
        : await Promise.all(missing.map((id) => table.get(id)))
    for (const row of read) if (row) rows.set(row.id, row)
    const messages = ids.flatMap((id) => rows.get(id) ?? [])
    return { messages: messages.slice(-limit), hasOlder: ids.length > limit, hasNewer: false }
  }

  return {
    read: async () => (await rowsAtAnchor(db, window)) ?? readNewest(),
    stop: watchTable(table.name, changes.note, db.name),
  }
}

/** Returns the ids of the rows that `windowReader` reads. */
export async function idsInWindow(db: ChatDatabase, window: SizedWindow): Promise<string[]> {
  const anchored = await rowsAtAnchor(db, window)
  return anchored?.messages.map(({ id }) => id) ?? newestIds(db, window.chat, window.limit)
}

/** Returns the ids of a chat's newest rows, the newest first. */
const newestIds = (db: ChatDatabase, chat: string, limit: number): Promise<string[]> =>
  db.messagesView
    .where('[chatId+pos]')
    .between([chat, Dexie.minKey], [chat, Dexie.maxKey])
    .reverse()
    .limit(limit)
    .primaryKeys()

/** Anybody can log any number of call events. */
const CALLS_BEYOND_MAX = 500

/**
 * Returns a function that gives the call events outside a window that can tell something of the calls in it:
 * those from up to a day before and after them. They are read again only if the window contains other call
 * events than before, or if the chat has more of them.
 */
export function callsBeyondReader(db: ChatDatabase, chat: string) {
  let known: { key: string; rows: MessageView[] } | undefined
  return async ({ messages, hasOlder, hasNewer }: WindowRows): Promise<MessageView[]> => {
    const calls = messages.filter(({ call }) => call)
    if (!calls.length || !(hasOlder || hasNewer)) return []
    const times = calls.map((row) => sentAtOf(row).getTime())
    const since = new Date(Math.min(...times) - CALL_ABANDONED_AFTER_MS)
    const until = new Date(Math.max(...times) + CALL_ABANDONED_AFTER_MS)
    const events = db.rawEvents
      .where('[chatId+streamType+wallClockTime]')
      .between([chat, 'calls', since], [chat, 'calls', until])
    const inWindow = new Set(calls.map(({ id }) => id))
    const key = [await events.count(), ...inWindow].join(' ')
    if (known?.key === key) return known.rows
    const ids = await events.reverse().limit(CALLS_BEYOND_MAX).primaryKeys()
    const found = await db.messagesView.bulkGet(ids.filter((id) => !inWindow.has(id)))
    const rows = found.filter((row) => row !== undefined)
    // An event that is not applied or readable yet has to be read again.
    const isComplete = found.every((row) => row && !row.undecrypted)
    known = isComplete ? { key, rows } : undefined
    return rows
  }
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
