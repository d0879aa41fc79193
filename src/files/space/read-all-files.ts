import type { ChatDatabase } from '@/storage/database'
import type { FileMetadataRow } from '@/storage/schema'

/** How many rows are read at a time. Ten thousand at once would block the page for 0.2 seconds. */
const STEP_ROWS = 2000

/** Returns the rows of all files. The page can respond to the user while they are read. */
export async function readAllFiles({
  fileMetadata,
}: Pick<ChatDatabase, 'fileMetadata'>): Promise<FileMetadataRow[]> {
  const files: FileMetadataRow[] = []
  for (;;) {
    const after = files.at(-1)?.id ?? ''
    const next = await fileMetadata.where(':id').above(after).limit(STEP_ROWS).toArray()
    files.push(...next)
    if (next.length < STEP_ROWS) return files
  }
}
