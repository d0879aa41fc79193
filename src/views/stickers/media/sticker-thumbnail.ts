import { readThumbnail } from '@/media/pictures/read-thumbnail'
import { STICKER_MAX_SIDE } from '@/protocol/events/sticker-packs'
import { base64ToUint8Array } from '@/protocol/encoding'
import { svgPictureUrl } from './svg-picture-url'

/**
 * Returns the URL of a sticker's thumbnail for an image element, or undefined if it is none or is
 * unsafe to draw. `base64` is SVG for the format "svg", and otherwise a picture.
 */
export function stickerThumbnailUrl(
  base64: string | undefined,
  format?: string,
): string | undefined {
  if (!base64) return undefined
  try {
    if (format === 'svg') return svgPictureUrl(new TextDecoder().decode(base64ToUint8Array(base64)))
    // The size is in the first 30 bytes. A picture of a few bytes can decode to gigabytes.
    const side = largestWebpSide(atob(base64.slice(0, 40)))
    if (!side) return readThumbnail(base64)?.url
    return side <= STICKER_MAX_SIDE ? `data:image/webp;base64,${base64}` : undefined
  } catch {
    return undefined
  }
}

/** Returns 0 if the bytes are not the start of a WebP picture. */
function largestWebpSide(bytes: string): number {
  if (!/^RIFF[^]{4}WEBP/.test(bytes)) return 0
  const read = (at: number, length: number): number =>
    Array.from({ length }, (_, index) => bytes.charCodeAt(at + index) * 0x100 ** index).reduce(
      (sum, byte) => sum + byte,
      0,
    )
  switch (bytes.slice(12, 16)) {
    case 'VP8X':
      return 1 + Math.max(read(24, 3), read(27, 3))
    case 'VP8L':
      return 1 + Math.max(read(21, 2) & 0x3fff, (read(21, 4) >>> 14) & 0x3fff)
    case 'VP8 ':
      return Math.max(read(26, 2), read(28, 2)) & 0x3fff
    default:
      return 0
  }
}
