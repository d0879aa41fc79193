import { shallowRef } from 'vue'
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

/** Declines at once. Only finds out whether the keys need a password. */
export const silentPrompt: UnlockPromptDeps = {
  t: translate,
  present: async () => ({}),
  toast: () => {},
}

/** Asks for the password again. Undefined unless the user has left the keys locked. */
export const askForPassword = shallowRef<() => void>()
