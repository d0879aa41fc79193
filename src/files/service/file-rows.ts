import { omitNullish } from '@/base/values'
import { type FileBody, NO_FILE_BODY } from '@/protocol/events/file-events'
import type { FileDescriptor } from '@/protocol/types'
import type { FileMetadataRow } from '@/storage/schema'
import type { FileDatabase } from './deps'

export const COVER_ROLE = 'cover'
export const PART_ROLE = 'part'
/** How the name of a sticker begins that was sent in a chat. */
export const STICKER_NAME = 'sticker.'

/** The changes that clear every trace of a planned, running, stalled or failed download from a row. */
export const NO_DOWNLOAD = {
  awaitsAutoDownload: undefined,
  downloadActive: undefined,
  downloadError: undefined,
  downloadStalled: undefined,
} as const

export const runningState = (downloadedChunks: number) =>
  ({ ...NO_DOWNLOAD, downloadStatus: 'partial', downloadActive: true, downloadedChunks }) as const

export const completeState = ({ chunks }: Pick<FileBody, 'chunks'>) =>
  ({ downloadStatus: 'complete', downloadedChunks: chunks.length }) as const

/** Whether a download of the file was begun and has not completed, failed or been cancelled. */
export const isInterrupted = (row: FileMetadataRow): boolean =>
  !row.isDeleted && (row.downloadStatus === 'partial' || Boolean(row.downloadStalled))

/** Whether this device has announced the file, as opposed to another device of the user. */
export const isAnnouncedHere = ({
  senderDid,
  eventId,
}: Pick<FileMetadataRow, 'senderDid' | 'eventId'>): boolean => Boolean(senderDid) && !eventId

export const bodyOf = ({ chunks, chunkSize, ek, iv, hash }: FileBody): FileBody => ({
  chunks,
  chunkSize,
  ek,
  iv,
  hash,
})

/** Builds the row of a file none of whose chunks are held. */
export function rowFromDescriptor(
  file: FileDescriptor,
  chatId: string,
  senderDid: string,
): FileMetadataRow {
  const { id, name, mime, size, thumb, info, role } = file
  return {
    id,
    chatId,
    senderDid,
    name,
    mime,
    size,
    ...bodyOf(file),
    ...omitNullish({
      thumb,
      width: file.w,
      height: file.h,
      duration: file.dur,
      waveform: file.wf,
      info,
      role,
      partOf: role && file.of,
      coverFileId: file.cov,
    }),
    createdAt: new Date(),
    eventId: '',
    downloadStatus: 'none',
    downloadedChunks: 0,
    isDeleted: false,
  }
}

/** Builds the row that remembers a deletion until the file's announcement arrives. */
export const tombstoneRow = (id: string, chatId: string, deletedBy: string): FileMetadataRow => ({
  ...rowFromDescriptor({ id, name: '', mime: '', size: 0, ...NO_FILE_BODY }, chatId, deletedBy),
  isDeleted: true,
  pendingDelete: true,
})

/** Returns a file's row, unless it belongs to another chat. Any member can name any file id. */
export async function findRowInChat(
  db: FileDatabase,
  fileId: string,
  chatId: string,
): Promise<FileMetadataRow | undefined> {
  const row = await db.fileMetadata.get(fileId)
  return row?.chatId === chatId ? row : undefined
}

export async function findLiveRow(
  db: FileDatabase,
  fileId: string,
): Promise<FileMetadataRow | undefined> {
  const row = await db.fileMetadata.get(fileId)
  return row?.isDeleted ? undefined : row
}

/** A file may name a cover or side file only from the same sender in the same chat. */
export const mayLinkFiles = (a: FileMetadataRow, b: FileMetadataRow): boolean =>
  a.chatId === b.chatId && a.senderDid === b.senderDid

/** Returns the cover or side file that `owner` names, if it exists and may be linked to it. */
export async function findLinkedFile(
  db: FileDatabase,
  owner: FileMetadataRow,
  fileId: string | undefined,
): Promise<FileMetadataRow | undefined> {
  const row = fileId ? await findLiveRow(db, fileId) : undefined
  return row && mayLinkFiles(owner, row) ? row : undefined
}

/** The fields to change in a row. An undefined value removes its field. */
export type RowChanges = Partial<FileMetadataRow>

/**
 * Reads a row and applies the changes that `decide` returns, in one transaction. Returns whether
 * there were any.
 */
export const changeRow = (
  db: FileDatabase,
  fileId: string,
  decide: (row: FileMetadataRow) => RowChanges | undefined | false,
): Promise<boolean> =>
  db.transaction('rw', db.fileMetadata, async () => {
    const row = await db.fileMetadata.get(fileId)
    const changes = row && decide(row)
    if (changes) await db.fileMetadata.update(fileId, changes)
    return Boolean(changes)
  })
