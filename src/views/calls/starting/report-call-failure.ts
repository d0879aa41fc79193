/*
 * Logs why a call was not started or answered, and tells the user in a toast, with words of its
 * own for microphone trouble.
 */
import { translate } from '@/locales'
import { reasonWords } from '@/locales/refusal-words'
import { showOutcome } from '@/shell/dialogs/toast'

const MICROPHONE_FAILURES = new Map([
  ['NotAllowedError', 'no_mic'],
  ['NotFoundError', 'mic_missing'],
  ['NotReadableError', 'mic_missing'],
])

/** Tells the user that a call was not started or answered. */
export function reportCallFailure(error: unknown): void {
  console.error('[Calls] A call did not start:', error)
  // False or undefined for all other errors, which then get the general message with their reason.
  const failure = error instanceof DOMException && MICROPHONE_FAILURES.get(error.name)
  const message = failure
    ? translate(`call.no_sound.${failure}`)
    : translate('call.failed', { reason: reasonWords(error, translate) })
  showOutcome('danger', message)
}
