import { RecentMap } from '@/base/recent-map'
import type { Size } from '@/files/describe/probes/drawing'
import { createCanvas } from '@/platform/canvas'

export const TRANSPARENCY_CACHE_SIZE = 500
export const TRANSPARENCY_SAMPLE_PX = 96

/** A picture's bytes, with their URL and the picture's natural size. */
export interface SizedImage extends Size {
  url: string
  blob: Blob
}

const results = new RecentMap<string, boolean>(TRANSPARENCY_CACHE_SIZE)

export const cachedTransparency = (url: string): boolean | undefined => results.get(url)

export const rememberTransparency = (url: string, isTransparent: boolean): void =>
  void results.set(url, isTransparent)

export const mayHaveTransparency = (fileName: string): boolean => !/(^|\.)jpe?g$/i.test(fileName)

export const hasTransparentPixel = (rgba: Uint8ClampedArray): boolean =>
  rgba.some((value, index) => index % 4 === 3 && value < 255)

/** Like `measureImageTransparency`, with the result cached by the picture's URL. */
export async function checkImageTransparency(image: SizedImage, name: string): Promise<boolean> {
  const cached = cachedTransparency(image.url)
  if (cached !== undefined) return cached
  const isTransparent = await measureImageTransparency(image, name)
  rememberTransparency(image.url, isTransparent)
  return isTransparent
}

/** Whether a small sample of a picture has transparent pixels. False if it cannot be decoded. */
export async function measureImageTransparency(
  { blob, width, height }: SizedImage,
  fileName: string,
): Promise<boolean> {
  if (!mayHaveTransparency(fileName)) return false
  const scale = Math.min(1, TRANSPARENCY_SAMPLE_PX / Math.max(width, height))
  const resizeWidth = Math.max(1, Math.round(width * scale))
  const resizeHeight = Math.max(1, Math.round(height * scale))
  try {
    // Drawing the image element instead would decode it on the main thread.
    const sample = await createImageBitmap(blob, { resizeWidth, resizeHeight })
    const context = createCanvas(resizeWidth, resizeHeight)
    context.drawImage(sample, 0, 0)
    sample.close()
    return hasTransparentPixel(context.getImageData(0, 0, resizeWidth, resizeHeight).data)
  } catch {
    return false
  }
}
