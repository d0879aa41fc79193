import type { InfoBlock } from '@/protocol/types'
import { db } from '@/storage/database'
import type { FileRecord } from './file-record'
import { nodeFiles, whenFileService } from './ports'

/** Reads a file's record once. Use `useFileMetadata` to follow it. */
export async function fileDescription(
  fileId: string,
  chatId: string,
): Promise<FileRecord | undefined> {
  const node = nodeFiles()
  return node ? node.find(fileId, chatId) : (await whenFileService()).getFileMetadata(fileId)
}

/** Reads the records of several files at once, in their order. */
export function fileDescriptions(
  files: readonly { fileId: string; chatId: string }[],
): Promise<(FileRecord | undefined)[]> {
  const node = nodeFiles()
  if (node) return Promise.all(files.map(({ fileId, chatId }) => node.find(fileId, chatId)))
  return db.fileMetadata.bulkGet(files.map(({ fileId }) => fileId))
}

/** Reads the records of a chat's files, without deleted ones and by default without parts. */
export async function chatFileDescriptions(
  chatId: string,
  options?: { includeParts?: boolean },
): Promise<FileRecord[]> {
  const node = nodeFiles()
  return node
    ? node.findInChat(chatId, options)
    : (await whenFileService()).getChatFiles(chatId, options)
}

/** Reads all that is known about a file's content, even what was too long to come with its record. */
export async function fullFileInfo(
  fileId: string,
  chatId: string,
): Promise<InfoBlock[] | undefined> {
  const node = nodeFiles()
  return node
    ? node.fullInfo(fileId, chatId)
    : (await whenFileService()).fullFileInfo(chatId, fileId)
}
