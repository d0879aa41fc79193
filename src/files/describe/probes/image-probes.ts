/*
 * Measures an image, or makes a base64 JPEG thumbnail of it, with the browser's own decoder. Both
 * exports load the picture inside `probe`, so a failed or slow load gives undefined.
 */
import { drawFitted, encodeThumbnail, type Size, THUMB_MAX_SIDE } from './drawing'
import { failureOf, type MediaSource, nextEvent, probe } from './probe'

export interface Thumbnail extends Size {
  /** A JPEG in base64. */
  data: string
}

export const generateThumbnail = (source: MediaSource, maxSide = THUMB_MAX_SIDE) =>
  probe(source, async (url): Promise<Thumbnail> => {
    const image = await loadImage(url)
    const drawing = drawFitted(image, naturalSizeOf(image), maxSide)
    const { width, height } = drawing.canvas
    return { data: encodeThumbnail(drawing), width, height }
  })

export const imageSize = (source: MediaSource) =>
  probe(source, async (url) => naturalSizeOf(await loadImage(url)))

async function loadImage(url: string): Promise<HTMLImageElement> {
  const image = new Image()
  image.src = url
  // Neither event has a time limit here; if both stay away, the limit in `probe` ends the wait.
  await Promise.race([nextEvent(image, 'load'), failureOf(image)])
  return image
}

const naturalSizeOf = (image: HTMLImageElement): Size => ({
  width: image.naturalWidth,
  height: image.naturalHeight,
})
