import { omitNullish } from '@/base/values'
import {
  fitsStickerLimits,
  PACK_MAX_STICKERS,
  STICKER_MAX_SIDE,
  type StickerDefinition,
} from '@/protocol/events/sticker-packs'
import type { FileMetadataRow, StickerPackRow } from '@/storage/schema'
import { setPackChats } from '../pack-chats'
import { readStickerRecord } from '../sticker-records'
import type { StickerPackDeps, StickerRecord } from './deps'
import type { InstalledPack, StickerLookup } from './types'

export async function getInstalledPacks(deps: StickerPackDeps): Promise<InstalledPack[]> {
  const rows = deps.installedPacks
    ? await deps.installedPacks()
    : await deps.db.stickerPacks.orderBy('installedAt').toArray()
  setPackChats(rows.map(({ packChatId }) => packChatId))
  return withCollection(deps, rows)
}

export async function getPack(
  deps: StickerPackDeps,
  packChatId: string,
): Promise<InstalledPack | undefined> {
  const row =
    (await deps.db.stickerPacks.get(packChatId)) ??
    (await deps.installedPacks?.())?.find((pack) => pack.packChatId === packChatId)
  return row && (await withCollection(deps, [row]))[0]
}

export async function findSticker(
  deps: StickerPackDeps,
  packChatId: string,
  stickerId: string,
): Promise<StickerLookup> {
  const pack = await getPack(deps, packChatId)
  if (!pack) return { ok: false, code: 'pack-missing', known: [] }
  const def = pack.stickers.find(({ id }) => id === stickerId)
  const known = pack.stickers.map(({ id }) => id)
  return def ? { ok: true, def } : { ok: false, code: 'sticker-missing', known }
}

/** Finds stickers by their exact emoji, or by a part of one of their search words. */
export async function searchStickers(
  deps: StickerPackDeps,
  text: string,
): Promise<(StickerDefinition & { packChatId: string })[]> {
  const word = text.toLowerCase()
  const matches = ({ emoji, tags = [] }: StickerDefinition) =>
    emoji === text || tags.some((tag) => tag.toLowerCase().includes(word))
  return (await getInstalledPacks(deps)).flatMap(({ packChatId, stickers }) =>
    stickers.filter(matches).map((sticker) => ({ ...sticker, packChatId })),
  )
}

/**
 * Lists each pack's stickers as its creator's records say. They are newer than the pack's row when an
 * edit's manifest is still on its way. All packs are read at once.
 */
async function withCollection(
  deps: StickerPackDeps,
  rows: readonly StickerPackRow[],
): Promise<InstalledPack[]> {
  if (!deps.collectionStickers || !rows.length) return [...rows]
  const places = await Promise.all(
    rows.map(async ({ packChatId: chatId, creatorDid }) => ({
      chatId,
      owner: creatorDid || ((await deps.packChatFacts(chatId)).creatorDid ?? ''),
    })),
  )
  const records = await deps.collectionStickers(places)
  const fileIds = records.flatMap((values) => values.map(({ key }) => key))
  const files = new Map<string, FileMetadataRow>()
  for (const file of await deps.db.fileMetadata.bulkGet(fileIds)) if (file) files.set(file.id, file)
  return rows.map((row, at) => {
    const values = records[at] ?? []
    return values.length
      ? stickerListFromRecords(row, values, files, Boolean(deps.filesAtNode))
      : row
  })
}

function stickerListFromRecords(
  row: StickerPackRow,
  records: readonly StickerRecord[],
  files: ReadonlyMap<string, FileMetadataRow>,
  filesAtNode: boolean,
): InstalledPack {
  const stored = new Map(row.stickers.map((sticker) => [sticker.fileId, sticker]))
  const stickers: StickerDefinition[] = []
  let awaitingStickers = 0
  const inOrder = records
    .map(({ key, state }) => ({ fileId: key, record: readStickerRecord(state) }))
    .sort((a, b) => a.record.order - b.record.order)
    .slice(0, PACK_MAX_STICKERS)
  for (const { fileId, record } of inOrder) {
    const known = stored.get(fileId)
    const file = files.get(fileId)
    // A hostile pack can list any file. If it listed one of another chat, everybody who gets a
    // sticker would also get the key of that file.
    if (file && (file.chatId !== row.packChatId || file.isDeleted)) continue
    const body = [file, known].find(
      (each) => each?.chunks.length && each.ek && each.iv && each.hash,
    )
    if (!body && !filesAtNode) {
      awaitingStickers++
      continue
    }
    const side = (...sizes: (number | undefined)[]) =>
      Math.min(Math.max(sizes.find((size) => size !== undefined) ?? 0, 0), STICKER_MAX_SIDE)
    const sticker: StickerDefinition = {
      id: known?.id ?? fileId,
      fileId,
      // A file's own thumbnail is a JPEG, which has no transparency.
      thumb: known?.thumb || file?.thumb || '',
      w: side(record.w, file?.width, known?.w),
      h: side(record.h, file?.height, known?.h),
      format: record.format ?? known?.format ?? 'webp',
      ...omitNullish({ emoji: record.emoji ?? known?.emoji, tags: known?.tags }),
      ...(body ? fileBodyOf(body) : { chunks: [], size: record.size ?? known?.size ?? 0 }),
    }
    if (fitsStickerLimits(sticker)) stickers.push(sticker)
  }
  return { ...row, stickers, awaitingStickers }
}

/** Returns the part of a file's row, or of a known sticker, that is needed to fetch and read it. */
export const fileBodyOf = ({
  chunks,
  chunkSize,
  ek,
  iv,
  hash,
  size,
}: Pick<StickerDefinition, 'chunks' | 'chunkSize' | 'ek' | 'hash' | 'iv' | 'size'>) => ({
  chunks,
  size,
  ...(ek && { chunkSize: chunkSize || 65_536, ek, iv: iv ?? '', hash: hash ?? '' }),
})
