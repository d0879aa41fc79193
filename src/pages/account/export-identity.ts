/*
 * Fills in an account export for one identity and runs it inside `whileBusy`. The export hands
 * both passwords to `build`, which makes the file from the DID. In the file name, "Anna B."
 * becomes "anna-b-", followed by a hyphen and the time in milliseconds.
 */
import { translate as t } from '@/locales'
import { exportAvatarFile } from '@/shell/account/export-account-file'
import { runAccountExport } from '@/shell/account/run-account-export'
import type { AvatarRow } from '@/storage/schema'
import type { WhileBusy } from '@/stores/use-busy'

/** Saves an account file with this identity only. */
export const exportIdentity = ({ id, did, name }: AvatarRow, whileBusy: WhileBusy): Promise<void> =>
  whileBusy(() =>
    runAccountExport({
      title: t('profile.keys.export_title'),
      message: t('profile.keys.export_message'),
      ownerId: id,
      fileName: `kiv-avatar-${name.replace(/[^a-z\d]/gi, '-').toLowerCase()}-${Date.now()}`,
      successText: t('profile.keys.export_success'),
      async build(password, vaultPassword) {
        // The DID selects the identity to export, so `build` rejects without one.
        if (!did) throw new Error('DID аватара неизвестен — копию собрать не из чего')
        return exportAvatarFile(did, password, vaultPassword)
      },
    }),
  )
