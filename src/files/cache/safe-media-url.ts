// A file's sender chooses its type. An object URL has the app's origin, so a type that the browser
// renders as a document would run the sender's script with access to all keys and messages.

import { uint8ArrayToBase64 } from '@/protocol/encoding'
import { normalizeMime, UNKNOWN_MIME } from '../describe/media-types'

const SVG_MIME = 'image/svg+xml'
const MAX_SVG_BYTES = 16 * 1024 * 1024
const PASSIVE_TYPE = /^(application\/pdf|(image|audio|video)\/(?!.*xml)[a-z\d][a-z\d.+-]*)$/

/** Returns the bare type if it is one that cannot carry script, and otherwise a generic one. */
export function safeMediaType(declared: string): string {
  const type = normalizeMime(declared)
  return PASSIVE_TYPE.test(type) ? type : UNKNOWN_MIME
}

/** Returns an object URL or, for SVG, a `data:` URL for image elements, which has no origin. */
export async function safeMediaUrl(blob: Blob): Promise<string> {
  if (normalizeMime(blob.type) !== SVG_MIME || blob.size > MAX_SVG_BYTES)
    return URL.createObjectURL(new Blob([blob], { type: safeMediaType(blob.type) }))
  return `data:${SVG_MIME};base64,${uint8ArrayToBase64(new Uint8Array(await blob.arrayBuffer()))}`
}
