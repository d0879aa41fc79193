import type { ColdKeyAccess, HotKeyAccess } from '../keys/access'
import { getColdKeyAccess } from '../keys/holder'
import { createLocalHotKeySigner } from '../keys/local-hot-key'
import { WrongColdKeyPasswordError } from '../keys/sealing'
import { errorMessageOf } from '../protocol/errors'

export interface PasswordDialog {
  title: string
  message: string
  testId: string
  inputs: { name: string; type: 'password'; placeholder: string }[]
  buttons: { text: string; role: string }[]
}

/** How the page asks and tells. */
export interface UnlockScreen {
  /** The words of a message key. */
  t: (key: string) => string
  /** Shows a dialog; gives the role of its end and the texts of its inputs by name. */
  present(dialog: PasswordDialog): Promise<{ role?: string; data?: Record<string, string> }>
  toast(options: { message: string; duration: number; color: 'danger' }): unknown
}

export interface UnlockKeys {
  cold: ColdKeyAccess
  hot: Pick<HotKeyAccess, 'adoptVaultSalt'>
}

const pageKeys = (): UnlockKeys => ({ cold: getColdKeyAccess(), hot: createLocalHotKeySigner() })

/** Asks for the password of an identity's keys until they open. False when they stay locked. */
export async function unlockKeysIfNeeded(
  avatarId: string,
  screen: UnlockScreen,
  { cold, hot }: UnlockKeys = pageKeys(),
): Promise<boolean> {
  const isUsable =
    !cold.hasUserPassword ||
    (await cold.isUnlocked?.(avatarId)) ||
    !(await cold.hasUserPassword(avatarId))
  if (isUsable) return true

  const tell = (message: string) => screen.toast({ message, duration: 3000, color: 'danger' })
  const giveUp = (line: string, error: unknown) => {
    console.error(line, error)
    tell(errorMessageOf(error) ?? String(error))
    return false
  }
  for (;;) {
    const { role, data } = await screen.present(passwordDialog(screen.t))
    if (role !== 'confirm') {
      tell(screen.t('profile.coldkey.unlock_skipped'))
      return false
    }
    const password = data?.password ?? ''
    try {
      await cold.unlock?.(avatarId, password)
    } catch (error) {
      if (!(error instanceof WrongColdKeyPasswordError))
        return giveUp('[keyUnlock] замок не открылся:', error)
      tell(screen.t('profile.coldkey.wrong_password'))
      continue
    }
    try {
      await hot.adoptVaultSalt(avatarId, password)
      return true
    } catch (error) {
      return giveUp('[keyUnlock] горячий ключ под общую соль не свёлся:', error)
    }
  }
}

const passwordDialog = (t: UnlockScreen['t']): PasswordDialog => ({
  title: t('profile.coldkey.unlock_title'),
  message: t('profile.coldkey.unlock_message'),
  testId: 'key-unlock-dialog',
  inputs: [
    { name: 'password', type: 'password', placeholder: t('profile.coldkey.unlock_placeholder') },
  ],
  buttons: [
    { text: t('common.cancel'), role: 'cancel' },
    { text: t('profile.coldkey.unlock_button'), role: 'confirm' },
  ],
})
