import { translate } from '@/locales'
import { confirmDialog } from './dialogs/dialog-queue'
import { showToast } from './dialogs/toast'
import type { UnlockPromptDeps } from './key-unlock'

/** Asks for the password of locked keys in a dialog that stays open when the URL changes. */
export const unlockPrompt: UnlockPromptDeps = {
  t: translate,
  present: (dialog) => confirmDialog.present({ ...dialog, outlivesScreen: true }),
  toast: showToast,
}
