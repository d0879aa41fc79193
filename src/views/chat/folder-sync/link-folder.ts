/*
 * Asks the store to link a folder and turns the outcome into toasts, a question or a result for
 * the caller. If linking in place is refused, the user may agree to a copy, and the outcome of
 * that attempt goes through the same handling.
 */
import type { FolderLinkOptions } from '@/folder-sync/links/folder-link'
import { translate } from '@/locales'
import { refusalWords } from '@/locales/refusal-words'
import { useConfirmDialog } from '@/shell/dialogs/dialog-queue'
import { type FolderLinkOutcome, useFolderSyncStore } from '@/stores/folder-sync'
import { escapeHtml } from '@/text/escape-html'
import { toast } from '../files/actions/file-toasts'

/**
 * "access_needed" is returned without a message, so the caller has to act on it.
 */
type LinkingResult = 'linked' | 'access_needed' | 'not_linked'

/** Lets the user link a folder to the chat, and says how that ended unless they cancelled it. */
export async function linkFolder(
  chatId: string,
  options: FolderLinkOptions,
): Promise<LinkingResult> {
  const store = useFolderSyncStore()

  async function follow(outcome: FolderLinkOutcome): Promise<LinkingResult> {
    switch (outcome.kind) {
      case 'linked':
        toast(translate('folderSync.linked'))
        if (outcome.termDropped) toast(translate('folderSync.term_dropped'), 3000)
        if (outcome.rightAbsent) toast(translate('folderSync.all_files_absent'), 3000)
        return 'linked'
      case 'access_needed':
        return 'access_needed'
      case 'in_place_refused': {
        const isAgreed = await useConfirmDialog().confirm(
          translate('folderSync.in_place_refused_header'),
          translate('folderSync.in_place_refused_message', { folder: escapeHtml(outcome.label) }),
          translate('folderSync.in_place_refused_confirm'),
        )
        // The copy can end in any outcome too, so it is followed like the first one. Declining
        // ends without a toast, since the user has just made that choice.
        return isAgreed ? follow(await store.linkAsCopy(chatId, outcome, options)) : 'not_linked'
      }
      case 'existing_needs_since':
        toast(translate('folderSync.existing_needs_since'), 3000)
        return 'not_linked'
      case 'refused':
        toast(refusalWords(outcome, translate, 'folderSync.link_refused'), 3000, 'danger')
        return 'not_linked'
      // Outcomes without a case of their own, such as a cancelled choice, end silently.
      default:
        return 'not_linked'
    }
  }

  return follow(await store.link(chatId, options))
}
