import { ConcurrencyLimiter } from '@/base/limiter'
import { createCanvas, loadImageFile } from '@/platform/canvas'
import { uint8ArrayToBase64 } from '@/protocol/encoding'
import type { SqueezedSticker } from '../service/sticker-pack-service'

const STICKER_SIDE = 512
const THUMBNAIL_SIDE = 64
const TARGET_BYTES = 256 * 1024
const QUALITIES = [0.85, 0.75, 0.65, 0.55]
const THUMBNAIL_QUALITY = 0.8

interface Size {
  width: number
  height: number
}

/** Large photos take about 50 MB each while they are decoded. */
const conversions = new ConcurrencyLimiter(3)

/** Turns a picture into a sticker. Rejects if the picture cannot be read. */
export const stickerFromImage = (file: Blob): Promise<SqueezedSticker> =>
  conversions.run(() => squeeze(file))

async function squeeze(file: Blob): Promise<SqueezedSticker> {
  // Decodes outside the page's thread, and turns photos upright. It does not know SVG.
  const image = await createImageBitmap(file).catch(() => loadImageFile(file))
  const size = fitWithin(image, STICKER_SIDE)
  const sticker = draw(image, size)
  if (image instanceof ImageBitmap) image.close()
  let webpBlob = await encode(sticker, QUALITIES[0])
  for (const quality of QUALITIES.slice(1)) {
    if (webpBlob.size <= TARGET_BYTES) break
    webpBlob = await encode(sticker, quality)
  }
  const thumbnail = draw(sticker, fitWithin(size, THUMBNAIL_SIDE))
  const thumb = await encode(thumbnail, THUMBNAIL_QUALITY)
  const thumbBase64 = uint8ArrayToBase64(new Uint8Array(await thumb.arrayBuffer()))
  return { webpBlob, thumbBase64, ...size }
}

/** Scales a size down to fit a square. A thin strip keeps at least one pixel. */
export function fitWithin({ width, height }: Size, side: number): Size {
  const scale = Math.min(1, side / width, side / height)
  const fit = (length: number) => Math.max(1, Math.round(length * scale))
  return { width: fit(width), height: fit(height) }
}

function draw(source: CanvasImageSource, { width, height }: Size): HTMLCanvasElement {
  const context = createCanvas(width, height)
  context.drawImage(source, 0, 0, width, height)
  return context.canvas
}

const encode = (canvas: HTMLCanvasElement, quality: number | undefined): Promise<Blob> =>
  new Promise((resolve, reject) =>
    canvas.toBlob(
      (blob) => (blob ? resolve(blob) : reject(new Error('Canvas toBlob failed'))),
      'image/webp',
      quality,
    ),
  )
