/*
 * Takes a file out of use on this device, either for good or only as far as its stored chunks go.
 * A deletion is applied to the row once its event is in the log, and leaves the chunks to a
 * background queue. Removing only the blobs waits for the chunks to go and keeps the row live, so
 * the file can be downloaded again. Both ways end the running download first.
 */
import type { Listeners } from '@/base/listeners'
import { buildFileDeletedEnvelope } from '@/protocol/events/builders'
import { emitChatsNeedRecount } from '@/storage/messages/read-cursors'
import type { FileMetadataRow } from '@/storage/schema'
import type { AnnounceDeps } from './send/announce-file'
import type { ChunkPins } from './chunk-pins'
import type { FileServiceDeps } from './deps'
import type { Downloads } from './downloads'
import { type DeletedChunks, NOTHING_HELD } from './deleted-chunks'
import { findLinkedFile, findRowInChat } from './file-rows'
import { dropUnusedChunks } from './stored-chunks'

export interface DeleteDeps extends Pick<FileServiceDeps, 'db'> {
  pins: ChunkPins
  downloads: Pick<Downloads, 'cancelDownload'>
  blobsDeleted: Listeners<[fileId: string]>
  deletedChunks: DeletedChunks
}

/**
 * Deletes a file and its cover for all members. They accept the deletion only from the file's
 * sender or the chat's creator.
 */
export async function sendFileDeleted(
  deps: DeleteDeps & AnnounceDeps,
  fileId: string,
  chatId: string,
): Promise<void> {
  const { db, getMyDid, sendEnvelope } = deps
  const row = await findRowInChat(db, fileId, chatId)
  if (!row || row.isDeleted) return
  const event = buildFileDeletedEnvelope(await getMyDid(chatId), fileId)
  await sendEnvelope(event, chatId, () => applyFileDeletion(deps, row))
  const cover = await findLinkedFile(db, row, row.coverFileId)
  if (cover) await sendFileDeleted(deps, cover.id, chatId)
}

/** The file's chunks are dropped afterwards, except those that other files name. */
export async function applyFileDeletion(deps: DeleteDeps, row: FileMetadataRow): Promise<void> {
  // Comes before the cancellation, because a download that fails drops its own chunks only if it
  // finds the row deleted by then.
  await deps.db.fileMetadata.update(row.id, { isDeleted: true })
  await endUseOf(deps, row)
  await deps.deletedChunks.add(row)
  await deps.db.refreshChatPreview(row.chatId)
  emitChatsNeedRecount([row.chatId])
}

/** Drops a file's chunks, except those that other files name. */
export async function deleteFileBlobs(deps: DeleteDeps, fileId: string): Promise<void> {
  const row = await deps.db.fileMetadata.get(fileId)
  if (!row) return
  await endUseOf(deps, row)
  await dropUnusedChunks(deps, row.chunks, fileId)
  // Cancelling leaves a complete row as it is, so this write is what resets it to 'none' with 0
  // chunks.
  await deps.db.fileMetadata.update(fileId, NOTHING_HELD)
}

async function endUseOf(deps: DeleteDeps, { id }: FileMetadataRow): Promise<void> {
  // Waits until this tab's download has ended and released its pins, which would keep the chunks
  // from being dropped.
  await deps.downloads.cancelDownload(id)
  deps.blobsDeleted.emit(id)
  await deps.db.mediaPositions.delete(id)
}
