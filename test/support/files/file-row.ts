import type { FileMetadataRow } from '@/storage/schema'

/** Builds the row of an empty file that is announced and not held, except as overridden. */
export const fileRow = (
  fields: Pick<FileMetadataRow, 'id' | 'chatId'> & Partial<FileMetadataRow>,
): FileMetadataRow => ({
  senderDid: '',
  name: '',
  mime: '',
  size: 0,
  chunks: [],
  chunkSize: 0,
  ek: '',
  iv: '',
  hash: '',
  createdAt: new Date(),
  eventId: '',
  downloadStatus: 'none',
  downloadedChunks: 0,
  isDeleted: false,
  ...fields,
})

/** Stands in for the question to other devices. They hold every file. */
export const heldElsewhere = async (fileIds: readonly string[]) => new Set(fileIds)
