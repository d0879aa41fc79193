import type { ChunkChatsRow, FileMetadataRow } from '@/storage/schema'
import type { FileServiceDeps } from './deps'
import { STICKER_NAME } from './file-rows'

type Deps = Pick<FileServiceDeps, 'db' | 'getMyDid' | 'mayRead'>

/**
 * Returns those of the chunks that we may pass on as parts of this file, in its chat. If we have them
 * from another chat, whoever announced the file here must be able to read that one too. Otherwise a
 * removed member, who still knows a file's description, could announce it elsewhere and fetch it.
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
  const readable = new Set<string>()
  for (const source of new Set(foreign.flatMap(({ chats }) => chats)))
    if (await deps.mayRead(senderDid, source)) readable.add(source)
  const isSticker = await stickerTest(deps, file)
  const isShared = (row: ChunkChatsRow) =>
    row.chats.some((source) => readable.has(source)) || isSticker(row)

  // Recorded, because the sender may leave the other chat later.
  const shared = foreign.filter(isShared).map((row) => ({ ...row, chats: [...row.chats, chatId] }))
  await chunkChats.bulkPut(shared)
  const refused = new Set(foreign.map(({ hash }) => hash))
  for (const { hash } of shared) refused.delete(hash)
  return chunks.filter((hash) => !refused.has(hash))
}

/** Bounds the rows to read, because anybody can announce any number of files under one root hash. */
const MAX_COPIES = 50

/** Recognises the chunks of stickers. Whoever gets a sticker may open its pack and pass it on. */
async function stickerTest(
  { db }: Deps,
  { hash: rootHash }: FileMetadataRow,
): Promise<(row: ChunkChatsRow) => boolean> {
  const copies = await db.fileMetadata.where({ hash: rootHash }).limit(MAX_COPIES).toArray()
  const stickers = copies.filter(({ name }) => name.startsWith(STICKER_NAME))
  return ({ hash, chats }) =>
    stickers.some(({ chatId, chunks }) => chats.includes(chatId) && chunks.includes(hash))
}
