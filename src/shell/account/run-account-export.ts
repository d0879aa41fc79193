/*
 * Leads the user through saving an account file: a dialog for the passwords, the caller's `build`
 * under a progress toast, then the download and a toast with the outcome. What goes into the file
 * is decided by `build`. Building and saving are caught separately, so each failure gets its own
 * words, and a failed build ends the export before anything is saved.
 */
import type { ExportedAccount } from '@/client/contract/types'
import { getColdKeySource } from '@/keys/identity/key-source'
import { createLocalColdKeySigner } from '@/keys/identity/local-cold-key'
import { translate as t } from '@/locales'
import { caughtWords } from '@/locales/refusal-words'
import { confirmDialog, type DialogInput } from '../dialogs/dialog-queue'
import { createToast, showToast } from '../dialogs/toast'
import { downloadBackupFile } from './download-backup-file'

const MIN_PASSWORD_LENGTH = 8
/**
 * Must not fall below MIN_PASSWORD_LENGTH, or the dialog would generate passwords that miss its
 * own minimum.
 */
const GENERATED_PASSWORD_LENGTH = 16

export interface AccountExportDialog {
  title: string
  message: string
  /** The identity whose key password opens the keys. */
  ownerId: string | undefined
  /** The name of the saved file, unless the user chooses another. */
  fileName: string
  mayRename?: boolean
  successText: string
  /**
   * `vaultPassword` is undefined if the dialog had no field for it, which is so when the owner has
   * no key password.
   */
  build(password: string, vaultPassword: string | undefined): Promise<ExportedAccount>
}

/** Asks for the passwords, builds an account file and saves it. Tells the user how that went. */
export async function runAccountExport(dialog: AccountExportDialog): Promise<void> {
  // Ends before any password is asked for, since no file is built while the keys come from this
  // source.
  if (getColdKeySource() === 'lockhold')
    return toast('warning', t('profile.backup.export_in_lockhold'), 6000)
  const data = await askPasswords(dialog)
  if (!data) return

  const progress = await createToast({ message: t('profile.backup.encrypting') })
  await progress.present()
  let exported: ExportedAccount
  try {
    exported = await dialog.build(data.password ?? '', data.vault)
  } catch (error) {
    console.error('[BackupSection] Выгрузка копии учётки не состоялась:', error)
    return await toast('danger', caughtWords(error, t, 'profile.backup.export_failed_plain'))
  } finally {
    // Runs after a failure too, once the error toast in the `catch` block has been awaited.
    await progress.dismiss()
  }
  try {
    const { location } = await downloadBackupFile(
      exported.file,
      data.filename ?? '',
      dialog.fileName,
    )
    // A file with something missing is still saved; the user gets a warning in place of the
    // success text.
    const outcome = exported.missing ? t('profile.backup.export_incomplete') : dialog.successText
    const place = location && `\n${t('files.saved_to', { location })}`
    await toast(exported.missing ? 'warning' : 'success', outcome + place)
  } catch (error) {
    await toast('danger', caughtWords(error, t, 'chat_view.save_failed'), 4000)
  }
}

async function askPasswords({ title, message, ownerId, fileName, mayRename }: AccountExportDialog) {
  // Without an owner, the signer is not asked and the dialog leaves out the key password.
  const hasKeyPassword =
    ownerId !== undefined && (await createLocalColdKeySigner().hasUserPassword(ownerId))
  const name: DialogInput = {
    name: 'filename',
    type: 'text',
    label: t('profile.backup.filename_label'),
    value: fileName,
    placeholder: fileName,
  }
  // The answers come back under the `name` of each input, so these names must match the
  // `password`, `vault` and `filename` that `runAccountExport` reads.
  const { role, data } = await confirmDialog.present({
    title,
    message,
    inputs: [
      ...newPasswordInputs(),
      ...(hasKeyPassword ? [keyPasswordInput()] : []),
      ...(mayRename ? [name] : []),
    ],
    buttons: [
      { text: t('common.cancel'), role: 'cancel' },
      { text: t('profile.backup.btn_export'), role: 'confirm' },
    ],
    testId: 'export-account-dialog',
  })
  return role === 'confirm' ? data : undefined
}

/**
 * `{min}` and `{left}` are passed as their own values, so they survive the translation and can be
 * filled in later. The second field points to the first by name, so renaming `password` means
 * changing `confirmsField` as well.
 */
const newPasswordInputs = (): DialogInput[] => [
  {
    name: 'password',
    type: 'password',
    label: t('profile.backup.password_label'),
    placeholder: t('profile.backup.password_placeholder'),
    autocomplete: 'new-password',
    revealable: true,
    minLength: MIN_PASSWORD_LENGTH,
    minLengthMessage: t('profile.backup.password_min_live', { min: '{min}', left: '{left}' }),
    generate: { label: t('profile.backup.generate_password'), length: GENERATED_PASSWORD_LENGTH },
  },
  {
    name: 'confirm',
    type: 'password',
    placeholder: t('profile.backup.confirm_placeholder'),
    autocomplete: 'new-password',
    confirmsField: 'password',
    mismatchMessage: t('profile.backup.password_mismatch'),
    awaitedMessage: t('profile.backup.confirm_awaited'),
  },
]

const keyPasswordInput = (): DialogInput => ({
  name: 'vault',
  type: 'password',
  label: t('profile.coldkey.password_label'),
  placeholder: t('profile.coldkey.current_placeholder'),
  autocomplete: 'current-password',
  revealable: true,
  attributes: { required: true },
  awaitedMessage: t('profile.backup.vault_awaited'),
})

const toast = (color: string, message: string, duration = 3000): Promise<void> =>
  showToast({ message, duration, color })
