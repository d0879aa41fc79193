import { Dexie, type Collection, type Table } from 'dexie'
import { invalidateChatFacts } from '@/protocol/trust/chat-facts'
import { STREAM_TYPES } from '@/protocol/codes'
import type { StreamType } from '@/protocol/types'
import { previewTables, withNewestPreview, withoutPreview } from '../messages/chat-preview'
import { deleteRawEventsTracked } from '../log/events'
import { localAvatars, type LocalAvatars } from '../user/local-avatars'
import { fileChunksOf, forgetChunks } from '../file-chunks'
import { emitChatsNeedRecount } from '../messages/read-cursors'
import type { FileMetadataRow } from '../schema'
import type { ChatTables } from '../db/tables'

export interface EraseCounts {
  messages: number
  events: number
  chunks: number
  files: number
  /** Number of file chunks deleted because no remaining file uses them. */
  blobs: number
}

export const NOTHING_ERASED: Readonly<EraseCounts> = {
  messages: 0,
  events: 0,
  chunks: 0,
  files: 0,
  blobs: 0,
}

/** Rows deleted per transaction, so that erasing a large chat does not block other writes. */
const BATCH_SIZE = 200

const CONTENT_STREAMS = STREAM_TYPES.filter((stream) => stream !== 'membership')

/**
 * Restores a chat that the user had left: unarchives it and removes it from the trash folder. Set `isSeatless`
 * if the user takes no seat there, and so sends no join event that would end the left state.
 */
export const reviveChat = (
  db: ChatTables,
  chatId: string,
  { participantAvatarId, isSeatless }: { participantAvatarId: string; isSeatless?: boolean },
): Promise<void> =>
  db.transaction('rw', db.chats, db.chatFolders, async () => {
    await db.chats.update(chatId, {
      participantAvatarId,
      isArchived: false,
      unreadCount: 0,
      lastActivity: new Date(),
      lacksHistory: true,
      ...(isSeatless && { participation: { state: 'member', since: Date.now() } }),
    })
    await removeFromTrash(db, chatId)
  })

export const removeFromTrash = (db: ChatTables, chatId: string): Promise<void> =>
  db.transaction('rw', db.chatFolders, async () => {
    const trash = await db.chatFolders.get('system-trash')
    if (!trash?.includedChatIds?.includes(chatId)) return
    const includedChatIds = trash.includedChatIds.filter((id) => id !== chatId)
    await db.chatFolders.update(trash.id, { includedChatIds })
  })

/**
 * Deletes all of a chat's data, including its membership. Without `keepChatRecord`, the chat's row is deleted, too, and
 * has to be marked with `isPurged` before.
 */
export const deleteAllChatData = (
  db: ChatTables,
  chatId: string,
  keepChatRecord = true,
): Promise<void> => clearChatData(db, chatId, { keepMembership: false, keepChatRecord })

/** Deletes the content of a chat that the user has left, but keeps its membership records. */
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

  // Delete oldest first, so that the chat's preview still refers to an existing message if this is
  // interrupted.
  const timeline = () =>
    db.messagesView.where('[chatId+pos]').between([chatId, Dexie.minKey], [chatId, Dexie.maxKey])
  await deleteInBatches(timeline, (ids) => db.messagesView.bulkDelete(ids))
  await deleteInBatches(
    () => streamRows(db.rawEvents),
    (ids) => deleteRawEventsTracked(db, ids),
  )

  const whole = [
    db.arrivals,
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
    db.folderSyncLinks,
    db.folderSyncItems,
  ]
  const unused = await db.transaction('rw', [...whole, ...membership, ...others], async () => {
    const chat = await db.chats.get(chatId)
    // Another tab may have erased the chat first, and the user may be joining it again.
    if (!keepChatRecord && !chat?.isPurged) return []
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
    if (!keepMembership) await deleteFolderLinks(db, chatId)
    // Delete the chat's invites too, because they contain its keys.
    await db.invites.filter(({ data }) => data.chatId === chatId).delete()

    if (!keepChatRecord) await db.chats.delete(chatId)
    else if (chat) await db.chats.put({ ...withoutPreview(chat), unreadStaleAt: Date.now() })
    return unusedChunks(db, files)
  })
  if (keepChatRecord) emitChatsNeedRecount([chatId])
  await forgetChunks({ fileChunks: fileChunksOf(db), chunkChats: db.chunkChats }, unused)
  invalidateChatFacts(chatId)
}

async function deleteFolderLinks(db: ChatTables, chatId: string): Promise<void> {
  const ids = await db.folderSyncLinks.where({ chatId }).primaryKeys()
  await db.folderSyncItems.where('linkId').anyOf(ids).delete()
  await db.folderSyncLinks.bulkDelete(ids)
}

/** Deletes a chat's content older than `cutoff` (ms since 1970). Membership events are kept. */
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

  counts.messages = await deleteInBatches(
    () => old(db.messagesView),
    (ids) => db.messagesView.bulkDelete(ids),
  )
  // This bypasses the per-day counts on purpose: the cutoff's day keeps counting the erased events.
  for (const stream of CONTENT_STREAMS)
    counts.events += await deleteInBatches(
      () => oldEvents(stream),
      (ids) => db.rawEvents.bulkDelete(ids),
    )

  const tables = [
    ...previewTables(db),
    db.rawEvents,
    db.chunks,
    db.chunkCache,
    db.chunkConfirmations,
    db.reactionsView,
    db.readReceiptsView,
  ]
  const avatars = await localAvatars(db)
  const unused = await db.transaction('rw', tables, async () => {
    counts.messages += await old(db.messagesView).delete()
    for (const stream of CONTENT_STREAMS) {
      counts.events += await oldEvents(stream).delete()
      const chunkIds = await oldDays(db.chunks, stream).primaryKeys()
      await db.chunkConfirmations.where('chunkId').anyOf(chunkIds).delete()
      await db.chunks.bulkDelete(chunkIds)
      counts.chunks += chunkIds.length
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
    // The pictures of the chat and its members are announced only once, and are still in use.
    const files = await old(db.fileMetadata)
      .filter(({ role }) => role !== 'avatar')
      .toArray()
    await db.fileMetadata.bulkDelete(files.map(({ id }) => id))
    counts.files = files.length
    await updateErasedChat(db, avatars, chatId, counts.messages > 0)
    return unusedChunks(db, files)
  })
  if (counts.messages) emitChatsNeedRecount([chatId])
  await forgetChunks({ fileChunks: fileChunksOf(db), chunkChats: db.chunkChats }, unused)
  return { ...counts, blobs: unused.length }
}

type StreamRow = { chatId: string; streamType: StreamType }

const FIRST_DATE = new Date(-8.64e15)

/** Deletes the rows in small batches and returns how many there were. */
async function deleteInBatches<Row>(
  rows: () => Collection<Row, string>,
  remove: (ids: string[]) => Promise<void>,
): Promise<number> {
  let removed = 0
  for (;;) {
    const ids = await rows().limit(BATCH_SIZE).primaryKeys()
    if (!ids.length) return removed
    await remove(ids)
    removed += ids.length
  }
}

async function updateErasedChat(
  db: ChatTables,
  avatars: LocalAvatars,
  chatId: string,
  isStale: boolean,
): Promise<void> {
  const chat = await db.chats.get(chatId)
  if (!chat) return
  const isShown = !chat.lastMessageId || (await db.messagesView.get(chat.lastMessageId))
  const next = isShown ? chat : await withNewestPreview(db, avatars, chat)
  if (isStale) await db.chats.put({ ...next, unreadStaleAt: Date.now() })
  else if (!isShown) await db.chats.put(next)
}

/** Returns the hashes of the deleted files' chunks that no remaining file uses. */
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
