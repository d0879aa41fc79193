import { translate } from '@/locales'
import { confirmDialog } from '../dialogs/dialog-queue'

/**
 * Asks until the password opens the file. Returns undefined if the user cancels. With `isDue`, the device has
 * been erased for the file: the dialog says so, and only its button "Cancel" cancels, not Escape or a press
 * beside it.
 */
export async function askFilePassword(
  file: string,
  { isDue = false } = {},
): Promise<string | undefined> {
  let message = translate(isDue ? 'reimport.password' : 'profile.backup.import_password')
  for (;;) {
    const { role, data } = await showPasswordDialog(message)
    if (role === 'cancel' || (role !== 'confirm' && !isDue)) return undefined
    const password = role === 'confirm' && data.password
    if (!password) continue
    if (!(await isWrongPassword(file, password))) return password
    message = translate('refusal.bad_password')
  }
}

const showPasswordDialog = (message: string) =>
  confirmDialog.present({
    title: translate('profile.backup.import'),
    message,
    inputs: [
      {
        name: 'password',
        type: 'password',
        placeholder: translate('profile.backup.password_placeholder'),
        autocomplete: 'current-password',
        attributes: { required: true },
        revealable: true,
      },
    ],
    buttons: [
      { text: translate('common.cancel'), role: 'cancel' },
      { text: translate('profile.backup.btn_import'), role: 'confirm' },
    ],
    outlivesScreen: true,
    testId: 'import-password-dialog',
  })

async function isWrongPassword(file: string, password: string): Promise<boolean> {
  const { verifyAccountPassword, WrongFilePasswordError } =
    await import('@/account/file/open-account-file')
  try {
    await verifyAccountPassword(file, password)
    return false
  } catch (error) {
    // The import reports everything else.
    return error instanceof WrongFilePasswordError
  }
}
