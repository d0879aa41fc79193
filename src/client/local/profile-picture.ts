import { cropSquare, loadImageFile } from '@/platform/canvas'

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
  const canvas = cropSquare(await loadImageFile(file), PROFILE_PICTURE_SIDE)
  const picture = jpegOf(canvas, PROFILE_PICTURE_QUALITY)
  return picture.length > PROFILE_PICTURE_MAX_CHARS ? jpegOf(canvas, LOWER_QUALITY) : picture
}

const jpegOf = (canvas: HTMLCanvasElement, quality: number): string => {
  const url = canvas.toDataURL('image/jpeg', quality)
  return url.slice(url.indexOf(',') + 1)
}
