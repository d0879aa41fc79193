import { db } from '@/storage/database'
import type { FileRecord } from './file-record'
import { whenFileService } from './ports'

/** Reads a file's record once. Use `useFileMetadata` to follow it. */
export const fileDescription = async (fileId: string): Promise<FileRecord | undefined> =>
  (await whenFileService()).getFileMetadata(fileId)

/** Reads the records of several files at once, in the order of the ids. */
export const fileDescriptions = (fileIds: readonly string[]): Promise<(FileRecord | undefined)[]> =>
  db.fileMetadata.bulkGet([...fileIds])

/** Reads the records of a chat's files, without deleted ones and by default without parts. */
export const chatFileDescriptions = async (
  chatId: string,
  options?: { includeParts?: boolean },
): Promise<FileRecord[]> => (await whenFileService()).getChatFiles(chatId, options)
