import { currentLocale, translate } from '.'

const UNITS = ['b', 'kb', 'mb', 'gb', 'tb'] as const

export type ByteUnit = (typeof UNITS)[number]

/** Expresses a byte count in the largest unit that it fills. Units are powers of 1024. */
export function byteUnitOf(bytes: number | null | undefined): { value: number; unit: ByteUnit } {
  if (!bytes || bytes < 0) return { value: 0, unit: 'b' }
  const unit = UNITS.findLast((_, power) => bytes >= 1024 ** power) ?? 'b'
  return { value: bytes / 1024 ** UNITS.indexOf(unit), unit }
}

export interface ByteFormatOptions {
  /** Keeps the decimal place at 10 units and above, as in "12.3 MB". */
  alwaysDecimal?: boolean
  /** Gives 1 to 9 bytes a decimal place too, as in "5.0 B". */
  decimalBytes?: boolean
}

/** Formats a byte count, as in "1.5 MB" or "42 GB". */
export function formatByteCount(
  bytes: number | null | undefined,
  unitWord: (unit: ByteUnit) => string,
  locale = 'ru',
  { alwaysDecimal = false, decimalBytes = false }: ByteFormatOptions = {},
): string {
  const { value, unit } = byteUnitOf(bytes)
  const hasDecimal =
    unit === 'b' ? decimalBytes && value > 0 && value < 10 : alwaysDecimal || value < 10
  const digits = hasDecimal ? 1 : 0
  const precision = { minimumFractionDigits: digits, maximumFractionDigits: digits }
  return `${value.toLocaleString(locale, precision)} ${unitWord(unit)}`
}

const formatBytes = (bytes: number | null | undefined, options?: ByteFormatOptions): string =>
  formatByteCount(bytes, (unit) => translate(`units.${unit}`), currentLocale(), options)

/** Formats byte counts in the app's current language. */
export const useByteFormatter = () => ({ formatBytes })

/** Formats the size of a file for its card, in the app's current language. */
export const fileSizeText = (bytes: number): string => formatBytes(bytes, { alwaysDecimal: true })
