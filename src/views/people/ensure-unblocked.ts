import { translate as t } from '@/locales'
import { refusalWords } from '@/locales/refusal-words'
import { confirmDialog } from '@/shell/dialogs/dialog-queue'
import { showOutcome } from '@/shell/dialogs/toast'
import { useBlockedList } from '@/stores/blocked-list'

/**
 * Offers to unblock a person whom the user wants to write to, because their answers would never be seen. Returns
 * false if they stay blocked.
 */
export async function ensureUnblocked(did: string): Promise<boolean> {
  const blocked = useBlockedList()
  if (!blocked.isPersonBlocked(did)) return true
  const isSure = await confirmDialog.confirm(
    t('blocked.already'),
    t('blocked.unblock_to_write'),
    t('blocked.unblock'),
  )
  const refusal = isSure && (await blocked.setPersonBlocked(did, false))
  if (refusal) showOutcome('danger', refusalWords(refusal, t, 'chat.dm.create_failed'))
  return isSure && !refusal
}
