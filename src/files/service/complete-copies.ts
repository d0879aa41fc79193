import { isDeepEqual } from '@/base/is-deep-equal'
import type { FileMetadataRow } from '@/storage/schema'
import type { ChatTransfers } from './chat-transfers'
import { bodyOf, changeRow, completeState, findLiveRow, NO_DOWNLOAD } from './file-rows'
import { type PassableDeps, recordPassable } from './passable-chunks'

/**
 * Completes the other announcements of a file that has arrived, such as a forward or what it was
 * forwarded from, and wakes the members who wait for them. Finding them by their chunks works after a
 * reload and across tabs.
 */
export async function completeCopies(
  deps: PassableDeps & { transfers: ChatTransfers },
  fileId: string,
): Promise<void> {
  const { db, transfers } = deps
  const file = await findLiveRow(db, fileId)
  if (file?.downloadStatus !== 'complete') return
  for (const copy of await db.fileMetadata.where({ hash: file.hash }).toArray())
    if (hasSameBytes(copy, file) && (await completeCopy(deps, copy)))
      (await transfers.open(copy.chatId)).announceComplete(copy.id)
}

/** Bounds the rows to read, because anybody can announce any number of large files under one root hash. */
const MAX_COPIES = 10

/** Completes a file that has just been announced, if it has arrived in another chat before. */
export async function completeFromCopy(deps: PassableDeps, file: FileMetadataRow): Promise<void> {
  // This is cheaper than reading the rows of its copies, which hold long lists of chunks.
  const [chunk] = file.chunks
  if (!chunk || !(await deps.db.fileChunks.has(chunk))) return
  const copies = deps.db.fileMetadata.where({ hash: file.hash }).limit(MAX_COPIES)
  const isHeld = (copy: FileMetadataRow) =>
    !copy.isDeleted && copy.downloadStatus === 'complete' && hasSameBytes(copy, file)
  if ((await copies.toArray()).some(isHeld)) await completeCopy(deps, file)
}

/** Returns whether the file was incomplete, and its chat may learn that we have it now. */
async function completeCopy(deps: PassableDeps, copy: FileMetadataRow): Promise<boolean> {
  const isCompleted = await changeRow(
    deps.db,
    copy.id,
    (row) =>
      !row.isDeleted &&
      row.downloadStatus !== 'complete' && { ...NO_DOWNLOAD, ...completeState(row) },
  )
  // Nobody may learn that we have a file who could not get it from us.
  return isCompleted && (await recordPassable(deps, copy))
}

/** Any member can announce the same chunks with another key or size, which would not open them. */
const hasSameBytes = (a: FileMetadataRow, b: FileMetadataRow): boolean =>
  a.size === b.size && isDeepEqual(bodyOf(a), bodyOf(b))
