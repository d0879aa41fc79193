import { until } from '@vueuse/core'
import { shallowRef } from 'vue'
import { ValueLatch } from '@/base/latch'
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

/** Like `unlockPrompt`, but the question disappears when it has become pointless. */
export const withdrawablePrompt = (withdrawal: AbortSignal): UnlockPromptDeps => ({
  ...unlockPrompt,
  present: (dialog) => confirmDialog.present({ ...dialog, outlivesScreen: true, withdrawal }),
  toast: (options) => withdrawal.aborted || showToast(options),
})

/** Declines at once. Only finds out whether the keys need a password. */
export const silentPrompt: UnlockPromptDeps = {
  t: translate,
  present: async () => ({}),
  toast: () => {},
}

/** Is set once the user has answered the question for the password at the start, or needed none. */
export const unlockAnswered = new ValueLatch<true>()

/**
 * Asks for the password again, and resolves once the question is closed. Undefined unless the user has
 * left the keys locked.
 */
export const askForPassword = shallowRef<() => Promise<void>>()

/** The question for the password that is open now. Resolves once it is closed. */
export const openQuestion = shallowRef<Promise<void>>()

/** Asks for the password if it is missing. Returns false if the keys stay locked. */
export async function ensureUnlocked(): Promise<boolean> {
  await (openQuestion.value ?? askForPassword.value?.())
  return !askForPassword.value
}

/** Resolves once the keys are open, however late the user enters the password. */
export async function whenUnlocked(): Promise<void> {
  await unlockAnswered.when()
  await until(askForPassword).toBeUndefined()
}
