import { buildFileAddedEnvelope } from '@/protocol/events/builders'
import { createFileId } from '@/protocol/events/file-id'
import type { FileDescriptor } from '@/protocol/types'
import type { FileMetadataRow } from '@/storage/schema'
import type { FileServiceDeps } from '../deps'
import { rowFromDescriptor } from '../file-rows'

export type AnnounceDeps = Pick<FileServiceDeps, 'db' | 'getMyDid' | 'sendEnvelope'>

/** Returns an id for a file that we are going to announce in this chat. */
export const newFileId = async (
  { getMyDid }: Pick<AnnounceDeps, 'getMyDid'>,
  chatId: string,
): Promise<string> => createFileId(await getMyDid(chatId))

/**
 * Writes our own row for a file, then announces the file. `local` holds the fields in which the row
 * differs from that of a member who has not downloaded it.
 */
export async function announceHeld(
  { db, getMyDid, sendEnvelope }: AnnounceDeps,
  chatId: string,
  file: FileDescriptor,
  local: Partial<FileMetadataRow>,
): Promise<void> {
  const did = await getMyDid(chatId)
  await db.fileMetadata.put({ ...rowFromDescriptor(file, chatId, did), ...local })
  try {
    await sendEnvelope(buildFileAddedEnvelope(did, file), chatId)
  } catch (error) {
    await db.fileMetadata.delete(file.id)
    throw error
  }
}
