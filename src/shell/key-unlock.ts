import type { ColdKeyAccess, HotKeyAccess } from '@/keys/identity/key-access'
import { getColdKeyAccess } from '@/keys/identity/key-source'
import { getKeyStore, type KeyStore } from '@/keys/sealed/key-store'
import { createLocalHotKeySigner } from '@/keys/identity/local-hot-key'
import { WrongColdKeyPasswordError } from '@/keys/sealed/sealing'
import { reasonWords } from '@/locales/refusal-words'
import type { PoolConfig } from '@/storage/schema'

export interface PasswordDialog {
  title: string
  message: string
  testId: string
  inputs: { name: string; type: 'password'; placeholder: string }[]
  buttons: { text: string; role: string }[]
}

/** The UI used to ask for a password and to report errors. */
export interface UnlockPromptDeps {
  /** Translates a message key. */
  t: (key: string) => string
  /** Shows a dialog and resolves with the role that closed it and the input values by name. */
  present(dialog: PasswordDialog): Promise<{ role?: string; data?: Record<string, string> }>
  toast(options: { message: string; duration: number; color: 'danger' }): unknown
}

export interface UnlockKeys {
  cold: ColdKeyAccess
  hot: Pick<HotKeyAccess, 'adoptVaultSalt'>
}

const pageKeys = (): UnlockKeys => ({ cold: getColdKeyAccess(), hot: createLocalHotKeySigner() })

/** Prompts for an identity's password until its keys unlock. Returns false if they stay locked. */
export async function unlockKeysIfNeeded(
  avatarId: string,
  screen: UnlockPromptDeps,
  { cold, hot }: UnlockKeys = pageKeys(),
): Promise<boolean> {
  const isUsable =
    !cold.hasUserPassword ||
    (await cold.isUnlocked?.(avatarId)) ||
    !(await cold.hasUserPassword(avatarId))
  if (isUsable) return true

  const password = await promptUntilUnlocked(screen, async (typed) =>
    cold.unlock?.(avatarId, typed),
  )
  if (password === undefined) return false
  try {
    await hot.adoptVaultSalt(avatarId, password)
    return true
  } catch (error) {
    reportFailure(screen, '[keyUnlock] горячий ключ под общую соль не свёлся:', error)
    return false
  }
}

/**
 * Like `unlockKeysIfNeeded`, for the key of the account's pool, which may use a different password.
 */
export async function unlockPoolIfNeeded(
  pool: Pick<PoolConfig, 'sealed'> | undefined,
  screen: UnlockPromptDeps,
  store: Pick<KeyStore, 'canOpen' | 'unlockKeyStore'> = getKeyStore(),
): Promise<boolean> {
  const sealed = pool?.sealed
  if (!sealed || store.canOpen(sealed)) return true
  return (
    (await promptUntilUnlocked(screen, (typed) => store.unlockKeyStore(typed, sealed))) !==
    undefined
  )
}

/**
 * Prompts until `open` accepts a password and returns it. Returns undefined on cancel or any other
 * error.
 */
async function promptUntilUnlocked(
  screen: UnlockPromptDeps,
  open: (password: string) => Promise<void>,
): Promise<string | undefined> {
  for (;;) {
    const { role, data } = await screen.present(passwordDialog(screen.t))
    if (role !== 'confirm') {
      showErrorToast(screen, screen.t('profile.coldkey.unlock_skipped'))
      return undefined
    }
    const password = data?.password ?? ''
    try {
      await open(password)
      return password
    } catch (error) {
      if (!(error instanceof WrongColdKeyPasswordError)) {
        reportFailure(screen, '[keyUnlock] замок не открылся:', error)
        return undefined
      }
      showErrorToast(screen, screen.t('profile.coldkey.wrong_password'))
    }
  }
}

const showErrorToast = (screen: UnlockPromptDeps, message: string): unknown =>
  screen.toast({ message, duration: 3000, color: 'danger' })

function reportFailure(screen: UnlockPromptDeps, line: string, error: unknown): void {
  console.error(line, error)
  showErrorToast(screen, reasonWords(error, screen.t))
}

const passwordDialog = (t: UnlockPromptDeps['t']): PasswordDialog => ({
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
