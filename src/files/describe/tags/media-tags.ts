import type { InfoBlock } from '@/protocol/types'
import { decodeTextBytes } from '@/text/charset'
import { type Bytes, hasAsciiCode } from '../bytes'

/** The largest tag structure that is read into memory. */
export const MAX_TAG_BYTES = 32 * 1024 * 1024

/** Ends a walk through a file early. Silence or zero padding can read as millions of headers. */
export const MAX_HEADERS = 100_000

/** What a container's reader found. The blocks may be empty. */
export interface ContainerTags {
  blocks: InfoBlock[]
  cover?: Blob | undefined
}

/** Collects the values of one tag format. The first non-empty value for a key wins. */
export class TagValues {
  readonly #values = new Map<string, string | number>()

  constructor(private readonly format: string) {}

  add(key: string, value: string | number | undefined): void {
    if (!key || value === undefined || value === '' || this.#values.has(key)) return
    this.#values.set(key, value)
  }

  toBlock(): InfoBlock {
    return { t: this.format, v: Object.fromEntries(this.#values) }
  }
}

/** Without a declared type, only JPEG and PNG are recognised. */
export function toCover(data: Bytes, declaredType?: string): Blob | undefined {
  const type = declaredType ?? sniffImageType(data)
  return type && data.length ? new Blob([data], { type }) : undefined
}

function sniffImageType(data: Bytes): string | undefined {
  if (hasAsciiCode(data, 0, '\xff\xd8')) return 'image/jpeg'
  return hasAsciiCode(data, 0, '\x89P') ? 'image/png' : undefined
}

const utf8 = new TextDecoder()

export const decodeUtf8Text = (bytes: Bytes): string => trimText(utf8.decode(bytes))

/** Decodes a zero-terminated field whose charset has to be guessed. */
export function decodeLegacyText(bytes: Bytes): string {
  const end = bytes.indexOf(0)
  return decodeTextBytes(end < 0 ? bytes : bytes.subarray(0, end)).trim()
}

/** Removes trailing zero characters, then surrounding white space. */
export function trimText(text: string): string {
  let end = text.length
  while (text[end - 1] === '\0') end--
  return text.slice(0, end).trim()
}
