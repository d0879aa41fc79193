/** The maximum size of a message's text, in UTF-8 bytes. */
export const MAX_TEXT_BYTES = 3 * 1024 * 1024

export const textByteLength = (text: string): number => new TextEncoder().encode(text).length

/**
 * A UTF-16 code unit takes at most three bytes in UTF-8, so most texts don't need to be encoded.
 */
const isLargerThan = (text: string, bytes: number): boolean =>
  text.length * 3 > bytes && textByteLength(text) > bytes

export const isOverTextLimit = (text: string): boolean => isLargerThan(text, MAX_TEXT_BYTES)

export const nearTextLimit = (text: string): boolean => isLargerThan(text, 0.7 * MAX_TEXT_BYTES)

const MEGABYTE = 1024 * 1024

export function formatTextSize(
  bytes: number,
  locale: string,
  units: { kb: string; mb: string },
): string {
  const [unit, label] = bytes >= MEGABYTE ? [MEGABYTE, units.mb] : [1024, units.kb]
  const size = new Intl.NumberFormat(locale, { maximumFractionDigits: 1 }).format(bytes / unit)
  return `${size} ${label}`
}
