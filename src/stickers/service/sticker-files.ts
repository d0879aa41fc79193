import { rowFromDescriptor } from '@/files/service/file-rows'
import { fitsStickerLimits, type StickerDefinition } from '@/protocol/events/sticker-packs'
import type { FileMetadataRow, StickerPackRow } from '@/storage/schema'
import type { StickerPackDeps } from './deps'

export const STICKER_FILE_TYPES = {
  webp: { extension: 'webp', mime: 'image/webp' },
  webm: { extension: 'webm', mime: 'video/webm' },
  lottie: { extension: 'json', mime: 'application/json' },
  svg: { extension: 'svg', mime: 'image/svg+xml' },
} as const

type Pack = Pick<StickerPackRow, 'packChatId' | 'stickers'>

/**
 * Writes a file row for each sticker whose file can be fetched but has not been announced here. The
 * announcement replaces it.
 */
export async function ensureStickerFileMetadata(
  { db }: Pick<StickerPackDeps, 'db'>,
  packs: readonly Pack[],
): Promise<void> {
  const rows = packs.flatMap(({ packChatId, stickers }) =>
    stickers.flatMap((sticker) => fileRowOf(packChatId, sticker) ?? []),
  )
  if (!rows.length) return
  await db.transaction('rw', db.fileMetadata, async () => {
    const known = await db.fileMetadata.bulkGet(rows.map(({ id }) => id))
    await db.fileMetadata.bulkPut(rows.filter((_, at) => !known[at]))
  })
}

function fileRowOf(
  packChatId: string,
  { id, fileId, format, size, chunks, chunkSize, ek, iv, hash, thumb, w, h }: StickerDefinition,
): FileMetadataRow | undefined {
  if (!ek || !iv || !hash || !chunkSize || !chunks.length) return undefined
  const { extension, mime } = STICKER_FILE_TYPES[format]
  const body = { size, chunks, chunkSize, ek, iv, hash }
  const file = { id: fileId, name: `${id}.${extension}`, mime, ...body, thumb, w, h }
  return rowFromDescriptor(file, packChatId, '')
}

/** The rest of a very large pack is downloaded as it comes into view. */
const FETCH_BUDGET = 64 * 1024 * 1024

/** Downloads the stickers that are not stored yet, one after another. */
export async function prefetchPackStickers(
  { db, fetchFile }: Pick<StickerPackDeps, 'db' | 'fetchFile'>,
  packs: readonly Pack[],
): Promise<void> {
  const hashes = packs.flatMap(({ stickers }) => stickers.flatMap(({ chunks }) => chunks))
  const held = new Set(await db.fileChunks.filterAvailable(hashes))
  for (const { packChatId, stickers } of packs) {
    let budget = FETCH_BUDGET
    const missing = stickers.filter(({ chunks }) => !chunks.every((hash) => held.has(hash)))
    const files = await db.fileMetadata.bulkGet(missing.map(({ fileId }) => fileId))
    for (const file of files) {
      if (file?.chatId !== packChatId || !fitsStickerLimits(file)) continue
      budget -= file.size
      if (budget < 0) break
      // A sticker that nobody can deliver now is fetched when it is looked at.
      await fetchFile(file.id, packChatId).catch(() => {})
    }
  }
}
