import { ref } from 'vue'
import { createAvatar } from '@/account/identity/create-avatar'
import { initialize } from '@/account/identity/identities'
import { switchToAvatar } from '@/account/identity/chat-avatars'
import { currentLocale, translate } from '@/locales'
import { caughtWords } from '@/locales/refusal-words'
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
      const message = caughtWords(error, translate, 'profile.avatar.create_failed')
      await showToast({ message, duration: TOAST_MS, color: 'danger' })
      return undefined
    } finally {
      busy.value = false
    }
  }

  return { userName, language, lockPassword, busy, create }
}
