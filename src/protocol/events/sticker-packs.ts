// Sticker packs on the wire: the manifest that a pack's creator publishes in the pack's chat, and the
// invite that travels with each sticker, so that its receiver can get the pack.

import { isNonEmptyString, omitNullish } from '@/base/values'
import { isRecord } from '../encoding'
import type { StickerMeta } from '../types'
import { type FileBody, readFileDescriptor } from './file-events'

export const STICKER_FORMATS = ['webp', 'lottie', 'svg', 'webm'] as const
export type StickerFormat = (typeof STICKER_FORMATS)[number]

export const isStickerFormat = (value: unknown): value is StickerFormat =>
  STICKER_FORMATS.some((format) => format === value)

/** Larger stickers are neither downloaded unasked nor painted. */
export const STICKER_MAX_BYTES = 4 * 1024 * 1024
/** The longest side of a sticker, in pixels. */
export const STICKER_MAX_SIDE = 2048

/** The rest of a larger pack is ignored, because all stickers of a pack are drawn together. */
export const PACK_MAX_STICKERS = 500

/** One sticker of a pack. The fields of `FileBody` are missing while its file is unknown here. */
export interface StickerDefinition extends Partial<FileBody> {
  id: string
  /** The id of the sticker's file in the pack's chat. */
  fileId: string
  emoji?: string
  /** Search words. */
  tags?: string[]
  /** A thumbnail as base64: SVG for the format "svg", otherwise WebP. Can be empty. */
  thumb: string
  /** Width and height in pixels, or 0 if unknown. */
  w: number
  h: number
  format: StickerFormat
  /** Hashes of the file's chunks. Empty while the file is unknown here. */
  chunks: string[]
  /** In bytes. */
  size: number
}

export interface StickerPackManifest {
  name: string
  /** The first sticker's thumbnail, or an empty string. */
  icon: string
  stickers: StickerDefinition[]
}

/** What somebody needs to join a pack's chat and to use the pack. */
export interface PackInvite {
  chatId: string
  /** The current content key of the pack's chat. */
  key: string
  metaKey?: string
  /** The slug of the pool. */
  pool: string
  poolKey: string
  /** Not signed by the pack's creator, so it only serves until her manifest arrives. */
  content?: StickerPackManifest
}

const isText = (value: unknown): value is string => typeof value === 'string'
const isBase64 = (value: unknown): value is string =>
  isText(value) && /^[A-Za-z\d+/]*={0,2}$/.test(value)
/** Thumbnails are 64 pixels wide. They are kept in rows and copied into each message. */
const MAX_THUMB_CHARS = 64 * 1024
const MAX_NAME_CHARS = 200

const MAX_EMOJI_CHARS = 64
const MAX_TAGS = 100

const readTags = (value: unknown): string[] | undefined =>
  Array.isArray(value)
    ? value
        .slice(0, MAX_TAGS)
        .filter(isNonEmptyString)
        .filter((tag) => tag.length <= MAX_NAME_CHARS)
    : undefined
/** Returns undefined for a longer text, since packs are kept in rows and copied into each message. */
export const readStickerEmoji = (value: unknown): string | undefined =>
  isNonEmptyString(value) && value.length <= MAX_EMOJI_CHARS ? value : undefined
const readThumb = (value: unknown): string =>
  isBase64(value) && value.length <= MAX_THUMB_CHARS ? value : ''
const readSide = (value: unknown): number =>
  typeof value === 'number' && value >= 0 && value <= STICKER_MAX_SIDE ? value : 0

export const fitsStickerLimits = ({
  size,
  w = 0,
  h = 0,
}: {
  size: number
  w?: number
  h?: number
}): boolean => size <= STICKER_MAX_BYTES && Math.max(w, h) <= STICKER_MAX_SIDE

// ── The manifest ──

/** Returns the manifest without the files' keys, which members have from the files' announcements. */
export const writeStickerManifest = ({ name, icon, stickers }: StickerPackManifest) => ({
  name,
  icon,
  stickers: stickers.map(({ id, fileId, emoji, tags, thumb, w, h, format, chunks, size }) => ({
    id,
    fileId,
    thumb,
    w,
    h,
    format,
    chunks,
    size,
    ...omitNullish({ emoji, tags }),
  })),
})

/** Returns undefined if the value is no manifest. Unsound stickers are left out. */
export function readStickerManifest(
  value: unknown,
  fileMetadata: unknown = [],
): StickerPackManifest | undefined {
  if (!isRecord(value) || !isNonEmptyString(value.name) || !Array.isArray(value.stickers))
    return undefined
  const files = new Map(
    (Array.isArray(fileMetadata) ? fileMetadata : []).flatMap((file: unknown) =>
      isRecord(file) ? [[file.fileId, file] as const] : [],
    ),
  )
  const stickers = new Map<string, StickerDefinition>()
  for (const each of value.stickers) {
    if (stickers.size === PACK_MAX_STICKERS) break
    const sticker = readSticker(each, files)
    if (sticker && !stickers.has(sticker.id)) stickers.set(sticker.id, sticker)
  }
  return {
    name: value.name.slice(0, MAX_NAME_CHARS),
    icon: readThumb(value.icon),
    stickers: [...stickers.values()],
  }
}

function readSticker(
  value: unknown,
  files: ReadonlyMap<unknown, Record<string, unknown>>,
): StickerDefinition | undefined {
  if (!isRecord(value) || !isNonEmptyString(value.id)) return undefined
  const { id, fileId, emoji, tags, thumb, w, h, format, chunks, size } = value
  const file = readFileDescriptor({ chunks, size, w, h, ...files.get(fileId), id: fileId })
  if (!file || !fitsStickerLimits(file)) return undefined
  const { ek, iv, hash, chunkSize } = file
  return {
    id,
    fileId: file.id,
    thumb: readThumb(thumb),
    w: readSide(w),
    h: readSide(h),
    format: isStickerFormat(format) ? format : 'webp',
    chunks: file.chunks,
    size: file.size,
    ...(ek && { ek, iv, hash, chunkSize }),
    ...omitNullish({ emoji: readStickerEmoji(emoji), tags: readTags(tags) }),
  }
}

// ── The invite ──

export function writePackInvite({ content, ...access }: PackInvite): Record<string, unknown> {
  if (!content) return access
  const fileMetadata = content.stickers.flatMap(
    ({ fileId, chunks, chunkSize, ek, iv, hash, size }) =>
      ek && iv && hash && chunkSize && chunks.length
        ? [{ fileId, chunks, chunkSize, ek, iv, hash, size }]
        : [],
  )
  return {
    ...access,
    manifest: writeStickerManifest(content),
    ...(fileMetadata.length && { fileMetadata }),
  }
}

/** Returns the invite of a sticker's pack, or undefined if it has none or it is for another chat. */
export function readPackInvite({ pk, pi }: Pick<StickerMeta, 'pk' | 'pi'>): PackInvite | undefined {
  if (!pi || pi.chatId !== pk) return undefined
  const { key, metaKey, pool, poolKey, manifest, fileMetadata } = pi
  if (![key, pool, poolKey].every(isNonEmptyString)) return undefined
  return {
    chatId: pk,
    key: key as string, // checked above
    pool: pool as string,
    poolKey: poolKey as string,
    ...omitNullish({
      metaKey: isNonEmptyString(metaKey) ? metaKey : undefined,
      content: readStickerManifest(manifest, fileMetadata),
    }),
  }
}
