import { cropSquare } from '@/platform/canvas'

const FULL_SIZE_QUALITIES = [0.85, 0.75, 0.65, 0.55, 0.45, 0.35]
const REDUCED_QUALITIES = [0.7, 0.6, 0.5, 0.4, 0.3]
const SHRINK_FACTOR = 0.7
const SMALLEST_SIDE = 64

/** Returns the size in bytes of a base64 data URL's content. */
export const dataUrlBytes = (url: string): number =>
  Math.ceil(((url.length - url.indexOf(',') - 1) * 3) / 4)

/**
 * Encodes a square canvas as a JPEG data URL within `maxKiB`, lowering the quality first and then
 * the size. If nothing fits, returns the smallest attempt.
 */
export function squeezeJpeg(canvas: HTMLCanvasElement, maxKiB: number): string {
  let [square, qualities, url] = [canvas, FULL_SIZE_QUALITIES, '']
  for (;;) {
    for (const quality of qualities) {
      url = square.toDataURL('image/jpeg', quality)
      if (dataUrlBytes(url) <= maxKiB * 1024) return url
    }
    if (square.width <= SMALLEST_SIDE) return url
    square = cropSquare(square, Math.floor(square.width * SHRINK_FACTOR))
    qualities = REDUCED_QUALITIES
  }
}
