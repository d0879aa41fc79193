import { useThrottleFn } from '@vueuse/core'
import type { Table } from 'dexie'
import { compareStrings } from '@/base/values'
import type { ReactionRow, ReadReceiptRow } from '@/storage/schema'
import { watchTable } from '@/storage/db/watch-table'
import type {
  ReactionEntry,
  ReceiptEntry,
  StopWatch,
  ViewName,
  ViewParams,
} from '../../contract/types'
import type { WindowSource } from '../deps'
import { createSerialViewBuilder } from './view-builder'
import { loadMemberNames } from './collections'
import { requireChat, requireSource, type ViewWatcher } from './view-watcher'
import { watchQuery, ChangedRowTracker } from './database-changes'
import { idsInWindow, windowReadPause } from './window-rows'

/**
 * In a large group, receipts keep arriving, and each value holds thousands. The engine has already
 * added a new one to the message on screen.
 */
const RECEIPTS_GAP_MS = 1000

export const watchReactions: ViewWatcher<'reactions'> = ({ reactions }, params, deliver) => {
  const source = requireSource(reactions, 'reactions')
  const chat = requireChat('reactions', params)
  return followSignals('reactions', source, source.db.reactionsView, params, (rows) =>
    deliver({ chatId: chat, reactions: reactionEntries(rows) }),
  )
}

export const watchReceipts: ViewWatcher<'receipts'> = ({ receipts }, params, deliver) => {
  const source = requireSource(receipts, 'receipts')
  const chat = requireChat('receipts', params)
  return followSignals(
    'receipts',
    source,
    source.db.readReceiptsView,
    params,
    (rows) => deliver({ chatId: chat, receipts: receiptEntries(rows) }),
    RECEIPTS_GAP_MS,
  )
}

const reactionEntries = (rows: readonly ReactionRow[]): ReactionEntry[] =>
  rows
    .map(({ messageId, emoji, senderDid, senderName, createdAt, givenAt }) => ({
      messageId,
      emoji,
      senderDid,
      senderName,
      createdAt: givenAt ?? createdAt,
    }))
    .sort(
      (a, b) =>
        Number(a.createdAt) - Number(b.createdAt) ||
        compareStrings(a.messageId, b.messageId) ||
        compareStrings(a.emoji, b.emoji) ||
        compareStrings(a.senderDid, b.senderDid),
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
        compareStrings(a.messageId, b.messageId) ||
        compareStrings(a.senderDid, b.senderDid),
    )

interface Signal {
  id: string
  messageId: string
  senderDid: string
  senderName: string
}

/**
 * Delivers the reactions or receipts of the messages in a window, or of the whole chat, with the
 * senders' current names. Within a window, rows are cached per message and re-read only on change.
 * Changed signals are delivered at most once in `gapMs`.
 */
function followSignals<Row extends Signal>(
  view: ViewName,
  source: WindowSource,
  table: Table<Row, string>,
  { limit, ...window }: ViewParams['reactions'],
  deliver: (rows: Row[]) => void,
  gapMs = 0,
): StopWatch {
  const { db } = source
  const { chat } = window
  const tracker = new ChangedRowTracker()
  const known = new Map<string, Row[]>()
  let names = new Map<string, string>()
  let messageIds: readonly string[] | undefined

  async function forget(changed: readonly string[] | undefined): Promise<void> {
    if (!changed) return known.clear()
    const ids = new Set(changed)
    for (const row of await table.bulkGet([...ids])) if (row) known.delete(row.messageId)
    // A deleted row cannot be read any more, so find it in the cache by its id.
    for (const [messageId, rows] of known)
      if (rows.some(({ id }) => ids.has(id))) known.delete(messageId)
  }

  async function ofMessages(ids: readonly string[]): Promise<Row[]> {
    const missing = ids.filter((id) => !known.has(id))
    if (!(await readWholeChat(missing))) await readEach(missing)
    return ids.flatMap((id) => known.get(id) ?? [])
  }

  /** Reads all of the chat's rows, if there are fewer of them than messages. Returns whether it did. */
  async function readWholeChat(messages: readonly string[]): Promise<boolean> {
    if (messages.length < 2) return false
    const rows = table.where({ chatId: chat }).limit(messages.length)
    const count = (await rows.primaryKeys()).length
    if (count === messages.length) return false
    for (const id of messages) known.set(id, [])
    const wanted = new Set(messages)
    for (const row of count ? await rows.toArray() : [])
      if (wanted.has(row.messageId)) known.get(row.messageId)!.push(row)
    return true
  }

  /** Runs one query per message: a single query for all of them is eight times slower. */
  async function readEach(messages: readonly string[]): Promise<void> {
    const read = messages.map((id) =>
      table.where('[chatId+messageId]').equals([chat, id]).toArray(),
    )
    for (const [at, rows] of (await Promise.all(read)).entries()) known.set(messages[at]!, rows)
  }

  async function namesOf(rows: readonly Row[]): Promise<(did: string) => string | undefined> {
    // Names may change meanwhile. Those found here then stay in the map that was given up.
    const known = names
    const senders = new Set(rows.map(({ senderDid }) => senderDid))
    const unknown = [...senders].filter((did) => !known.has(did))
    if (unknown.length) {
      const nameOf = await loadMemberNames(db, chat, unknown)
      for (const did of unknown) known.set(did, nameOf(did))
    }
    return (did) => known.get(did)
  }

  async function build(): Promise<Row[]> {
    const changed = tracker.take()
    try {
      return await db.transaction('r', [table, db.chatIntroductions, db.avatars], async () => {
        await forget(changed)
        const rows = messageIds
          ? await ofMessages(messageIds)
          : await table.where({ chatId: chat }).toArray()
        const nameOf = await namesOf(rows)
        return rows.map((row) => ({ ...row, senderName: nameOf(row.senderDid) || row.senderName }))
      })
    } catch (error) {
      tracker.note()
      throw error
    }
  }

  const builds = createSerialViewBuilder(view, build, deliver)
  const start = () => {
    // Wait until the window's message ids are known, or the build would read the whole chat.
    if (!limit || messageIds) builds.start()
  }
  const startInTurn: () => unknown = gapMs ? useThrottleFn(start, gapMs, true) : start
  const stops = [
    watchTable(table.name, (ids) => {
      tracker.note(ids)
      startInTurn()
    }),
    ...['chatIntroductions', 'avatars'].map((people) =>
      watchTable(people, () => {
        names = new Map()
        start()
      }),
    ),
  ]
  if (!limit) start()
  else
    stops.push(
      watchQuery(
        view,
        () => idsInWindow(db, { ...window, limit }),
        (ids) => {
          messageIds = ids
          builds.start()
        },
        windowReadPause(source, chat),
      ),
    )
  return () => {
    for (const stop of stops) stop()
    builds.stop()
  }
}
