import type { Listeners } from '@/base/listeners'
import type { EventContent } from '@/protocol/events/envelope'
import { readFileAdded, readFileDeleted, readFileInfoChanged } from '@/protocol/events/file-events'
import { isFilePartRole } from '@/protocol/events/file-info'
import type { FileDescriptor, ProtocolEvent } from '@/protocol/types'
import type { FileMetadataRow } from '@/storage/schema'
import { completeFromCopy } from './complete-copies'
import { applyFileDeletion, type DeleteDeps } from './delete-file'
import type { EventStamp, FileDatabase, FileServiceDeps } from './deps'
import { applyInfoBlocks } from './edit-file-info'
import {
  COVER_ROLE,
  findLinkedFile,
  mayLinkFiles,
  rowFromDescriptor,
  tombstoneRow,
} from './file-rows'
import type { PassableDeps } from './passable-chunks'

export interface FileEventDeps
  extends DeleteDeps, PassableDeps, Pick<FileServiceDeps, 'isChatCreator' | 'willAutoDownload'> {
  fileAdded: Listeners<[chatId: string, fileId: string, name: string]>
}

/** "waiting" asks the caller to keep the event and apply it again after the next announcement. */
export type FileEventOutcome = 'done' | 'waiting'

/** Records an announced file. Returns its id, unless the announcement left no live file. */
export async function handleFileAdded(
  deps: FileEventDeps,
  event: ProtocolEvent,
  content: EventContent | null,
  chatId: string,
  { eventId, ts }: EventStamp,
): Promise<string | undefined> {
  const { db } = deps
  const added = readFileAdded(event, content)
  if (!added) return undefined
  const { file, senderDid } = added
  let row = await db.fileMetadata.get(file.id)

  if (row?.pendingDelete && (await deletionHolds(deps, row, chatId, senderDid))) {
    await db.fileMetadata.update(row.id, { pendingDelete: undefined })
    return undefined
  }
  if (!row || row.pendingDelete || isUnannounced(row)) {
    const announcedAtMs = Math.floor(ts / 1000)
    row = {
      ...rowFromDescriptor(file, chatId, senderDid),
      ...(row && downloadOf(row, file)),
      eventId,
      ...(announcedAtMs > 0 && { announcedAtMs }),
    }
    if (deps.willAutoDownload(row)) row.awaitsAutoDownload = true
    row = await putWithCoverLinks(db, row)
    await db.describeFileInPreview(row)
    await completeFromCopy(deps, row)
  }
  // Repeating somebody else's id must not restart an automatic download of their file.
  if (row.chatId !== chatId || row.senderDid !== senderDid || row.isDeleted) return undefined
  if (!isFilePartRole(row.role)) deps.fileAdded.emit(chatId, row.id, row.name)
  return row.id
}

/** Whether a row was written from a sticker pack's invite, which can name any file of anybody. */
const isUnannounced = ({ senderDid, eventId }: FileMetadataRow): boolean => !senderDid && !eventId

/** The state of a download that began before the file was announced. */
const downloadOf = (
  { chunks, downloadStatus, downloadedChunks }: FileMetadataRow,
  file: FileDescriptor,
): Partial<FileMetadataRow> =>
  chunks.join() === file.chunks.join() ? { downloadStatus, downloadedChunks } : {}

const deletionHolds = async (
  { isChatCreator }: FileEventDeps,
  { chatId: deletedIn, senderDid: deletedBy }: FileMetadataRow,
  chatId: string,
  announcedBy: string,
): Promise<boolean> =>
  deletedIn === chatId && (deletedBy === announcedBy || isChatCreator(deletedBy, chatId))

/** Writes a new row and links it to its cover or its owner, whichever of them arrived first. */
const putWithCoverLinks = (db: FileDatabase, row: FileMetadataRow): Promise<FileMetadataRow> =>
  db.transaction('rw', db.fileMetadata, async () => {
    const files = db.fileMetadata
    if (row.partOf) {
      const owner = row.role === COVER_ROLE && (await findLinkedFile(db, row, row.partOf))
      if (owner) await files.update(owner.id, { coverFileId: row.id })
    } else if (row.coverFileId) {
      const cover = await files.get(row.coverFileId)
      if (cover && !mayLinkFiles(row, cover)) delete row.coverFileId
      else if (cover) await files.update(cover.id, { role: COVER_ROLE, partOf: row.id })
    } else {
      const parts = await files.where({ partOf: row.id }).toArray()
      const cover = parts.find((part) => part.role === COVER_ROLE && mayLinkFiles(row, part))
      if (cover) row.coverFileId = cover.id
    }
    await files.put(row)
    return row
  })

export async function handleFileInfo(
  deps: FileEventDeps,
  event: ProtocolEvent,
  chatId: string,
  stamp: EventStamp,
): Promise<FileEventOutcome> {
  const change = readFileInfoChanged(event)
  if (!change) return 'done'
  const row = await deps.db.fileMetadata.get(change.fileId)
  if (!row || row.pendingDelete) return 'waiting'
  if (await mayChange(deps, row, chatId, change.senderDid, 'FI'))
    await applyInfoBlocks(deps.db, row.id, change.blocks, stamp)
  return 'done'
}

export async function handleFileDeleted(
  deps: FileEventDeps,
  event: ProtocolEvent,
  chatId: string,
): Promise<FileEventOutcome> {
  const deletion = readFileDeleted(event)
  if (!deletion) return 'done'
  const { fileId, senderDid } = deletion
  const row = await deps.db.fileMetadata.get(fileId)
  if (!row) {
    await deps.db.fileMetadata.put(tombstoneRow(fileId, chatId, senderDid))
    return 'done'
  }
  // Somebody else's tombstone may turn out to be void, and must not swallow this deletion.
  if (row.pendingDelete)
    return row.chatId === chatId && row.senderDid === senderDid ? 'done' : 'waiting'
  // A page that closed midway through a deletion has marked the row, but not dropped the chunks.
  const isDone = row.isDeleted && !row.downloadedChunks
  if ((await mayChange(deps, row, chatId, senderDid, 'FD')) && !isDone)
    await applyFileDeletion(deps, row)
  return 'done'
}

async function mayChange(
  { isChatCreator }: FileEventDeps,
  row: FileMetadataRow,
  chatId: string,
  did: string,
  eventName: string,
): Promise<boolean> {
  if (row.chatId === chatId && (row.senderDid === did || (await isChatCreator(did, chatId))))
    return true
  console.warn(
    `[FileService] ${eventName} на файл ${row.id} от ${did.slice(0, 24)} отклонён: не автор и не создатель чата`,
  )
  return false
}
