import type { ChatTransfers } from './chat-transfers'
import type { FileDatabase } from './deps'
import { changeRow, completeState, findLiveRow, isAnnouncedHere, NO_DOWNLOAD } from './file-rows'

/**
 * Completes the copies that we forwarded before their source had arrived, and wakes the members who
 * wait for them. Finding them by their chunks works after a reload and across tabs.
 */
export async function completeForwards(
  { db, transfers }: { db: FileDatabase; transfers: ChatTransfers },
  sourceId: string,
): Promise<void> {
  const source = await findLiveRow(db, sourceId)
  if (source?.downloadStatus !== 'complete') return
  const chunks = source.chunks.join()
  for (const copy of await db.fileMetadata.where({ hash: source.hash }).toArray()) {
    if (!isAnnouncedHere(copy) || copy.chunks.join() !== chunks) continue
    const isCompleted = await changeRow(
      db,
      copy.id,
      (row) =>
        !row.isDeleted &&
        row.downloadStatus !== 'complete' && { ...NO_DOWNLOAD, ...completeState(row) },
    )
    if (isCompleted) (await transfers.open(copy.chatId)).announceComplete(copy.id)
  }
}
