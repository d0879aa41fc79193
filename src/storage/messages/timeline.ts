import { isBuddyGrantMessage } from '@/protocol/contact/asks'
import { omitNullish } from '@/protocol/encoding'
import { computeChunkId, nowMicroseconds } from '@/protocol/time'
import type { MessageView, StreamType } from '@/protocol/types'
import {
  changesAmong,
  didsOf,
  earlyChanges,
  modificationAllowed,
  parkChanges,
  unparkChanges,
  withChange,
  withEarlyChange,
  withKeptChanges,
  type Judge,
  type MessageChange,
} from './changes'
import {
  newestArrivals,
  previewTables,
  withArrivals,
  withNewestPreview,
  type Candidates,
} from './chat-preview'
import { keptByRetention, prepareLog } from '../log/events'
import { ownPeople, type OwnPeople } from '../user/own-people'
import { tellRecount } from './read-marks'
import type { ChatRow, RawEventRow } from '../schema'
import type { ChatTables } from '../db/tables'
import { rememberWritten } from './unread'

export interface TimelineEntry {
  message: MessageView
  /** The event's log row, to be written as applied. */
  logged?: RawEventRow
  /** The envelope's text; given when the event is to be logged as well. */
  envelope?: string
  /** The envelope's time in microseconds. */
  timestamp?: number
}

export interface PersistOptions {
  /** After "sync", whatever of the history arrived, the chat counts its unread messages anew. */
  source?: 'local' | 'remote' | 'sync'
  /** New rows do not show in the chat list. */
  skipChatUpdate?: boolean
  /** Own messages that never left this device: no change of them can wait in the log. */
  isUnsent?: boolean
}

const LOG_PLACES: ReadonlyMap<string, [stream: StreamType, code: string]> = new Map([
  ['text', ['messages', 'M']],
  ['image', ['messages', 'M']],
  ['file', ['messages', 'M']],
  ['voice', ['messages', 'M']],
  ['message_edit', ['messages', 'E']],
  ['message_delete', ['messages', 'D']],
  ['key-chain', ['messages', 'M']],
  ['avatar_introduction', ['membership', 'J']],
  ['join', ['membership', 'J']],
  ['invite', ['membership', 'I']],
  ['leave', ['membership', 'L']],
  ['key_rotation', ['membership', 'K']],
  ['participant_removed', ['membership', 'R']],
  ['genesis', ['membership', 'G']],
])

const NO_ROW_TYPES = new Set([
  'sync_request',
  'sync_response',
  'sync_ack',
  'system',
  'message_edit',
  'message_delete',
])

export const persistMessage = (
  db: ChatTables,
  message: MessageView,
  options?: PersistOptions,
  envelope?: string,
): Promise<MessageView[]> =>
  persistMessages(db, [{ message, ...(envelope && { envelope }) }], options)

export const saveMessage = (
  db: ChatTables,
  message: MessageView,
  extra?: Omit<TimelineEntry, 'message'>,
): Promise<MessageView[]> => persistMessages(db, [{ ...extra, message }], { source: 'local' })

/**
 * Writes messages to the timeline and applies the edits and deletions among them, all or nothing.
 * Answers the rows of all that these are about as they now stand.
 */
export async function persistMessages(
  db: ChatTables,
  entries: readonly TimelineEntry[],
  { source, skipChatUpdate = false, isUnsent = false }: PersistOptions = {},
): Promise<MessageView[]> {
  if (!entries.length) return []
  const log = entries.flatMap(logRowOf)
  const messages = entries.map(({ message }) => message)
  const arrived = messages.filter(({ type }) => !NO_ROW_TYPES.has(type)).map(messageToView)
  const [people, changes] = await Promise.all([ownPeople(db), changesAmong(db, messages)])

  // What is sent meanwhile is logged, and need not wait for this.
  const usesLog = !isUnsent || log.length + changes.length > 0
  const tables = [...(usesLog ? [db.rawEvents, db.chunkCache] : []), ...previewTables(db)]
  const { rows, written, recount } = await db.transaction('rw', tables, async () => {
    // Asked all at once, since each turn to the store costs about as much as a write.
    const [before, writeLog, candidates] = await Promise.all([
      stateBefore(db, people, arrived, changes, usesLog),
      prepareLog(db, keptByRetention(db, log)),
      skipChatUpdate ? null : newestArrivals(db, people, arrived),
    ])
    const timeline = new Map(before.rows)
    const settled = takeArrivals(before, arrived, timeline)
    const early = applyChanges(before, changes, timeline)

    const written = [...timeline.values()].filter((row) => row !== before.rows.get(row.id))
    const deleted = written.filter((row) => row.isDeleted && !before.rows.get(row.id)?.isDeleted)
    const stale = new Set((source === 'sync' ? written : deleted).map(({ chatId }) => chatId))
    // The store works in the order of asking, so the chats' rows already see the new timeline.
    await Promise.all([
      putRows(db, written),
      ...Array.from(before.chats.values(), (chat) => {
        const here = written.filter(({ chatId }) => chatId === chat.id)
        const isStale = stale.has(chat.id)
        return updateChat(db, people, chat, here, { candidates, isStale })
      }),
      writeLog().then(() => parkChanges(db, early)),
      unparkChanges(db, settled),
    ])
    return { rows: [...timeline.values()], written, recount: [...stale] }
  })
  rememberWritten(db, written)
  tellRecount(recount)
  return rows
}

/** From 50 rows in one call on, the library tells its listeners that any row may have changed. */
const NAMED_ROWS = 49

async function putRows(db: ChatTables, rows: readonly MessageView[]): Promise<void> {
  const writes: Promise<unknown>[] = []
  for (let at = 0; at < rows.length; at += NAMED_ROWS)
    writes.push(db.messagesView.bulkPut(rows.slice(at, at + NAMED_ROWS)))
  await Promise.all(writes)
}

/** What is stored of all that a batch may touch. */
interface Before {
  chats: Map<string, ChatRow>
  rows: Map<string, MessageView>
  /** Edits and deletions that came before their message. */
  early: RawEventRow[]
  judgeOf: (chatId: string) => Judge
}

async function stateBefore(
  db: ChatTables,
  people: OwnPeople,
  arrived: readonly MessageView[],
  changes: readonly MessageChange[],
  usesLog: boolean,
): Promise<Before> {
  const ids = arrived.map(({ id }) => id)
  const targets = changes.map(({ targetId }) => targetId)
  const chatIds = new Set([...arrived, ...changes].map(({ chatId }) => chatId))
  const [chatRows, rows, early] = await Promise.all([
    db.chats.bulkGet([...chatIds]),
    db.messagesView.bulkGet([...new Set([...ids, ...targets])]),
    usesLog ? earlyChanges(db, ids) : [],
  ])
  const chats = byId(chatRows)
  const judgeOf = (chatId: string) => ({
    didOf: didsOf(people),
    creatorDid: chats.get(chatId)?.creatorDid,
  })
  return { chats, rows: byId(rows), early, judgeOf }
}

const byId = <Row extends { id: string }>(rows: readonly (Row | undefined)[]): Map<string, Row> =>
  new Map(rows.flatMap((row) => (row ? [[row.id, row]] : [])))

/** Puts new messages into the timeline; answers the early changes that this settled. */
function takeArrivals(
  { early, judgeOf }: Before,
  arrived: readonly MessageView[],
  timeline: Map<string, MessageView>,
): RawEventRow[] {
  const settled: RawEventRow[] = []
  for (const row of arrived) {
    const { id, chatId } = row
    const known = timeline.get(id)
    if (known && known.chatId !== chatId) {
      console.warn('[Database] Message left out, its id belongs to another chat:', id, chatId)
      continue
    }
    if (known) {
      timeline.set(id, withKeptChanges(row, known))
      continue
    }
    const events = early.filter((event) => event.targetMessageId === id && event.chatId === chatId)
    timeline.set(id, withEarlyChange(row, events, judgeOf(chatId)))
    settled.push(...events)
  }
  return settled
}

/** Applies edits and deletions; answers those whose message is not here yet. */
function applyChanges(
  { judgeOf }: Before,
  changes: readonly MessageChange[],
  timeline: Map<string, MessageView>,
): MessageChange[] {
  const early: MessageChange[] = []
  for (const each of changes) {
    const { chatId, targetId, change } = each
    const row = timeline.get(targetId)
    if (!row) early.push(each)
    else if (row.chatId === chatId && modificationAllowed(row, change, judgeOf(chatId)))
      timeline.set(targetId, withChange(row, change))
    else {
      const what = change.kind === 'edit' ? 'правка отклонена' : 'удаление отклонено'
      console.warn(`[Database] ${what} (чужое или не содержимое):`, row.id, 'от', change.sender)
    }
  }
  return early
}

/** Lets the chat's row follow the timeline rows that were written; without candidates, only changes. */
async function updateChat(
  db: ChatTables,
  people: OwnPeople,
  chat: ChatRow,
  written: readonly MessageView[],
  { candidates, isStale }: { candidates: Candidates | null; isStale: boolean },
): Promise<void> {
  let next = chat
  if (written.some(({ id }) => id === chat.lastMessageId))
    next = await withNewestPreview(db, people, chat)
  else if (candidates) next = await withArrivals(db, people, chat, written, candidates.get(chat.id))
  if (isStale) next = { ...next, unreadStaleAt: Date.now() }
  if (next !== chat) await db.chats.put(next)
}

/** The timeline row of a message as it first stands there. */
export function messageToView(message: MessageView): MessageView {
  const { id, chatId, senderAvatarId, content, createdAt, ts, status } = message
  const isGrant = message.type === 'text' && isBuddyGrantMessage(content)
  return {
    id,
    chatId,
    senderAvatarId,
    type: isGrant ? 'buddy_grant' : message.type,
    content,
    originalContent: content,
    createdAt,
    ts,
    status,
    ...omitNullish({
      senderName: message.senderName,
      format: message.format,
      clockOffset: message.clockOffset,
      encryptionLevel: message.encryptionLevel,
      replyToId: message.replyToId,
      quote: message.quote || undefined,
      fileRefs: message.fileRefs,
      technicalData: message.technicalData,
      forwardedFrom: message.forwardedFrom,
      stickerMeta: message.stickerMeta,
      undecrypted: message.undecrypted,
      call: message.call,
    }),
    isEdited: false,
    editCount: 0,
    isDeleted: false,
  }
}

function logRowOf({ message, logged, envelope, timestamp }: TimelineEntry): RawEventRow[] {
  if (logged) return [{ ...logged, materialized: true }]
  if (!envelope) return []
  const { id, chatId, type, createdAt, targetMessageId } = message
  const place = LOG_PLACES.get(type)
  if (!place)
    throw new Error(
      `[Database] Unknown message type for stream classification: ${type}. Add explicit mapping.`,
    )
  const [streamType, envelopeType] = place
  const row: RawEventRow = {
    id,
    chatId,
    streamType,
    envelopeType,
    timestamp: timestamp ?? nowMicroseconds(),
    wallClockTime: createdAt,
    envelope,
    chunkId: computeChunkId(chatId, streamType, createdAt),
    materialized: true,
    ...(targetMessageId && { targetMessageId }),
  }
  return [row]
}
