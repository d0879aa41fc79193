import { listAccountFileDids } from '@/account/file/account-file-names'
import { keyPorts } from '@/keys/ports'
import { translate } from '@/locales'
import { confirmDialog, escapeMarkup } from '../dialogs/dialog-queue'
import { replaceDeviceAccount } from './replace-account'

/** Asks whether to erase the device for the account in the file. `name` is whose device it is now. */
export async function offerAccountReplace(
  name: string,
  file: string,
  password: string,
): Promise<void> {
  const message = translate('profile.backup.replace_message', { name: escapeMarkup(name) })
  const warning = (await extensionHoldsAnother(file))
    ? `<br><br>${translate('profile.backup.replace_lockhold_other')}`
    : ''
  const isConfirmed = await confirmDialog.confirmDestructive(
    translate('profile.backup.replace_title'),
    message + warning,
    translate('profile.backup.replace_btn'),
    { testId: 'replace-account-dialog' },
  )
  if (isConfirmed) await replaceDeviceAccount(file, password, '')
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
