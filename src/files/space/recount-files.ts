import type { ChatDatabase } from '@/storage/database'
import type { FileMetadataRow } from '@/storage/schema'
import { readAllFiles } from './read-all-files'

/**
 * Corrects the status and chunk count of the files that have lost chunks to an eviction. Reads all files
 * to find them, unless the caller names them.
 */
export async function recountFiles(
  db: Pick<ChatDatabase, 'fileMetadata' | 'fileChunks'>,
  evicted: ReadonlySet<string>,
  fileIds?: readonly string[],
): Promise<void> {
  if (!evicted.size) return
  const read: (FileMetadataRow | undefined)[] = await (fileIds
    ? db.fileMetadata.bulkGet([...fileIds])
    : readAllFiles(db))
  const files = read
    .filter((file) => file !== undefined)
    .filter(({ chunks }) => chunks.some((hash) => evicted.has(hash)))
  const held = new Set(await db.fileChunks.filterAvailable(files.flatMap((f) => f.chunks)))
  await db.fileMetadata
    .where(':id')
    .anyOf(files.map(({ id }) => id))
    .modify((file) => {
      const { chunks } = file
      file.downloadedChunks = chunks.filter((hash) => held.has(hash)).length
      if (file.downloadStatus === 'complete' && file.downloadedChunks < chunks.length)
        file.downloadStatus = 'none'
    })
}
