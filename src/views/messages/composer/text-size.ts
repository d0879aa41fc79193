/** The longest text that goes as a message, in UTF-8 bytes. */
export const MAX_TEXT_BYTES = 3 * 1024 * 1024

export const textByteLength = (text: string): number => new TextEncoder().encode(text).length

/** No character takes more than three bytes for each of its units: most texts need no counting. */
export const isOverTextLimit = (text: string): boolean =>
  text.length * 3 > MAX_TEXT_BYTES && textByteLength(text) > MAX_TEXT_BYTES

const MEGABYTE = 1024 * 1024

export function formatTextSize(
  bytes: number,
  locale: string,
  words: { kb: string; mb: string },
): string {
  const [unit, word] = bytes >= MEGABYTE ? [MEGABYTE, words.mb] : [1024, words.kb]
  const size = new Intl.NumberFormat(locale, { maximumFractionDigits: 1 }).format(bytes / unit)
  return `${size} ${word}`
}
