/**
 * Writes a path inside a folder with single "/" between its parts. Returns undefined for a path that
 * is empty or has a "." or ".." in it.
 */
export function normalizeFolderPath(path: string): string | undefined {
  const segments = path.split(/[/\\]/).filter(Boolean)
  const isUsable = segments.length > 0 && !segments.some((each) => each === '.' || each === '..')
  return isUsable ? segments.join('/') : undefined
}

/** Returns the name of a file from its path. */
export const lastSegmentOf = (path: string): string => path.slice(path.lastIndexOf('/') + 1)
