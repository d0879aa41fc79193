import { logError } from '@/base/errors'
import type { Listeners } from '@/base/listeners'
import { acquireTabLock } from '@/platform/tabs/tab-locks'
import { watchTable } from '@/storage/db/watch-table'
import type { FileMetadataRow } from '@/storage/schema'
import type { FileDatabase } from './deps'
import type { Downloads } from './downloads'
import { downloadLockName } from './file-download'

interface Deps {
  db: FileDatabase
  downloads: Downloads
  blobsDeleted: Listeners<[fileId: string]>
}

/**
 * Keeps this tab in step with the others through the file rows: it ends downloads that were
 * cancelled or deleted there, and takes over those whose tab closes. Returns a function that stops.
 */
export function followFileRows({ db, downloads, blobsDeleted }: Deps): () => void {
  const stopped = new AbortController()
  /** The files that another tab is downloading. */
  const watched = new Set<string>()

  async function readRows(fileIds: string[]): Promise<void> {
    const rows = await db.fileMetadata.bulkGet(fileIds)
    for (const [index, fileId] of fileIds.entries()) {
      const row = rows[index]
      downloads.noteRow(fileId, row)
      if (row?.isDeleted) blobsDeleted.emit(fileId)
      else if (row?.downloadActive && !downloads.running(fileId)) standBy(row)
    }
  }

  /** The lock comes free when the download ends or its tab closes. The row shows which happened. */
  function standBy({ id, chatId }: FileMetadataRow): void {
    if (watched.has(id)) return
    watched.add(id)
    acquireTabLock(downloadLockName(db.name, id), stopped.signal)
      .then(async (release) => {
        release()
        watched.delete(id)
        if (db.isOpen() && (await db.fileMetadata.get(id))?.downloadActive)
          downloads.restart(id, chatId)
      })
      .catch((error: unknown) => stopped.signal.aborted || logFailure(error))
  }

  const stopWatching = watchTable('fileMetadata', (fileIds) => {
    // The database is closed after a device reset.
    if (db.isOpen())
      readRows(fileIds ?? downloads.unfinished().map(({ fileId }) => fileId)).catch(logFailure)
  })
  return () => {
    stopWatching()
    stopped.abort()
  }
}

const logFailure = logError('[FileService] Changed file rows were not read:')
