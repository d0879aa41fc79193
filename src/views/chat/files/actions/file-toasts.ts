/*
 * Turns file names, chat titles and errors into short texts for the user, and shows them as
 * toasts. A failure passes from `reportFailure` through `failureText`, which tries the specific
 * causes first and leaves the rest to the general wording under the caller's `failureKey`.
 */
import { errorCodeOf, errorMessageOf } from '@/base/errors'
import { DownloadCancelledError, DownloadStalledError } from '@/files/transfer/errors'
import { translate } from '@/locales'
import { caughtWords, failureWords, RefusedError } from '@/locales/refusal-words'
import { showToast } from '@/shell/dialogs/toast'
import { isDiskFullMessage } from '@/storage/chunk-store'
import { isQuotaError, STORAGE_FULL_CODE } from '@/storage/cleanup/quota'
import { useChatStore } from '@/stores/chat'
import type { FileRecord } from '@/stores/files/file-record'
import { isOffline } from '@/stores/files/is-offline'
import { shownFileName } from '@/text/shown-file-name'
import { stallReasonKey } from '../../../messages/files/file-notes'

const NAME_MAX_CHARS = 80

/**
 * A name that leaves nothing to show is replaced by the general word for a file.
 */
export const displayName = ({ name }: Pick<FileRecord, 'name'>): string =>
  shownFileName(name, NAME_MAX_CHARS) || translate('file_message.kind_file')

/**
 * Gives an empty string if the store has no row for the chat.
 */
export const chatTitleOf = ({ chatId }: Pick<FileRecord, 'chatId'>): string =>
  shownFileName(useChatStore().rowOf(chatId)?.title ?? '', NAME_MAX_CHARS)

export function toast(message: string, duration = 2000, color?: string): void {
  // The `color` key is left out entirely when no colour is given.
  void showToast({ message, duration, ...(color && { color }) })
}

/** Shows why an action failed, unless the user has cancelled its download. */
export function reportFailure(error: unknown, failureKey: string, duration = 2000): void {
  if (!(error instanceof DownloadCancelledError))
    toast(failureText(error, failureKey), duration, 'danger')
}

export function failureText(error: unknown, failureKey: string): string {
  if (error instanceof DownloadStalledError)
    return isOffline()
      ? failureWords(new RefusedError({ code: 'offline' }), translate, failureKey)
      : translate(stallReasonKey(error.reason))
  // Covers errors that carry the offline code without being a stalled download.
  if (errorCodeOf(error) === 'offline') return failureWords(error, translate, failureKey)
  const message = errorMessageOf(error)
  // If the disk was full before a download began, not even the file's row can say so.
  const isFull = isQuotaError(error) || isDiskFullMessage(message ?? '')
  if (!isFull) return caughtWords(error, translate, failureKey)
  // A full disk can be recognised by its message alone, so the error is wrapped to give
  // `failureWords` the storage code, with the original message kept.
  const refused = new RefusedError({ code: STORAGE_FULL_CODE, message })
  return failureWords(refused, translate, failureKey)
}
