import { Dexie, type Collection, type Table } from 'dexie'
import { invalidateChatFacts } from '@/protocol/trust/chat-facts'
import { STREAM_TYPES } from '@/protocol/codes'
import type { StreamType } from '@/protocol/types'
import { previewTables, withNewestPreview, withoutPreview } from '../messages/chat-preview'
import { deleteRawEventsTracked } from '../log/events'
import { ownPeople, type OwnPeople } from '../user/own-people'
import { storagePorts, type ChunkEraser } from '../ports'
import { tellRecount } from '../messages/read-marks'
import type { FileMetadataRow } from '../schema'
import type { ChatTables } from '../db/tables'

export interface EraseCounts {
  messages: number
  events: number
  chunks: number
  files: number
  /** File chunks that no file names any more. */
  blobs: number
}

export const NOTHING_ERASED: Readonly<EraseCounts> = {
  messages: 0,
  events: 0,
  chunks: 0,
  files: 0,
  blobs: 0,
}

/** Rows that go in one transaction: a large chat must not hold up the writes of all others. */
const ROUND = 200

const CONTENT_STREAMS = STREAM_TYPES.filter((stream) => stream !== 'membership')

/** Brings a chat back that was left. */
export const reviveChat = (
  db: ChatTables,
  chatId: string,
  { participantAvatarId }: { participantAvatarId: string },
): Promise<void> =>
  db.transaction('rw', db.chats, db.chatFolders, async () => {
    await db.chats.update(chatId, {
      participantAvatarId,
      isArchived: false,
      unreadCount: 0,
      lastActivity: new Date(),
    })
    await takeOutOfTrash(db, chatId)
  })

export const takeOutOfTrash = (db: ChatTables, chatId: string): Promise<void> =>
  db.transaction('rw', db.chatFolders, async () => {
    const trash = await db.chatFolders.get('system-trash')
    if (!trash?.includedChatIds?.includes(chatId)) return
    const includedChatIds = trash.includedChatIds.filter((id) => id !== chatId)
    await db.chatFolders.update(trash.id, { includedChatIds })
  })

/** Removes all that a chat holds, its membership too. */
export const deleteAllChatData = (
  db: ChatTables,
  chatId: string,
  keepChatRecord = true,
): Promise<void> => clearChatData(db, chatId, { keepMembership: false, keepChatRecord })

/** Removes the content of a chat that was left; who was in it stays. */
export const retireChatData = (db: ChatTables, chatId: string): Promise<void> =>
  clearChatData(db, chatId, { keepMembership: true, keepChatRecord: true })

export async function clearChatData(
  db: ChatTables,
  chatId: string,
  { keepMembership, keepChatRecord }: { keepMembership: boolean; keepChatRecord: boolean },
): Promise<void> {
  const streamRows = <Row extends StreamRow>(table: Table<Row, string>) =>
    keepMembership
      ? table
          .where('[chatId+streamType]')
          .anyOf(CONTENT_STREAMS.map((streamType) => [chatId, streamType]))
      : table.where({ chatId })

  // Oldest first, so that the chat's row shows a message that exists if this is interrupted.
  const timeline = () =>
    db.messagesView.where('[chatId+pos]').between([chatId, Dexie.minKey], [chatId, Dexie.maxKey])
  await inRounds(timeline, (ids) => db.messagesView.bulkDelete(ids))
  await inRounds(
    () => streamRows(db.rawEvents),
    (ids) => deleteRawEventsTracked(db, ids),
  )

  const whole = [
    db.messagesView,
    db.chatAvatarBindings,
    db.suspiciousEvents,
    db.reactionsView,
    db.readReceiptsView,
    db.collectionRecords,
    db.collectionValues,
    db.collectionPending,
    db.fileMetadata,
  ]
  const membership = [
    db.chatKeys,
    db.chatIntroductions,
    db.chatParticipants,
    db.chatRoles,
    db.collectionDeclarations,
  ]
  const others = [
    db.rawEvents,
    db.chunks,
    db.chunkCache,
    db.chunkConfirmations,
    db.vectorClocks,
    db.chats,
    db.invites,
  ]
  const unused = await db.transaction('rw', [...whole, ...membership, ...others], async () => {
    const files = await db.fileMetadata.where({ chatId }).toArray()
    const chunkIds = await streamRows(db.chunks).primaryKeys()
    await db.chunkConfirmations.where('chunkId').anyOf(chunkIds).delete()
    await streamRows(db.chunks).delete()
    await streamRows(db.chunkCache).delete()
    await streamRows(db.rawEvents).delete()
    await db.vectorClocks.delete(chatId)

    for (const table of whole) await table.where({ chatId }).delete()
    if (keepMembership) await db.chatKeys.where({ chatId, keyType: 'content' }).delete()
    else for (const table of membership) await table.where({ chatId }).delete()
    // Issued invites hold the chat's keys.
    await db.invites.filter(({ data }) => data.chatId === chatId).delete()

    const chat = await db.chats.get(chatId)
    if (!keepChatRecord) await db.chats.delete(chatId)
    else if (chat) await db.chats.put({ ...withoutPreview(chat), unreadStaleAt: Date.now() })
    return unusedChunks(db, files)
  })
  if (keepChatRecord) tellRecount([chatId])
  if (unused.length) await chunkEraser(db).delete(unused)
  invalidateChatFacts(chatId)
}

/** Removes what is older than a time in milliseconds, except for membership. */
export async function eraseChatBefore(
  db: ChatTables,
  chatId: string,
  cutoff: number,
): Promise<EraseCounts> {
  const counts = { ...NOTHING_ERASED }
  if (!chatId || !Number.isFinite(cutoff) || cutoff <= 0) return counts
  const end = new Date(cutoff)
  const day = end.toISOString().slice(0, 10)

  const old = <Row>(table: Table<Row, string>) =>
    table.where('[chatId+createdAt]').between([chatId, FIRST_DATE], [chatId, end])
  const oldEvents = (stream: StreamType) =>
    db.rawEvents
      .where('[chatId+streamType+wallClockTime]')
      .between([chatId, stream, FIRST_DATE], [chatId, stream, end])
  const oldDays = <Row>(table: Table<Row, string>, stream: StreamType) =>
    table
      .where('[chatId+streamType+date]')
      .between([chatId, stream, Dexie.minKey], [chatId, stream, day])

  counts.messages = await inRounds(
    () => old(db.messagesView),
    (ids) => db.messagesView.bulkDelete(ids),
  )
  // Not through the day counts: the cutoff's own day goes on counting what is gone.
  for (const stream of CONTENT_STREAMS)
    counts.events += await inRounds(
      () => oldEvents(stream),
      (ids) => db.rawEvents.bulkDelete(ids),
    )

  const tables = [
    ...previewTables(db),
    db.rawEvents,
    db.chunks,
    db.chunkCache,
    db.reactionsView,
    db.readReceiptsView,
  ]
  const people = await ownPeople(db)
  const unused = await db.transaction('rw', tables, async () => {
    counts.messages += await old(db.messagesView).delete()
    for (const stream of CONTENT_STREAMS) {
      counts.events += await oldEvents(stream).delete()
      counts.chunks += await oldDays(db.chunks, stream).delete()
      await oldDays(db.chunkCache, stream).delete()
    }
    await db.reactionsView
      .where({ chatId })
      .filter((row) => row.createdAt < end)
      .delete()
    await db.readReceiptsView
      .where({ chatId })
      .filter((row) => row.readAt < end)
      .delete()
    const files = await old(db.fileMetadata).toArray()
    await db.fileMetadata.bulkDelete(files.map(({ id }) => id))
    counts.files = files.length
    await updateErasedChat(db, people, chatId, counts.messages > 0)
    return unusedChunks(db, files)
  })
  if (counts.messages) tellRecount([chatId])
  if (unused.length) await chunkEraser(db).delete(unused)
  return { ...counts, blobs: unused.length }
}

type StreamRow = { chatId: string; streamType: StreamType }

const FIRST_DATE = new Date(-8.64e15)

/** Removes rows a few at a time and answers their number. */
async function inRounds<Row>(
  rows: () => Collection<Row, string>,
  remove: (ids: string[]) => Promise<void>,
): Promise<number> {
  let removed = 0
  for (;;) {
    const ids = await rows().limit(ROUND).primaryKeys()
    if (!ids.length) return removed
    await remove(ids)
    removed += ids.length
  }
}

async function updateErasedChat(
  db: ChatTables,
  people: OwnPeople,
  chatId: string,
  isStale: boolean,
): Promise<void> {
  const chat = await db.chats.get(chatId)
  if (!chat) return
  const isShown = !chat.lastMessageId || (await db.messagesView.get(chat.lastMessageId))
  const next = isShown ? chat : await withNewestPreview(db, people, chat)
  if (isStale) await db.chats.put({ ...next, unreadStaleAt: Date.now() })
  else if (!isShown) await db.chats.put(next)
}

/** The chunks of deleted files that no other file names. */
async function unusedChunks(
  db: ChatTables,
  deleted: readonly FileMetadataRow[],
): Promise<string[]> {
  const unused = new Set(deleted.flatMap(({ chunks }) => chunks ?? []))
  if (!unused.size) return []
  await db.fileMetadata
    .toCollection()
    .until(() => unused.size === 0)
    .each(({ chunks }) => {
      for (const hash of chunks ?? []) unused.delete(hash)
    })
  return [...unused]
}

/** The chunk store of this database; until there is one, chunks rest in the database itself. */
export const chunkEraser = (db: ChatTables): ChunkEraser =>
  storagePorts(db).fileChunks?.(db) ?? { delete: (hashes) => db.fileBlobs.bulkDelete(hashes) }
