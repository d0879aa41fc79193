/*
 * Builds an identity's key menu from a table of actions and runs the chosen one. The role ties the
 * steps together: it goes out with the button, comes back as the dialog's answer and finds the
 * action again.
 */
import { translate as t } from '@/locales'
import { confirmDialog } from '@/shell/dialogs/dialog-queue'
import type { AvatarRow } from '@/storage/schema'
import type { WhileBusy } from '@/stores/use-busy'
import { escapeHtml } from '@/text/escape-html'
import { copyCard } from './copy-card'
import { exportIdentity } from './export-identity'
import { isCurrentIdentity } from './identity-commands'
import { rotateHotKeys } from './rotate-hot-keys'
import { shareCardLink } from './share-card-link'

/**
 * Only the start of the DID is shown here; the "copy-card" action copies it whole.
 */
const SHOWN_DID_CHARS = 30

interface KeyAction {
  /**
   * Has to be unique in the table and differ from "cancel", because the answer is looked up by it.
   */
  role: string
  textKey: string
  run: (avatar: AvatarRow, whileBusy: WhileBusy, pickFile: () => void) => unknown
  /** Offered only for the identity that the user is acting as. */
  isForCurrent?: true
}

const KEY_ACTIONS: readonly KeyAction[] = [
  { role: 'export', textKey: 'profile.keys.export_backup', run: exportIdentity },
  {
    role: 'import',
    textKey: 'profile.keys.import_backup',
    // `pickFile` returns nothing to wait for, so the menu's promise settles without waiting for
    // the import.
    run: (_avatar, _whileBusy, pickFile) => pickFile(),
  },
  { role: 'rotate', textKey: 'profile.keys.rotate_hot', run: rotateHotKeys },
  { role: 'copy-card', textKey: 'profile.keys.copy_card', run: copyCard },
  {
    role: 'share-link',
    textKey: 'profile.keys.share_link',
    run: shareCardLink,
    isForCurrent: true,
  },
]

/**
 * Shows an identity's key menu and runs the chosen action. `pickFile` lets the user choose an account
 * file to import.
 */
export async function showKeyMenu(
  avatar: AvatarRow,
  whileBusy: WhileBusy,
  pickFile: () => void,
): Promise<void> {
  const { id, name, did } = avatar
  // For an identity that is not the current one, "share-link" drops out and four actions remain.
  // Rotation stays, and explains in a dialog that the user has to switch first.
  const actions = KEY_ACTIONS.filter(({ isForCurrent }) => !isForCurrent || isCurrentIdentity(id))
  const answer = await confirmDialog.present({
    title: t('profile.keys.title'),
    subtitle: name,
    message: did
      ? `DID: <code>${escapeHtml(did.slice(0, SHOWN_DID_CHARS))}...</code>`
      : t('profile.keys.no_did'),
    verticalButtons: true,
    buttons: [
      ...actions.map(({ role, textKey }) => ({ role, text: t(textKey), isQuiet: true })),
      { text: t('common.close'), role: 'cancel' },
    ],
  })
  // "cancel" matches no action, so closing the menu runs nothing. A rejection of the action
  // reaches the caller.
  await actions.find(({ role }) => role === answer.role)?.run(avatar, whileBusy, pickFile)
}
