import { translate } from '@/locales'
import { sizeIn } from '@/locales/byte-format'

const KIB = 1024
const MIB = KIB * KIB

/** Formats a download speed, such as "1.5 MB/s". Returns undefined below 1 KB/s. */
export function speedText(bytesPerSecond: number): string | undefined {
  if (bytesPerSecond < KIB) return undefined
  const size =
    bytesPerSecond < MIB ? sizeIn('kb', bytesPerSecond, 0) : sizeIn('mb', bytesPerSecond, 1)
  return translate('units.per_second', { size })
}
