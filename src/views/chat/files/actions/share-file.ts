import { getMediaBlobCache } from '@/files/cache/get-media-blob-cache'
import { saveBlobToDevice, shareBlob } from '@/files/vault/save-blob'
import { translate } from '@/locales'
import { confirmDialog } from '@/shell/dialogs/dialog-queue'
import type { FileRecord } from '@/stores/files/file-record'
import { escapeHtml } from '@/text/escape-html'
import { fetchForUser } from './fetch-for-user'
import { displayName, toast } from './file-toasts'
import { prepareVault } from './prepare-vault'
import { withFileBytes } from './save-file'

/** Opens the system's share sheet for a file, or saves the file where there is no sheet. */
export async function share(file: FileRecord): Promise<void> {
  await fetchForUser(file)
  const vault = await prepareVault()
  if (await vault.share(file.id, file.chatId, file.name).catch(logNotShared)) return

  const cached = getMediaBlobCache().peekBlob(file.id)
  if (cached) return shareOrSave(cached, file)
  await withFileBytes(file, async (blob) => {
    // Browsers share only right after a press, and decrypting may have taken longer than that.
    const isConfirmed = await confirmDialog.confirm(
      translate('files.share_ready_title'),
      escapeHtml(displayName(file)),
      translate('files.share'),
    )
    if (isConfirmed) await shareOrSave(blob, file)
  })
}

async function shareOrSave(blob: Blob, { name }: FileRecord): Promise<void> {
  if (await shareBlob(blob, name).catch(logNotShared)) return
  await saveBlobToDevice(blob, name)
  toast(translate('files.share_unavailable'), 3000, 'warning')
}

function logNotShared(error: unknown): false {
  console.warn('[FileActions] A file could not be shared:', error)
  return false
}
