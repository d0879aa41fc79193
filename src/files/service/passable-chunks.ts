import { logError } from '@/base/errors'
import type { FileMetadataRow } from '@/storage/schema'
import type { FileServiceDeps } from './deps'
import { isAnnouncedHere, STICKER_NAME } from './file-rows'
import type { OtherHolders } from './other-holders'

type Deps = Pick<FileServiceDeps, 'db' | 'getMyDid' | 'mayRead'>
export type PassableDeps = Deps & { otherHolders: Pick<OtherHolders, 'isServedBy'> }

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

  const foreign = await chunksFromElsewhere(deps, chatId, chunks)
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

/**
 * Records whether we may pass on the file's chunks, and returns whether there are any. If we have them from a
 * chat to which the file was shared from here, only other holders can tell. They are asked in the background.
 */
export async function recordPassable(deps: PassableDeps, file: FileMetadataRow): Promise<boolean> {
  const passable = await passableChunks(deps, file, file.chunks)
  if (passable.length < file.chunks.length)
    askHolders(deps, file).catch(logError('[FileService] Holders of a shared file were not asked:'))
  return passable.length > 0
}

/**
 * Lets the file's chat have the chunks if somebody serves them there who can also read the chat that we have
 * them from: they could share the file here themselves. Nobody else is believed, because naming the chunks
 * takes no more than the file's description.
 */
async function askHolders(deps: PassableDeps, file: FileMetadataRow): Promise<void> {
  const { db, getMyDid, mayRead, otherHolders } = deps
  const { chatId, chunks } = file
  const [first, ...others] = await chunksFromElsewhere(deps, chatId, chunks)
  const sources = first?.chats.filter((chat) => others.every(({ chats }) => chats.includes(chat)))
  // The question shows that we have the file. Somebody who announces it here after her removal from the other
  // chat must not learn that so easily: she would have to date the announcement back.
  const wasSharedLater = (copy: FileMetadataRow) =>
    sources?.includes(copy.chatId) && announcedAt(copy) > announcedAt(file)
  if (!sources || !(await findCopies(deps, file)).some(wasSharedLater)) return
  // Where strangers can read, transfer frames need no signature, so anybody could answer in any name.
  if (await mayRead('', chatId)) return

  const myDid = await getMyDid(chatId)
  const couldShare = async (did: string) => {
    const canRead = await Promise.all(sources.map((source) => mayRead(did, source)))
    return did === myDid || canRead.includes(true)
  }
  if (!(await otherHolders.isServedBy(file, couldShare))) return
  await db.chunkChats
    .where(':id')
    .anyOf(chunks)
    .modify((row) => void (row.chats = [...new Set([...row.chats, chatId])]))
}

/** Returns the records of those of the chunks that may not be passed on in the chat so far. */
async function chunksFromElsewhere({ db }: Deps, chatId: string, hashes: readonly string[]) {
  const rows = await db.chunkChats.bulkGet([...hashes])
  return rows.flatMap((row) => (row && !row.chats.includes(chatId) ? row : []))
}

const announcedAt = ({ announcedAtMs, createdAt }: FileMetadataRow): number =>
  announcedAtMs ?? +createdAt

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
