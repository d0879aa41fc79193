import type { FolderRejection } from '@/storage/schema'

export const MAX_KEPT_REJECTIONS = 20

/** The reason for a file that was not written because the device's disk is full. */
export const NO_SPACE = 'no-space'

/** Puts the latest rejections first. One that repeats a kept rejection takes its place. */
export function mergeRejections(
  kept: readonly FolderRejection[] = [],
  fresh: readonly FolderRejection[],
): FolderRejection[] {
  const keyOf = ({ side, reason, name }: FolderRejection) => [side, reason, name].join('\0')
  const merged = [...fresh]
  const seen = new Set(fresh.map(keyOf))
  for (const rejection of kept) {
    if (seen.has(keyOf(rejection))) continue
    seen.add(keyOf(rejection))
    merged.push(rejection)
  }
  return merged.slice(0, MAX_KEPT_REJECTIONS)
}
