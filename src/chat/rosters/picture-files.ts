import type { ChatDatabase } from '@/storage/database'
import { liveQuery } from '@/storage/db/live-query'
import type { FileMetadataRow } from '@/storage/schema'
import type { ChatContext } from '../chat-context'
import type { PictureFiles } from './pictures'

/** Reads picture files through the file service. */
export const pictureFiles = (
  context: Pick<ChatContext, 'db' | 'fileServiceReady'>,
): PictureFiles => ({
  fileMetadata: (fileId) => whenAnnounced(context.db, fileId),
  async acquireForViewer(fileId, _kind, chatId) {
    // A member must not make us ask this chat for a file of another one.
    if ((await context.db.fileMetadata.get(fileId))?.chatId !== chatId) return null
    const service = await context.fileServiceReady.when()
    const url = URL.createObjectURL(await service.downloadFile(fileId, chatId))
    return { url, release: () => URL.revokeObjectURL(url) }
  },
})

/** Waits for a file's row, because the event that names a picture can overtake its announcement. */
const whenAnnounced = (db: ChatDatabase, fileId: string): Promise<FileMetadataRow> =>
  new Promise((resolve) => {
    const subscription = liveQuery(() => db.fileMetadata.get(fileId)).subscribe((row) => {
      if (!row) return
      subscription.unsubscribe()
      resolve(row)
    })
  })
