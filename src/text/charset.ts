export type Charset = 'utf-16le' | 'utf-16be' | 'utf-8' | 'windows-1251' | 'iso-8859-1'

export interface SniffedCharset {
  charset: Charset
  /** True if a byte-order mark or valid UTF-8 makes the charset certain rather than a guess. */
  proven: boolean
}

/** A run of this many high bytes suggests Cyrillic text rather than isolated accented letters. */
const CP1251_RUN = 3

const BYTE_ORDER_MARKS: [Charset, number[]][] = [
  ['utf-16le', [0xff, 0xfe]],
  ['utf-16be', [0xfe, 0xff]],
  ['utf-8', [0xef, 0xbb, 0xbf]],
]

/**
 * Guesses the charset of some bytes, which may be just the start of a file. Returns null for empty
 * input.
 */
export function sniffCharset(bytes: Uint8Array): SniffedCharset | null {
  if (!bytes.length) return null
  const marked = BYTE_ORDER_MARKS.find(([, mark]) => mark.every((byte, n) => bytes[n] === byte))
  if (marked) return { charset: marked[0], proven: true }
  if (isUtf8(bytes)) return { charset: 'utf-8', proven: true }
  return { charset: hasHighRun(bytes) ? 'windows-1251' : 'iso-8859-1', proven: false }
}

/** Decodes bytes with the detected charset, dropping any byte-order mark. */
export function decodeTextBytes(bytes: Uint8Array): string {
  const sniffed = sniffCharset(bytes)
  return sniffed ? new TextDecoder(sniffed.charset).decode(bytes) : ''
}

export function isTextMime(type: string): boolean {
  const bare = type.split(';', 1)[0]!.trim().toLowerCase()
  return bare.startsWith('text/') || /\+(xml|json)$/.test(bare) || TEXT_TYPES.has(bare)
}

/** Returns a Content-Type's charset parameter in lowercase, or null. */
export function contentTypeCharset(type: string): string | null {
  const declared = /;\s*charset\s*=\s*(?:"([^"]*)"|([^\s;]*))/i.exec(type)
  return (declared?.[1] ?? declared?.[2])?.trim().toLowerCase() || null
}

const TEXT_TYPES = new Set([
  'application/json',
  'application/xml',
  'application/javascript',
  'application/ecmascript',
  'application/x-subrip',
  'application/sql',
  'application/x-sh',
  'application/yaml',
  'application/x-yaml',
])

function isUtf8(bytes: Uint8Array): boolean {
  const decoder = new TextDecoder('utf-8', { fatal: true })
  let text: string
  try {
    text = decoder.decode(bytes, { stream: true })
  } catch {
    return false
  }
  try {
    decoder.decode()
    return true
  } catch {
    // The last character is truncated. Unless another non-ASCII character precedes it, it is more
    // likely a Latin-1 letter.
    return /[\u0080-\uFFFF]/.test(text)
  }
}

function hasHighRun(bytes: Uint8Array): boolean {
  let run = 0
  return bytes.some((byte) => (run = byte >= 0xc0 ? run + 1 : 0) >= CP1251_RUN)
}
