import fixWebmDuration from 'fix-webm-duration'

/** Writes the length into a WebM recording, which browsers leave out. Other types stay as they are. */
export async function withDuration<
  Result extends { blob: Blob; duration: number; mimeType: string },
>(result: Result): Promise<Result> {
  if (!result.mimeType.includes('webm')) return result
  try {
    const blob = await fixWebmDuration(result.blob, result.duration * 1000, { logger: false })
    return { ...result, blob }
  } catch (error) {
    console.warn('[Recorder] The length was not written into the recording:', error)
    return result
  }
}
