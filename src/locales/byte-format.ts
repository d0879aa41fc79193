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

// Formatters are cached because creating one costs more than rendering the row that uses it.
const numberFormats = new Map<string, Intl.NumberFormat>()

function numberFormat(locale: string, digits: number): Intl.NumberFormat {
  const key = `${locale} ${digits}`
  let format = numberFormats.get(key)
  if (!format) {
    const precision = { minimumFractionDigits: digits, maximumFractionDigits: digits }
    numberFormats.set(key, (format = new Intl.NumberFormat(locale, precision)))
  }
  return format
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
  return `${numberFormat(locale, hasDecimal ? 1 : 0).format(value)} ${unitWord(unit)}`
}

/** Expresses a byte count in a given unit, in the app's current language. */
export function sizeIn(unit: ByteUnit, bytes: number, digits: number): string {
  const value = bytes / 1024 ** UNITS.indexOf(unit)
  const number = value.toLocaleString(currentLocale(), {
    minimumFractionDigits: digits,
    maximumFractionDigits: digits,
    useGrouping: false,
  })
  return `${number} ${translate(`units.${unit}`)}`
}

const formatBytes = (bytes: number | null | undefined, options?: ByteFormatOptions): string =>
  formatByteCount(bytes, (unit) => translate(`units.${unit}`), currentLocale(), options)

/** Formats byte counts in the app's current language. */
export const useByteFormatter = () => ({ formatBytes })

/** Formats the size of a file for its card, in the app's current language. */
export const fileSizeText = (bytes: number): string => formatBytes(bytes, { alwaysDecimal: true })
