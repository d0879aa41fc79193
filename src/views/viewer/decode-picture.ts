/**
 * A larger picture takes gigabytes, and holds up the page for seconds when it is painted or removed. A
 * file of a few kilobytes can declare such a size.
 */
const MAX_PIXELS = 128_000_000

/** Waits until an image element is loaded and decoded. Rejects if it is broken or too large. */
export async function decodePicture(image: HTMLImageElement): Promise<void> {
  if (!image.complete)
    await new Promise((resolve) => {
      image.addEventListener('load', resolve, { once: true })
      image.addEventListener('error', resolve, { once: true })
    })
  const { naturalWidth, naturalHeight } = image
  if (naturalWidth * naturalHeight > MAX_PIXELS)
    throw new Error(`Too large: ${naturalWidth} × ${naturalHeight} pixels`)
  await image.decode()
}
