import type { Listeners } from '@/base/listeners'
import { buildFileDeletedEnvelope } from '@/protocol/events/builders'
import type { FileMetadataRow } from '@/storage/schema'
import type { AnnounceDeps } from './send/announce-file'
import type { ChunkPins } from './chunk-pins'
import type { FileServiceDeps } from './deps'
import type { Downloads } from './downloads'
import { findLinkedFile, findRowInChat, NO_DOWNLOAD } from './file-rows'
import { dropUnusedChunks } from './stored-chunks'

export interface DeleteDeps extends Pick<FileServiceDeps, 'db' | 'forgetMediaPosition'> {
  pins: ChunkPins
  downloads: Pick<Downloads, 'cancelDownload'>
  blobsDeleted: Listeners<[fileId: string]>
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

export async function applyFileDeletion(deps: DeleteDeps, row: FileMetadataRow): Promise<void> {
  await deps.db.fileMetadata.update(row.id, { isDeleted: true })
  await deleteChunksForFile(deps, row)
  await deps.db.refreshChatPreview(row.chatId)
}

export async function deleteFileBlobs(deps: DeleteDeps, fileId: string): Promise<void> {
  const row = await deps.db.fileMetadata.get(fileId)
  if (row) await deleteChunksForFile(deps, row)
}

/** Ends the file's download and drops its chunks, except those that other files name. */
async function deleteChunksForFile(deps: DeleteDeps, row: FileMetadataRow): Promise<void> {
  const { id, chunks } = row
  await deps.downloads.cancelDownload(id)
  deps.blobsDeleted.emit(id)
  deps.forgetMediaPosition?.(id)
  await dropUnusedChunks(deps, chunks, id)
  const emptied = { ...NO_DOWNLOAD, downloadStatus: 'none', downloadedChunks: 0 } as const
  await deps.db.fileMetadata.update(id, emptied)
}
