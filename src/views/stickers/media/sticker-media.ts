/*
 * Decides how a sticker's file may be drawn, or rejects it. The byte limit applies to each format,
 * and then the format picks the path: Lottie and SVG are read as text and cleaned or rebuilt,
 * while videos and other pictures are measured in pixels. A cleaned animation comes back as text
 * and a rebuilt SVG as a new URL, but a measured file keeps the URL that the caller passed in.
 */
import type { BlobLease } from '@/files/cache/media-blob-cache'
import { normalizeMime } from '@/files/describe/media-types'
import { loadImage } from '@/platform/canvas'
import { STICKER_MAX_BYTES, STICKER_MAX_SIDE } from '@/protocol/events/sticker-packs'
import { cleanAnimation } from '../animation/clean-animation'
import { svgPictureUrl } from './svg-picture-url'

/** What draws a sticker. Everything in it is safe to draw. */
export type StickerMedia =
  | { kind: 'picture' | 'video'; url: string }
  /** `source` is the JSON text of a vector animation. */
  | { kind: 'animation'; source: string }

/**
 * Holds promises, not results, so callers that arrive during a check share it. A rejection is kept
 * too, for as long as the blob lives.
 */
const read = new WeakMap<Blob, Promise<StickerMedia>>()

/** Checks a sticker's file, once for all places that show it. Rejects if it is unsafe to draw. */
export function readStickerMedia(
  { blob, url }: Pick<BlobLease, 'blob' | 'url'>,
  format: string | undefined,
): Promise<StickerMedia> {
  const media = read.get(blob) ?? check(blob, url, format)
  read.set(blob, media)
  return media
}

async function check(blob: Blob, url: string, format?: string): Promise<StickerMedia> {
  // Comes first, so an oversized file is neither read as text nor decoded.
  if (blob.size > STICKER_MAX_BYTES) throw new Error(`Too large: ${blob.size} bytes`)
  if (format === 'lottie') {
    return { kind: 'animation', source: await cleanAnimation(await blob.text()) }
  }
  if (format === 'svg' || normalizeMime(blob.type) === 'image/svg+xml') {
    const safe = svgPictureUrl(await blob.text())
    if (!safe) throw new Error('Not a picture that can be drawn safely')
    return { kind: 'picture', url: safe }
  }
  const kind = format === 'webm' ? 'video' : 'picture'
  const side = await (kind === 'video' ? largestVideoSide(url) : largestImageSide(url))
  if (side > STICKER_MAX_SIDE) throw new Error(`Too large: ${side} pixels`)
  return { kind, url }
}

/** Reads only the picture's header. */
async function largestImageSide(url: string): Promise<number> {
  const { naturalWidth, naturalHeight } = await loadImage(url)
  return Math.max(naturalWidth, naturalHeight)
}

const largestVideoSide = (url: string): Promise<number> =>
  new Promise((resolve, reject) => {
    const video = document.createElement('video')
    // Settles first, then unloads the element, so that it lets go of the file after success and
    // failure alike.
    const end = (settle: () => void) => () => {
      settle()
      video.removeAttribute('src')
      video.load()
    }
    video.preload = 'metadata'
    video.onloadedmetadata = end(() => resolve(Math.max(video.videoWidth, video.videoHeight)))
    video.onerror = end(() => reject(new Error('Not a video')))
    video.src = url
  })
