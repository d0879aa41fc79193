import { byteUnitOf, sizeIn } from '@/locales/byte-format'

/** Formats a file's size, as in "1.5 MB". Gigabytes are the largest unit. */
export function viewerSizeText(bytes: number): string {
  const { unit } = byteUnitOf(bytes)
  return sizeIn(unit === 'tb' ? 'gb' : unit, bytes, unit === 'b' ? 0 : 1)
}
