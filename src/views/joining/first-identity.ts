import { ref } from 'vue'
import { createAvatar, initialize } from '@/account/identities'
import { switchToAvatar } from '@/account/speakers'
import { currentLocale, translate } from '@/locales'
import { caughtWords } from '@/locales/refusal-words'
import type { AvatarRow } from '@/storage/schema'
import { showToast } from '@/shell/dialogs/toast'

const TOLD_MS = 4000

/** What a person fills in for their first identity, and its making. */
export function useFirstIdentity() {
  const userName = ref('')
  const language = ref<string>(currentLocale())
  const busy = ref(false)

  /** Nothing when it could not be made; the person has been told. */
  async function create(): Promise<AvatarRow | undefined> {
    busy.value = true
    try {
      await initialize()
      const identity = await createAvatar(userName.value, undefined, undefined, language.value)
      await switchToAvatar(identity.id)
      return identity
    } catch (error) {
      const message = caughtWords(error, translate, 'profile.avatar.create_failed')
      await showToast({ message, duration: TOLD_MS, color: 'danger' })
      return undefined
    } finally {
      busy.value = false
    }
  }

  return { userName, language, busy, create }
}
