import { translate } from '@/locales'
import { reasonWords } from '@/locales/refusal-words'
import { showOutcome } from '@/shell/dialogs/toast'

/**
 * Saves a theme that is already applied to the account, and shows how that went unless the user has
 * left the screen. Never rejects.
 */
export async function saveAppliedTheme(
  name: string,
  pin: () => Promise<void>,
  isShown: () => boolean = () => true,
): Promise<void> {
  try {
    await pin()
    if (isShown()) showOutcome('success', translate('theme.message.applied_toast', { name }))
  } catch (error) {
    console.error('[theme] Не удалось закрепить тему в Sync:', error)
    const reason = reasonWords(error, translate)
    if (isShown())
      showOutcome('warning', translate('theme.message.applied_not_saved_toast', { name, reason }))
  }
}
