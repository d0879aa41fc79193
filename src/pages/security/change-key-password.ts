/*
 * Sets, changes or drops the password that seals this device's keys. Each command asks in a dialog
 * and then reseals the keys while the caller's busy wrapper runs. Having no password means being
 * sealed with `DEFAULT_PASSWORD`, so all three cases are the same change from one password to
 * another. After a new password is set, a backup file is made with it; dropping the password makes
 * none.
 */
import { DEFAULT_PASSWORD } from '@/platform/deployment'
import { createLocalColdKeySigner } from '@/keys/identity/local-cold-key'
import { WrongColdKeyPasswordError } from '@/keys/sealed/sealing'
import { translate as t } from '@/locales'
import { defaultAccountFileName, downloadBackupFile } from '@/shell/account/download-backup-file'
import { exportAccountFile } from '@/shell/account/export-account-file'
import { confirmDialog, type DialogInput } from '@/shell/dialogs/dialog-queue'
import type { WhileBusy } from '@/stores/use-busy'
import { showOutcome } from '@/shell/dialogs/toast'
import { findKeyOwner, refreshColdKeyState } from './cold-key-state'

/**
 * Applies to the new password only. The current one has no minimum in its field, so an existing
 * shorter password can still be entered.
 */
const MIN_PASSWORD_LENGTH = 8

/** Sets or changes the password of this device's keys, and downloads a backup under the new one. */
export async function changeColdKeyPassword(
  hasPassword: boolean,
  whileBusy: WhileBusy,
): Promise<void> {
  const owner = await findKeyOwner()
  if (!owner) return showOutcome('danger', t('profile.coldkey.no_avatar'))
  // The current password is asked for only if there is one. The button roles matter: the code
  // below continues only on "confirm".
  const { role, data } = await confirmDialog.present({
    title: t(`profile.coldkey.password_${hasPassword ? 'change' : 'set'}_btn`),
    message: t('profile.coldkey.password_explain'),
    inputs: [...(hasPassword ? [currentPasswordInput()] : []), ...newPasswordInputs()],
    buttons: [
      { text: t('common.cancel'), role: 'cancel' },
      { text: t('common.save'), role: 'confirm' },
    ],
    testId: 'coldkey-password-dialog',
  })
  // Without a password the dialog has no `current` field, so the default opens the keys. For a
  // first password "abcdefgh" the change runs from `DEFAULT_PASSWORD` to "abcdefgh". An empty
  // `current` field stays an empty string and does not turn into the default.
  const { current = DEFAULT_PASSWORD, next = '' } = data
  if (role !== 'confirm') return

  await whileBusy(async () => {
    // The backup has to wait for a successful change, because it is made with the new password.
    if (await reseal(owner.id, current, next, 'profile.coldkey.password_failed_plain'))
      await downloadAccountBackup(next)
  })
}

/**
 * Asks twice: first whether to drop the password at all, then for the current one. Cancelling
 * either dialog leaves the keys as they are.
 */
export async function dropColdKeyPassword(whileBusy: WhileBusy): Promise<void> {
  const owner = await findKeyOwner()
  if (!owner) return showOutcome('danger', t('profile.coldkey.no_avatar'))
  const title = t('profile.coldkey.password_drop_btn')
  const message = t('profile.coldkey.password_drop_confirm')
  if (!(await confirmDialog.confirmDestructive(title, message, title))) return
  const { role, data } = await confirmDialog.present({
    title,
    inputs: [currentPasswordInput()],
    buttons: [
      { text: t('common.cancel'), role: 'cancel' },
      { text: title, role: 'destructive' },
    ],
    defaultRole: 'destructive',
    testId: 'coldkey-password-dialog',
  })
  // The submit button of this dialog has the role "destructive", not "confirm" as in
  // `changeColdKeyPassword`.
  if (role !== 'destructive') return

  await whileBusy(async () => {
    // Sealing with the default password is what dropping means. The success is shown as a warning.
    if (await reseal(owner.id, data.current ?? '', DEFAULT_PASSWORD, 'common.unknown_error'))
      showOutcome('warning', t('profile.coldkey.password_dropped'))
  })
}

/** Returns whether the keys now have the new password. A failure is shown in a toast. */
async function reseal(
  ownerId: string,
  from: string,
  to: string,
  failureKey: string,
): Promise<boolean> {
  try {
    await createLocalColdKeySigner().changePassword(ownerId, from, to)
    return true
  } catch (error) {
    // A wrong password is an ordinary user mistake: it gets its own words and no console entry.
    // Other errors are logged and shown under the caller's key.
    const isWrong = error instanceof WrongColdKeyPasswordError
    if (!isWrong) console.error('[useColdKeySettings] The key password was not changed:', error)
    showOutcome('danger', t(isWrong ? 'profile.coldkey.wrong_password' : failureKey))
    return false
  } finally {
    // Runs after success and failure alike, and before the result reaches the caller. The
    // displayed `hasPassword` is therefore read again before any backup starts.
    await refreshColdKeyState()
  }
}

/** Without this file, a forgotten password or a browser that drops its data costs the account. */
async function downloadAccountBackup(password: string): Promise<void> {
  try {
    // An error from here on is caught in this function. The password has already been changed by
    // then and stays changed; only the backup is reported as failed.
    const { file, missing } = await exportAccountFile(password, password)
    await downloadBackupFile(file, '', defaultAccountFileName())
    if (missing) showOutcome('warning', t('profile.backup.export_incomplete'))
    else showOutcome('success', t('profile.coldkey.password_saved'))
  } catch (error) {
    console.error('[useColdKeySettings] The backup failed:', error)
    showOutcome('danger', t('profile.coldkey.backup_failed'))
  }
}

/**
 * The field name is the key under which both dialogs' callers read the value from `data`.
 */
const currentPasswordInput = (): DialogInput => ({
  name: 'current',
  type: 'password',
  placeholder: t('profile.coldkey.current_placeholder'),
  autocomplete: 'current-password',
  revealable: true,
  attributes: { required: true },
})

/**
 * `changeColdKeyPassword` reads only `next`. The comparison with `confirm` is described to the
 * dialog by `confirmsField` and is not repeated after it closes.
 */
const newPasswordInputs = (): DialogInput[] => [
  {
    name: 'next',
    type: 'password',
    placeholder: t('profile.coldkey.new_placeholder'),
    autocomplete: 'new-password',
    revealable: true,
    minLength: MIN_PASSWORD_LENGTH,
    minLengthMessage: t('profile.backup.password_min'),
  },
  {
    name: 'confirm',
    type: 'password',
    placeholder: t('profile.backup.confirm_placeholder'),
    autocomplete: 'new-password',
    confirmsField: 'next',
    mismatchMessage: t('profile.backup.password_mismatch'),
  },
]
