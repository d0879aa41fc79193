/*
 * Turns an error from a list command into a translated sentence, or into a general one with the
 * reason if no specific translation exists.
 */
import { errorMessageOf } from '@/base/errors'
import { CollectionRefusal } from '@/client/collections-client'
import { hasTranslation, translate } from '@/locales'
import { reasonWords } from '@/locales/refusal-words'
import { showOutcome } from '@/shell/dialogs/toast'

/** Says in words why something could not be done to a list. */
export function collectionErrorText(error: unknown, t = translate): string {
  // A refusal with the code "not-ready" gives `collections.error.not_ready`. Other codes and
  // errors use their message as the last part.
  const key = `collections.error.${nameOf(error) ?? errorMessageOf(error)}`
  if (hasTranslation(key)) return t(key)
  return t('collections.error.other', { reason: reasonWords(error, t) })
}

function nameOf(error: unknown): string | undefined {
  if (!(error instanceof CollectionRefusal)) return undefined
  return new Map([
    ['denied', 'not_allowed'],
    ['not-ready', 'not_ready'],
  ]).get(error.code)
}

export const showCollectionError = (error: unknown): void =>
  showOutcome('danger', collectionErrorText(error))
