/** Returns a download's progress in whole percent, or undefined if it is complete or has no chunks. */
export function downloadPercent(file: {
  chunks?: readonly unknown[] | undefined
  downloadedChunks?: number | undefined
}): number | undefined {
  const total = file.chunks?.length ?? 0
  const done = Math.max(0, file.downloadedChunks ?? 0)
  return done < total ? Math.round((done / total) * 100) : undefined
}
