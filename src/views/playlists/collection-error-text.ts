import { errorMessageOf } from '@/base/errors'
import { CollectionRefusal } from '@/client/collections-client'
import { hasTranslation, translate } from '@/locales'
import { showOutcome } from '@/shell/dialogs/toast'

/** Says in words why something could not be done to a list. */
export function collectionErrorText(error: unknown, t = translate): string {
  const reason = errorMessageOf(error) ?? String(error)
  const key = `collections.error.${nameOf(error) ?? reason}`
  return hasTranslation(key) ? t(key) : t('collections.error.other', { reason })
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
