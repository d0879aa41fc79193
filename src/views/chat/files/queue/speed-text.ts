const KIB = 1024
const MIB = KIB * KIB

/** Formats a download speed, such as "1.5 MB/s". Returns undefined below 1 KB/s. */
export function speedText(bytesPerSecond: number): string | undefined {
  if (bytesPerSecond >= MIB) return `${(bytesPerSecond / MIB).toFixed(1)} MB/s`
  return bytesPerSecond >= KIB ? `${Math.round(bytesPerSecond / KIB)} KB/s` : undefined
}
