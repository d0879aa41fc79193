import { listAccountFileDids } from '@/account/file/account-file-names'
import { nodeFacade } from '@/client/node/current-node'
import { keyPorts } from '@/keys/ports'
import { translate } from '@/locales'
import { escapeHtml } from '@/text/escape-html'
import { confirmDialog } from '../dialogs/dialog-queue'
import { replaceDeviceAccount } from './replace-account'

/** Asks whether to erase the device for the account in the file. `name` is whose device it is now. */
export async function offerAccountReplace(
  name: string,
  file: string,
  password: string,
): Promise<void> {
  const message = translate('profile.backup.replace_message', { name: escapeHtml(name) })
  const warning = (await extensionHoldsAnother(file))
    ? `<br><br>${translate('profile.backup.replace_lockhold_other')}`
    : ''
  const isConfirmed = await confirmDialog.confirmDestructive(
    translate('profile.backup.replace_title'),
    message + warning,
    translate('profile.backup.replace_btn'),
    { testId: 'replace-account-dialog' },
  )
  const lockPassword = isConfirmed && (nodeFacade() ? await askLockPassword(name) : '')
  if (typeof lockPassword === 'string') await replaceDeviceAccount(file, password, lockPassword)
}

/** The node erases nothing without its lock password. Resolves with undefined if the user cancels. */
async function askLockPassword(name: string): Promise<string | undefined> {
  const { role, data } = await confirmDialog.present({
    title: translate('profile.backup.replace_title'),
    message: translate('profile.backup.replace_password', { name: escapeHtml(name) }),
    inputs: [
      {
        name: 'password',
        type: 'password',
        placeholder: translate('node_gate.password_label'),
        autocomplete: 'current-password',
      },
    ],
    buttons: [
      { text: translate('common.cancel'), role: 'cancel' },
      { text: translate('profile.backup.replace_btn'), role: 'destructive' },
    ],
    outlivesScreen: true,
  })
  return (role === 'destructive' && data.password) || undefined
}

/** Whether the key-vault extension is open and holds an identity that is not in the file. */
async function extensionHoldsAnother(file: string): Promise<boolean> {
  try {
    const extension = keyPorts.get().lockhold?.()
    const { connected, unlocked } = (await extension?.status()) ?? {}
    if (!extension || !connected || !unlocked) return false
    return !listAccountFileDids(file).includes((await extension.identity()).did)
  } catch {
    return false
  }
}
