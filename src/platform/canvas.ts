export const loadImage = (url: string): Promise<HTMLImageElement> =>
  new Promise((resolve, reject) => {
    const image = new Image()
    image.onload = () => resolve(image)
    image.onerror = () => reject(new Error('Failed to load image'))
    image.src = url
  })

export const loadImageFile = async (file: Blob): Promise<HTMLImageElement> =>
  loadImage(await readFileAsDataUrl(file))

const readFileAsDataUrl = (file: Blob): Promise<string> =>
  new Promise((resolve, reject) => {
    const reader = new FileReader()
    // readAsDataURL always produces a string.
    reader.onload = () => resolve(reader.result as string)
    reader.onerror = () => reject(new Error('Failed to read file'))
    reader.readAsDataURL(file)
  })

/** Creates a canvas and returns its 2D context. */
export function createCanvas(width: number, height: number): CanvasRenderingContext2D {
  const canvas = Object.assign(document.createElement('canvas'), { width, height })
  const context = canvas.getContext('2d')
  if (!context) throw new Error('Canvas 2D context unavailable')
  context.imageSmoothingQuality = 'high'
  return context
}

/**
 * Draws the central square of an image, scaled to `side` pixels if that is given. The background
 * is white, because JPEG would turn transparent pixels black.
 */
export function cropSquare(
  image: HTMLImageElement | HTMLCanvasElement,
  side = Math.min(image.width, image.height),
): HTMLCanvasElement {
  const { width, height } = image
  const cut = Math.min(width, height)
  const context = createCanvas(side, side)
  context.fillStyle = 'white'
  context.fillRect(0, 0, side, side)
  context.drawImage(image, (width - cut) / 2, (height - cut) / 2, cut, cut, 0, 0, side, side)
  return context.canvas
}
