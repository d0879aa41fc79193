import { listAccountFileDids } from '@/account/file/account-file-names'
import { keyPorts } from '@/keys/ports'
import { translate } from '@/locales'
import { escapeHtml } from '@/text/escape-html'
import { confirmDialog } from '../dialogs/dialog-queue'
import { askLockPassword } from './ask-lock-password'
import { replaceDeviceAccount } from './replace-account'

/** Asks whether to erase the device for the account in the file. `name` is whose device it is now. */
export async function offerAccountReplace(
  name: string,
  file: string,
  password: string,
): Promise<void> {
  const title = translate('profile.backup.replace_title')
  const confirm = translate('profile.backup.replace_btn')
  const person = { name: escapeHtml(name) }
  const warning = (await extensionHoldsAnother(file))
    ? `<br><br>${translate('profile.backup.replace_lockhold_other')}`
    : ''
  const isConfirmed = await confirmDialog.confirmDestructive(
    title,
    translate('profile.backup.replace_message', person) + warning,
    confirm,
    { testId: 'replace-account-dialog' },
  )
  if (!isConfirmed) return
  const message = translate('profile.backup.replace_password', person)
  const lockPassword = await askLockPassword({ title, message, confirm })
  if (lockPassword !== undefined) await replaceDeviceAccount(file, password, lockPassword)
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
