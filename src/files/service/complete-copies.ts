import { isDeepEqual } from '@/base/is-deep-equal'
import type { FileMetadataRow } from '@/storage/schema'
import type { ChatTransfers } from './chat-transfers'
import type { FileServiceDeps } from './deps'
import { bodyOf, changeRow, completeState, findLiveRow, NO_DOWNLOAD } from './file-rows'
import { passableChunks } from './passable-chunks'

/**
 * Completes the other announcements of a file that has arrived, such as a forward or what it was
 * forwarded from, and wakes the members who wait for them. Finding them by their chunks works after a
 * reload and across tabs.
 */
export async function completeCopies(
  deps: Pick<FileServiceDeps, 'db' | 'getMyDid' | 'mayRead'> & { transfers: ChatTransfers },
  fileId: string,
): Promise<void> {
  const { db, transfers } = deps
  const file = await findLiveRow(db, fileId)
  if (file?.downloadStatus !== 'complete') return
  for (const copy of await db.fileMetadata.where({ hash: file.hash }).toArray()) {
    if (!hasSameBytes(copy, file)) continue
    const isCompleted = await changeRow(
      db,
      copy.id,
      (row) =>
        !row.isDeleted &&
        row.downloadStatus !== 'complete' && { ...NO_DOWNLOAD, ...completeState(row) },
    )
    // Nobody may learn that we have a file who could not get it from us.
    if (isCompleted && (await passableChunks(deps, copy, copy.chunks)).length)
      (await transfers.open(copy.chatId)).announceComplete(copy.id)
  }
}

/** Any member can announce the same chunks with another key or size, which would not open them. */
const hasSameBytes = (a: FileMetadataRow, b: FileMetadataRow): boolean =>
  a.size === b.size && isDeepEqual(bodyOf(a), bodyOf(b))
