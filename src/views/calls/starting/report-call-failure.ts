import { translate } from '@/locales'
import { reasonWords } from '@/locales/refusal-words'
import { showOutcome } from '@/shell/dialogs/toast'

/** Tells the user that a call was not started or answered. */
export function reportCallFailure(error: unknown): void {
  console.error('[Calls] A call did not start:', error)
  const isRefused = error instanceof DOMException && error.name === 'NotAllowedError'
  const message = isRefused
    ? translate('call.no_sound.no_mic')
    : translate('call.failed', { reason: reasonWords(error, translate) })
  showOutcome('danger', message)
}
