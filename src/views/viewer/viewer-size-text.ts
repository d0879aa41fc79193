const UNITS = ['KB', 'MB', 'GB'] as const

/** Formats a file's size, as in "1.5 MB". */
export function viewerSizeText(bytes: number): string {
  if (bytes < 1024) return `${bytes} B`
  const power = Math.min(UNITS.length, Math.floor(Math.log2(bytes) / 10))
  return `${(bytes / 1024 ** power).toFixed(1)} ${UNITS[power - 1]}`
}
