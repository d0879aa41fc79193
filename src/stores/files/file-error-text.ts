import type { Translate } from '@/locales/refusal-words'
import { isDiskFullMessage } from '@/storage/chunk-store'

/**
 * Returns the text for a file that was not sent or downloaded. The stored error message is written
 * for the log, so it only decides whether a reason is added to the failure.
 */
export function fileErrorText(message: string, t: Translate, failureKey: string): string {
  const failure = t(failureKey)
  return isDiskFullMessage(message) ? `${failure}: ${t('downloads.reason_no_space')}` : failure
}
