import { ref } from 'vue'
import { createAvatar } from '@/account/identity/create-avatar'
import { initialize } from '@/account/identity/identities'
import { switchToAvatar } from '@/account/identity/chat-avatars'
import { currentLocale, translate } from '@/locales'
import { caughtWords, failureWords, RefusedError } from '@/locales/refusal-words'
import { isQuotaError, STORAGE_FULL_CODE } from '@/storage/cleanup/quota'
import type { AvatarRow } from '@/storage/schema'
import { showToast } from '@/shell/dialogs/toast'

const TOAST_MS = 4000

/** Form state for the user's first identity, and the action that creates it. */
export function useFirstIdentity() {
  const userName = ref('')
  const language = ref<string>(currentLocale())
  /** Chosen only if there is a local node that has none yet. */
  const lockPassword = ref('')
  const busy = ref(false)

  /** Creates the identity and switches to it. On failure, shows a toast and returns undefined. */
  async function create(): Promise<AvatarRow | undefined> {
    busy.value = true
    try {
      await initialize()
      const identity = await createAvatar(
        userName.value,
        undefined,
        undefined,
        language.value,
        lockPassword.value,
      )
      await switchToAvatar(identity.id)
      return identity
    } catch (error) {
      const failure = 'profile.avatar.create_failed'
      const message = isQuotaError(error)
        ? failureWords(new RefusedError({ code: STORAGE_FULL_CODE }), translate, failure)
        : caughtWords(error, translate, failure)
      await showToast({ message, duration: TOAST_MS, color: 'danger' })
      return undefined
    } finally {
      busy.value = false
    }
  }

  return { userName, language, lockPassword, busy, create }
}
