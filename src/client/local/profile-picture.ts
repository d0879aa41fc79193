/** Width and height of a profile picture, in pixels. */
export const PROFILE_PICTURE_SIDE = 512
export const PROFILE_PICTURE_QUALITY = 0.8
const LOWER_QUALITY = 0.6
/** Maximum length of a profile picture, in base64 characters. */
export const PROFILE_PICTURE_MAX_CHARS = 100_000

export type PictureCheck = { valid: true } | { valid: false; error: string }

/**
 * Checks that a string is acceptable as a profile picture: base64 without a `data:` prefix, within
 * the size limit.
 */
export function checkProfileImage(text: string | null | undefined): PictureCheck {
  const error = findPictureError(text)
  return error === undefined ? { valid: true } : { valid: false, error }
}

function findPictureError(text: string | null | undefined): string | undefined {
  if (!text) return 'Картинка пуста'
  if (text.startsWith('data:')) return 'Ждали base64 без приставки data:'
  if (text.length > PROFILE_PICTURE_MAX_CHARS)
    return `Картинка больше предела: ${text.length} байт при пределе ${PROFILE_PICTURE_MAX_CHARS}`
  if (!/^[A-Za-z\d+/=]*$/.test(text)) return 'Ждали base64 сжатого JPEG, строка им не является'
  return undefined
}

/**
 * Crops an image file to its central square and returns it as a base64 JPEG without a `data:`
 * prefix.
 */
export async function profilePictureFromFile(file: Blob): Promise<string> {
  const canvas = squareCropBitmap(await loadImageElement(await readFileAsDataUrl(file)))
  const picture = jpegOf(canvas, PROFILE_PICTURE_QUALITY)
  return picture.length > PROFILE_PICTURE_MAX_CHARS ? jpegOf(canvas, LOWER_QUALITY) : picture
}

const jpegOf = (canvas: HTMLCanvasElement, quality: number): string => {
  const url = canvas.toDataURL('image/jpeg', quality)
  return url.slice(url.indexOf(',') + 1)
}

const readFileAsDataUrl = (file: Blob): Promise<string> =>
  new Promise((resolve, reject) => {
    const reader = new FileReader()
    // readAsDataURL always produces a string.
    reader.onload = () => resolve(reader.result as string)
    reader.onerror = () => reject(new Error('Failed to read file'))
    reader.readAsDataURL(file)
  })

const loadImageElement = (url: string): Promise<HTMLImageElement> =>
  new Promise((resolve, reject) => {
    const image = new Image()
    image.onload = () => resolve(image)
    image.onerror = () => reject(new Error('Failed to load image'))
    image.src = url
  })

function squareCropBitmap(image: HTMLImageElement): HTMLCanvasElement {
  const canvas = document.createElement('canvas')
  canvas.width = canvas.height = PROFILE_PICTURE_SIDE
  const context = canvas.getContext('2d')
  if (!context) throw new Error('Canvas 2D context unavailable')
  const { width, height } = image
  const side = Math.min(width, height)
  const [left, top] = [(width - side) / 2, (height - side) / 2]
  context.drawImage(image, left, top, side, side, 0, 0, PROFILE_PICTURE_SIDE, PROFILE_PICTURE_SIDE)
  return canvas
}
