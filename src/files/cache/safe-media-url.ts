// A file's sender chooses its type. An object URL has the app's origin, so a type that the browser
// renders as a document would run the sender's script with access to all keys and messages.

import { decodeTextBytes } from '@/text/charset'
import { normalizeMime, UNKNOWN_MIME } from '../describe/media-types'
import { isHeavySvg } from './is-heavy-svg'
import { svgImageUrl } from './svg-image-url'

const SVG_MIME = 'image/svg+xml'
const MAX_SVG_BYTES = 16 * 1024 * 1024
const PASSIVE_TYPE = /^(application\/pdf|(image|audio|video)\/(?!.*xml)[a-z\d][a-z\d.+-]*)$/

/** Returns the bare type if it is one that cannot carry script, and otherwise a generic one. */
export function safeMediaType(declared: string): string {
  const type = normalizeMime(declared)
  return PASSIVE_TYPE.test(type) ? type : UNKNOWN_MIME
}

/**
 * Returns an object URL or, for SVG, a `data:` URL for image elements, which has no origin. An SVG
 * that would freeze the page gets an object URL, which no element draws.
 */
export async function safeMediaUrl(blob: Blob): Promise<string> {
  return (
    (await svgUrl(blob)) ??
    URL.createObjectURL(new Blob([blob], { type: safeMediaType(blob.type) }))
  )
}

async function svgUrl(blob: Blob): Promise<string | undefined> {
  if (normalizeMime(blob.type) !== SVG_MIME || blob.size > MAX_SVG_BYTES) return undefined
  const source = decodeTextBytes(new Uint8Array(await blob.arrayBuffer()))
  if (isHeavySvg(source)) return undefined
  // A broken SVG gets an object URL as well, which shows that it cannot be drawn.
  return svgImageUrl(source).catch(() => undefined)
}
