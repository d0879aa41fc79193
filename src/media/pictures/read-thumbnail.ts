import type { Size } from '@/files/describe/probes/drawing'

export interface Thumbnail extends Size {
  /** A `data:` URL. Use it only as the source of an image element. */
  url: string
}

const MAX_SIDE = 1280
const BASE64 = /^[A-Za-z\d+/]+={0,2}$/
const PNG_START = '\x89PNG\r\n\x1a\n\0\0\0\rIHDR'

/**
 * Checks the thumbnail that a file's sender supplied. Returns undefined unless it is a small JPEG or
 * PNG in base64. The size comes from the header, because a few bytes can decode to gigabytes.
 */
export function readThumbnail(base64: string | undefined): Thumbnail | undefined {
  const bytes = decode(base64)
  const size = bytes.startsWith(PNG_START) ? pngSize(bytes) : jpegSize(bytes)
  if (!size || ![size.width, size.height].every((side) => side > 0 && side <= MAX_SIDE))
    return undefined
  return { ...size, url: `data:image/jpeg;base64,${base64}` }
}

function decode(base64 = ''): string {
  try {
    return BASE64.test(base64) ? atob(base64) : ''
  } catch {
    return ''
  }
}

const uint16 = (bytes: string, at: number): number =>
  bytes.charCodeAt(at) * 0x100 + bytes.charCodeAt(at + 1)

const uint32 = (bytes: string, at: number): number =>
  uint16(bytes, at) * 0x10000 + uint16(bytes, at + 2)

const pngSize = (bytes: string): Size => ({ width: uint32(bytes, 16), height: uint32(bytes, 20) })

/** Gives up at anything unusual before the frame header, where a decoder might read another size. */
function jpegSize(bytes: string): Size | undefined {
  if (uint16(bytes, 0) !== 0xffd8) return undefined
  for (let at = 2; at < bytes.length; at += 2 + uint16(bytes, at + 2)) {
    const marker = uint16(bytes, at)
    if (marker >= 0xffc0 && marker <= 0xffc2)
      return { width: uint16(bytes, at + 7), height: uint16(bytes, at + 5) }
    const isTable = marker === 0xffc4 || marker === 0xffdb || marker === 0xffdd
    const isMetadata = (marker >= 0xffe0 && marker <= 0xffef) || marker === 0xfffe
    if (!isTable && !isMetadata) return undefined
  }
  return undefined
}
