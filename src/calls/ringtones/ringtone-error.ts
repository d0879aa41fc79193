export const RINGTONE_MAX_BYTES = 20 * 1024 * 1024

/** Why a file cannot be the ringtone. */
export type RingtoneErrorCode = 'too_large' | 'unavailable' | 'not_audio' | 'no_sync_chat'

export class RingtoneError extends Error {
  override readonly name = 'RingtoneError'

  constructor(
    readonly code: RingtoneErrorCode,
    cause?: unknown,
  ) {
    super(`The ringtone was refused: ${code}`, { cause })
  }
}

/** Tells the user why a ringtone could not be set. */
export function ringtoneErrorText(
  error: unknown,
  t: (key: string, values?: Record<string, unknown>) => string,
): string {
  const code = error instanceof RingtoneError ? error.code : 'failed'
  return t(`call.ringtone.error_${code}`, { mb: RINGTONE_MAX_BYTES / 1024 / 1024 })
}
