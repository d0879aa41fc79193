import { nodeFacade } from '@/client/node/current-node'
import { translate } from '@/locales'
import { confirmDialog } from '../dialogs/dialog-queue'
import { resetDeviceAndReload } from './reset-device'
import { showResetRefusal } from './reset-refusal'

export const useDeviceReset = () => ({ resetDeviceAsked })

/**
 * Erases the device and starts the page again. The caller has already asked the user for consent;
 * with a local node, this also asks for its lock password, under the given title.
 */
async function resetDeviceAsked(title: string): Promise<void> {
  const password = nodeFacade() ? await askLockPassword(title) : ''
  if (password !== undefined) showResetRefusal(await resetDeviceAndReload(password))
}

async function askLockPassword(title: string): Promise<string | undefined> {
  const { role, data } = await confirmDialog.present({
    title,
    message: translate('profile.danger.reset_password'),
    inputs: [
      { name: 'password', type: 'password', placeholder: translate('node_gate.password_label') },
    ],
    buttons: [
      { text: translate('common.cancel'), role: 'cancel' },
      { text: translate('profile.danger.reset_btn'), role: 'destructive' },
    ],
  })
  return role === 'destructive' ? (data.password ?? '') : undefined
}
