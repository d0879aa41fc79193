import { nodeVault } from '@/client/node/current-node'
import { translate } from '@/locales'
import { confirmDialog } from '../dialogs/dialog-queue'

export interface LockPasswordQuestion {
  title: string
  message: string
  /** The text of the button that erases the device. */
  confirm: string
}

/**
 * Asks for the lock password, without which a local node erases nothing. Resolves with undefined if
 * the user cancels. Without a node there is no such password, and the empty text is returned.
 */
export async function askLockPassword(question: LockPasswordQuestion): Promise<string | undefined> {
  if (!nodeVault()) return ''
  const { title, message, confirm } = question
  const { role, data } = await confirmDialog.present({
    title,
    message,
    inputs: [
      {
        name: 'password',
        type: 'password',
        placeholder: translate('node_gate.password_label'),
        autocomplete: 'current-password',
        revealable: true,
      },
    ],
    buttons: [
      { text: translate('common.cancel'), role: 'cancel' },
      { text: confirm, role: 'destructive' },
    ],
    outlivesScreen: true,
  })
  return role === 'destructive' ? (data.password ?? '') : undefined
}
