import { omitNullish } from '@/base/values'
import { isBuddyGrantMessage } from '@/protocol/contact/knock-messages'
import { computeChunkId, nowMicroseconds } from '@/protocol/time'
import type { MessageView, StreamType } from '@/protocol/types'
import {
  extractChanges,
  createDidResolver,
  loadEarlyChanges,
  loadSenderSeats,
  modificationAllowed,
  parkChanges,
  unparkChanges,
  withChange,
  withEarlyChange,
  withKeptChanges,
  type ModificationContext,
  type MessageChange,
} from './changes'
import {
  preparePreviewCandidates,
  previewTables,
  withNewMessagePreview,
  withNewestPreview,
  type PreviewCandidates,
} from './chat-preview'
import { requireArrivals } from '../log/arrivals'
import { keptByRetention, prepareLogWrite, prepareNewRows } from '../log/events'
import { searchEntryOf } from '../db/row-rules'
import { localAvatars, type LocalAvatars } from '../user/local-avatars'
import { emitChatsNeedRecount } from './read-cursors'
import type { ChatRow, RawEventRow } from '../schema'
import type { ChatTables } from '../db/tables'
import { updateUnreadCache } from './unread'

export interface TimelineEntry {
  message: MessageView
  /** The event's ready-made log row. It is stored as applied. */
  logged?: RawEventRow
  /** The envelope's JSON. If given, the event is also written to the log. */
  envelope?: string
  /** The envelope's time in microseconds. */
  timestamp?: number
}

export interface PersistOptions {
  /** With "sync", every chat that receives messages has its unread count recomputed. */
  source?: 'local' | 'remote' | 'sync'
  /** If true, new messages do not update the chat's preview. */
  skipChatUpdate?: boolean
  /**
   * Set for our messages that have never left this device, so no edit or deletion of them can be
   * waiting in the log.
   */
  isUnsent?: boolean
  /**
   * Set for messages that are most likely in neither the log nor the timeline yet, to save reading
   * them first. The write is rejected if one of them is, or if their chat has been deleted.
   */
  areNew?: boolean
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
 * Writes messages to the timeline and applies any edits and deletions among them, in one
 * transaction. Returns the resulting rows of all messages involved.
 */
export async function persistMessages(
  db: ChatTables,
  entries: readonly TimelineEntry[],
  { source, skipChatUpdate = false, isUnsent = false, areNew = false }: PersistOptions = {},
): Promise<MessageView[]> {
  if (!entries.length) return []
  const log = entries.flatMap(logRowOf)
  const messages = entries.map(({ message }) => message)
  const arrived = messages.filter(({ type }) => !NO_ROW_TYPES.has(type)).map(messageToView)
  const [avatars, changes] = await Promise.all([localAvatars(db), extractChanges(db, messages)])

  // Leave the log tables out when possible, so that concurrent sends can write to them without
  // waiting.
  const usesLog = !isUnsent || log.length + changes.length > 0
  const tables = [
    ...(usesLog ? [db.rawEvents, db.chunkCache] : []),
    // With the search rows in the same transaction, a burst needs only half as many.
    ...(areNew ? [db.arrivals, db.messageSearch] : []),
    ...previewTables(db),
  ]
  const { rows, written, recount } = await db.transaction('rw', tables, async () => {
    // Read in parallel, because each IndexedDB round trip costs about as much as a write.
    const [before, writeLog, candidates] = await Promise.all([
      stateBefore(db, avatars, arrived, changes, { usesLog, areNew }),
      (areNew ? prepareNewRows : prepareLogWrite)(db, keptByRetention(db, log)),
      skipChatUpdate ? null : preparePreviewCandidates(db, avatars, arrived),
      areNew && requireArrivals(db, idsOf(arrived)),
    ])
    if (areNew && !arrived.every(({ chatId }) => before.chats.has(chatId)))
      throw new Error('The chat has been deleted')
    const timeline = new Map(before.rows)
    const settled = addNewMessages(before, arrived, timeline)
    const early = applyChanges(before, changes, timeline)

    const written = [...timeline.values()].filter((row) => row !== before.rows.get(row.id))
    const deleted = written.filter((row) => row.isDeleted && !before.rows.get(row.id)?.isDeleted)
    const stale = new Set((source === 'sync' ? written : deleted).map(({ chatId }) => chatId))
    // IndexedDB runs requests in order, so the chat updates already see the new timeline rows.
    await Promise.all([
      writeRows(db, written, areNew ? 'bulkAdd' : 'bulkPut'),
      areNew && db.messageSearch.bulkPut(written.map(searchEntryOf)),
      ...Array.from(before.chats.values(), (chat) => {
        const here = written.filter(({ chatId }) => chatId === chat.id)
        const isStale = stale.has(chat.id)
        return updateChat(db, avatars, chat, here, { candidates, isStale })
      }),
      writeLog().then(() => parkChanges(db, early)),
      unparkChanges(db, settled),
    ])
    return { rows: [...timeline.values()], written, recount: [...stale] }
  })
  updateUnreadCache(db, written)
  emitChatsNeedRecount(recount)
  return rows
}

/**
 * For 50 or more rows in one call, Dexie reports "any row changed" instead of the individual keys.
 */
const NAMED_ROWS = 49

async function writeRows(
  { messagesView }: ChatTables,
  rows: readonly MessageView[],
  write: 'bulkAdd' | 'bulkPut',
): Promise<void> {
  const writes: Promise<unknown>[] = []
  for (let at = 0; at < rows.length; at += NAMED_ROWS)
    writes.push(messagesView[write](rows.slice(at, at + NAMED_ROWS)))
  await Promise.all(writes)
}

/** The stored state of everything that a batch may affect. */
interface Before {
  chats: Map<string, ChatRow>
  rows: Map<string, MessageView>
  /** Logged edits and deletions that arrived before their message. */
  early: RawEventRow[]
  contextFor: (chatId: string) => ModificationContext
}

async function stateBefore(
  db: ChatTables,
  avatars: LocalAvatars,
  arrived: readonly MessageView[],
  changes: readonly MessageChange[],
  { usesLog, areNew }: { usesLog: boolean; areNew: boolean },
): Promise<Before> {
  const ids = idsOf(arrived)
  const targets = changes.map(({ targetId }) => targetId)
  const chatIds = new Set([...arrived, ...changes].map(({ chatId }) => chatId))
  const [chatRows, rows, early] = await Promise.all([
    db.chats.bulkGet([...chatIds]),
    db.messagesView.bulkGet([...new Set([...(areNew ? [] : ids), ...targets])]),
    usesLog ? loadEarlyChanges(db, ids) : [],
  ])
  const chats = byId(chatRows)
  const all = [...changes.map(({ change }) => change), ...early.map(({ parked }) => parked)]
  const seats = all.length ? await loadSenderSeats(db, all) : []
  const contextFor = (chatId: string) => ({
    didOf: createDidResolver(avatars),
    creatorDid: chats.get(chatId)?.creatorDid,
    leftAtOf(did: string) {
      const held = seats.filter((seat) => seat.chatId === chatId && seat.avatarDid === did)
      return held.some(({ isActive }) => isActive) ? undefined : held.at(-1)?.leftAt
    },
  })
  return { chats, rows: byId(rows), early, contextFor }
}

const idsOf = (rows: readonly MessageView[]): string[] => rows.map(({ id }) => id)

const byId = <Row extends { id: string }>(rows: readonly (Row | undefined)[]): Map<string, Row> =>
  new Map(rows.flatMap((row) => (row ? [[row.id, row]] : [])))

/** Adds new messages to the timeline. Returns the early edits and deletions that this resolved. */
function addNewMessages(
  { early, contextFor }: Before,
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
    timeline.set(id, withEarlyChange(row, events, contextFor(chatId)))
    settled.push(...events)
  }
  return settled
}

/** Applies edits and deletions. Returns those whose target message has not arrived yet. */
function applyChanges(
  { contextFor }: Before,
  changes: readonly MessageChange[],
  timeline: Map<string, MessageView>,
): MessageChange[] {
  const early: MessageChange[] = []
  for (const each of changes) {
    const { chatId, targetId, change } = each
    const row = timeline.get(targetId)
    if (!row) early.push(each)
    else if (row.chatId === chatId && modificationAllowed(row, change, contextFor(chatId)))
      timeline.set(targetId, withChange(row, change))
    else {
      const what = change.kind === 'edit' ? 'правка отклонена' : 'удаление отклонено'
      console.warn(`[Database] ${what} (чужое или не содержимое):`, row.id, 'от', change.sender)
    }
  }
  return early
}

/**
 * Updates the chat's preview and stale flag after a write. Without `candidates`, new messages do
 * not change the preview.
 */
async function updateChat(
  db: ChatTables,
  avatars: LocalAvatars,
  chat: ChatRow,
  written: readonly MessageView[],
  { candidates, isStale }: { candidates: PreviewCandidates | null; isStale: boolean },
): Promise<void> {
  let next = chat
  if (written.some(({ id }) => id === chat.lastMessageId))
    next = await withNewestPreview(db, avatars, chat)
  else if (candidates)
    next = await withNewMessagePreview(db, avatars, chat, written, candidates.get(chat.id))
  if (isStale) next = { ...next, unreadStaleAt: Date.now() }
  if (next !== chat) await db.chats.put(next)
}

/** Builds the initial timeline row for a message, before any edit or deletion. */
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
      orderKey: message.orderKey,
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
