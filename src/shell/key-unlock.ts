import type { ColdKeyAccess, HotKeyAccess } from '@/keys/identity/access'
import { getColdKeyAccess } from '@/keys/identity/holder'
import { getKeyStore, type KeyStore } from '@/keys/sealed/key-store'
import { createLocalHotKeySigner } from '@/keys/identity/local-hot-key'
import { WrongColdKeyPasswordError } from '@/keys/sealed/sealing'
import { errorMessageOf } from '@/base/errors'
import type { PoolConfig } from '@/storage/schema'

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

  const password = await passwordThatOpens(screen, async (typed) => cold.unlock?.(avatarId, typed))
  if (password === undefined) return false
  try {
    await hot.adoptVaultSalt(avatarId, password)
    return true
  } catch (error) {
    tellFailure(screen, '[keyUnlock] горячий ключ под общую соль не свёлся:', error)
    return false
  }
}

/** The same for the key of the account's own pool, which may rest under another password. */
export async function unlockPoolIfNeeded(
  pool: Pick<PoolConfig, 'sealed'> | undefined,
  screen: UnlockScreen,
  store: Pick<KeyStore, 'canOpen' | 'unlock'> = getKeyStore(),
): Promise<boolean> {
  const sealed = pool?.sealed
  if (!sealed || store.canOpen(sealed)) return true
  return (await passwordThatOpens(screen, (typed) => store.unlock(typed, sealed))) !== undefined
}

/** Nothing when the person gives up, or when it fails for another reason than the password. */
async function passwordThatOpens(
  screen: UnlockScreen,
  open: (password: string) => Promise<void>,
): Promise<string | undefined> {
  for (;;) {
    const { role, data } = await screen.present(passwordDialog(screen.t))
    if (role !== 'confirm') {
      tell(screen, screen.t('profile.coldkey.unlock_skipped'))
      return undefined
    }
    const password = data?.password ?? ''
    try {
      await open(password)
      return password
    } catch (error) {
      if (!(error instanceof WrongColdKeyPasswordError)) {
        tellFailure(screen, '[keyUnlock] замок не открылся:', error)
        return undefined
      }
      tell(screen, screen.t('profile.coldkey.wrong_password'))
    }
  }
}

const tell = (screen: UnlockScreen, message: string): unknown =>
  screen.toast({ message, duration: 3000, color: 'danger' })

function tellFailure(screen: UnlockScreen, line: string, error: unknown): void {
  console.error(line, error)
  tell(screen, errorMessageOf(error) ?? String(error))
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
