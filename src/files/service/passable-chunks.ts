import type { FileMetadataRow } from '@/storage/schema'
import type { FileServiceDeps } from './deps'
import { isAnnouncedHere, STICKER_NAME } from './file-rows'

type Deps = Pick<FileServiceDeps, 'db' | 'getMyDid' | 'mayRead'>

/**
 * Returns those of the chunks that we may pass on as parts of this file, in its chat. If we have them
 * from another chat, the file must have been shared from there to here, perhaps through further chats.
 * Otherwise a removed member, who still knows a file's description, could announce it elsewhere and
 * fetch it.
 */
export async function passableChunks(
  deps: Deps,
  file: FileMetadataRow,
  hashes: readonly string[],
): Promise<string[]> {
  const { chatId, senderDid } = file
  const { chunkChats } = deps.db
  const known = new Set(file.chunks)
  const chunks = hashes.filter((hash) => known.has(hash))
  if (senderDid === (await deps.getMyDid(chatId))) return chunks

  const rows = await chunkChats.bulkGet(chunks)
  const foreign = rows.flatMap((row) => (row && !row.chats.includes(chatId) ? row : []))
  if (!foreign.length) return chunks
  const copies = await findCopies(deps, file)
  // A file's chunks usually come from the same chats.
  const verdicts = new Map<string, boolean>()
  for (const { chats } of foreign)
    if (!verdicts.has(chats.join()))
      verdicts.set(chats.join(), await isSharedFrom(deps, chats, file, copies))

  // Recorded, because the sender may leave the other chat later.
  const shared = foreign.filter(({ chats }) => verdicts.get(chats.join()))
  await chunkChats.bulkPut(shared.map((row) => ({ ...row, chats: [...row.chats, chatId] })))
  const refused = new Set(foreign.map(({ hash }) => hash))
  for (const { hash } of shared) refused.delete(hash)
  return chunks.filter((hash) => !refused.has(hash))
}

/** Bounds the rows to read, because anybody can announce any number of files under one root hash. */
const MAX_COPIES = 50

/** Returns the announcements of the same chunks, in any chat. */
async function findCopies({ db }: Deps, { hash, chunks }: FileMetadataRow) {
  const copies = await db.fileMetadata.where({ hash }).limit(MAX_COPIES).toArray()
  const list = chunks.join()
  return copies.filter((copy) => !copy.isDeleted && copy.chunks.join() === list)
}

/**
 * Whether the file was shared from one of the chats to its own. Each step is an announcement by
 * ourselves, or by somebody who can read a chat that the steps before have reached.
 */
async function isSharedFrom(
  { mayRead }: Deps,
  chats: readonly string[],
  file: FileMetadataRow,
  copies: readonly FileMetadataRow[],
): Promise<boolean> {
  // Everybody who receives a sticker can open its pack and forward it.
  if (copies.some(({ chatId, name }) => name.startsWith(STICKER_NAME) && chats.includes(chatId)))
    return true
  // Grows while it is read.
  const reached = new Set(chats)
  for (const source of reached)
    for (const copy of [file, ...copies]) {
      const { chatId, senderDid } = copy
      if (reached.has(chatId)) continue
      if (isAnnouncedHere(copy) || (await mayRead(senderDid, source))) reached.add(chatId)
      if (reached.has(file.chatId)) return true
    }
  return false
}
