export const THUMB_MAX_SIDE = 320
export const POSTER_MAX_SIDE = 1280
export const POSTER_JPEG_QUALITY = 0.82
const THUMB_JPEG_QUALITY = 0.8

export interface Size {
  width: number
  height: number
}

/** The pictures that are made of one video frame. */
export interface PosterPictures {
  /** A JPEG in base64. */
  thumb: string
  /** Absent if it would be no larger than the thumbnail. */
  cover?: Blob
  coverWidth?: number
  coverHeight?: number
}

/** Draws an image so that no side exceeds `maxSide`. It is never enlarged. */
export function drawFitted(
  image: CanvasImageSource,
  { width, height }: Size,
  maxSide: number,
): CanvasRenderingContext2D {
  const scale = Math.min(1, maxSide / width, maxSide / height)
  const canvas = document.createElement('canvas')
  canvas.width = Math.max(1, Math.round(width * scale))
  canvas.height = Math.max(1, Math.round(height * scale))
  const drawing = canvas.getContext('2d')
  if (!drawing) throw new Error('The canvas has no 2D context')
  drawing.imageSmoothingQuality = 'high'
  drawing.drawImage(image, 0, 0, canvas.width, canvas.height)
  return drawing
}

/** A frame that has not been decoded yet is drawn as black or transparent. */
export function isBlackFrame(drawing: CanvasRenderingContext2D): boolean {
  try {
    const { data } = drawing.getImageData(0, 0, drawing.canvas.width, drawing.canvas.height)
    return data.every((value, index) => value === 0 || index % 4 === 3)
  } catch {
    return false
  }
}

/** Returns the drawing as a JPEG in base64. */
export const encodeThumbnail = (drawing: CanvasRenderingContext2D): string =>
  onWhite(drawing).toDataURL('image/jpeg', THUMB_JPEG_QUALITY).split(',')[1]!

export async function drawPoster(frame: CanvasImageSource, size: Size): Promise<PosterPictures> {
  const thumb = encodeThumbnail(drawFitted(frame, size, THUMB_MAX_SIDE))
  if (Math.max(size.width, size.height) <= THUMB_MAX_SIDE) return { thumb }
  const canvas = onWhite(drawFitted(frame, size, POSTER_MAX_SIDE))
  const cover = await new Promise<Blob | null>((resolve) =>
    canvas.toBlob(resolve, 'image/jpeg', POSTER_JPEG_QUALITY),
  )
  return { thumb, ...(cover && { cover, coverWidth: canvas.width, coverHeight: canvas.height }) }
}

/** JPEG has no transparency, and would turn transparent pixels black. */
function onWhite(drawing: CanvasRenderingContext2D): HTMLCanvasElement {
  const { canvas } = drawing
  drawing.globalCompositeOperation = 'destination-over'
  drawing.fillStyle = 'white'
  drawing.fillRect(0, 0, canvas.width, canvas.height)
  return canvas
}
