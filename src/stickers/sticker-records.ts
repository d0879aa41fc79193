import { omitNullish } from '@/base/values'
import { isRecord } from '@/protocol/encoding'
import {
  isStickerFormat,
  readStickerEmoji,
  type StickerDefinition,
  type StickerFormat,
} from '@/protocol/events/sticker-packs'
import type { RecordWriter } from './service/deps'

/**
 * The collection in a pack's chat that holds one record for each sticker, keyed by the sticker's file
 * id. Only the pack's creator writes it.
 */
export const STICKERS_COLLECTION = 'stickers'

export interface StickerRecordState {
  /** The sticker's position in the pack. */
  order: number
  emoji?: string
  w?: number
  h?: number
  format?: StickerFormat
  /** In bytes. */
  size?: number
}

export const stickerRecordState = (
  { emoji, w, h, format }: Pick<StickerDefinition, 'emoji' | 'format' | 'h' | 'w'>,
  index: number,
) => ({
  or: index,
  ...(emoji && { em: emoji }),
  ...(w && { w }),
  ...(h && { h }),
  ...(format && { fm: format }),
})

export function readStickerRecord(state: unknown): StickerRecordState {
  const { or, em, w, h, fm, sz } = isRecord(state) ? state : {}
  const numberOf = (value: unknown) =>
    typeof value === 'number' && Number.isFinite(value) ? value : undefined
  return {
    order: numberOf(or) ?? 0,
    ...omitNullish({
      emoji: readStickerEmoji(em),
      w: numberOf(w),
      h: numberOf(h),
      format: isStickerFormat(fm) ? fm : undefined,
      size: numberOf(sz),
    }),
  }
}

/** Writes a record for each sticker, and removes those of the files that are no longer listed. */
export async function writeStickerRecords(
  writer: RecordWriter,
  chatId: string,
  stickers: readonly StickerDefinition[],
  removedFileIds: readonly string[] = [],
): Promise<void> {
  await writer.declare(chatId, STICKERS_COLLECTION, 'Стикеры')
  for (const [index, sticker] of stickers.entries()) {
    const { fileId } = sticker
    await writer.write(chatId, STICKERS_COLLECTION, fileId, {
      t: { y: 'file', i: fileId },
      s: stickerRecordState(sticker, index),
    })
  }
  const listed = new Set(stickers.map(({ fileId }) => fileId))
  for (const fileId of removedFileIds)
    if (!listed.has(fileId)) await writer.write(chatId, STICKERS_COLLECTION, fileId, {})
  await writer.flush()
}
