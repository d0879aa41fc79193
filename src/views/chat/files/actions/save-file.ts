/*
 * Saves chat files to the device, fetching each one first if needed. The vault gets the first try,
 * and if it returns nothing, the decrypted bytes are leased from the cache and saved as a blob.
 */
import { getMediaBlobCache } from '@/files/cache/get-media-blob-cache'
import { saveBlobToDevice } from '@/files/vault/save-blob'
import { translate } from '@/locales'
import { useChatStore } from '@/stores/chat'
import type { FileRecord } from '@/stores/files/file-record'
import { fetchForUser } from './fetch-for-user'
import { failureText, toast } from './file-toasts'
import { prepareVault } from './prepare-vault'

/**
 * Errors pass through to the caller, which reports them. An empty location gives the text without
 * a place.
 */
export async function saveWithToast(file: FileRecord): Promise<void> {
  const { location } = await save(file)
  toast(location ? translate('files.saved_to', { location }) : translate('files.saved'))
}

/** Saves the files one by one, and reports the result in a single toast. */
export async function saveAll(fileIds: readonly string[], chatId: string): Promise<void> {
  // One failed file does not stop the rest. Only the first reason is shown: with one failure among
  // three files, the toast gets `saved: 2`, `total: 3` and that reason.
  const failures: string[] = []
  for (const fileId of fileIds) {
    try {
      const file = await useChatStore().getFileMetadata(fileId, chatId)
      if (!file) throw new Error(`File metadata not found: ${fileId}`)
      await save(file)
    } catch (error) {
      failures.push(failureText(error, 'chat_view.save_failed'))
    }
  }
  const [reason] = failures
  const counts = { saved: fileIds.length - failures.length, total: fileIds.length }
  if (reason === undefined) toast(translate('files.saved_all', counts))
  else toast(translate('files.saved_all_partial', { ...counts, reason }), 3000, 'danger')
}

async function save(file: FileRecord): Promise<{ location: string }> {
  await fetchForUser(file)
  const saved = await (await prepareVault()).save(file.id, file.chatId, file.name)
  return saved ?? withFileBytes(file, (blob) => saveBlobToDevice(blob, file.name))
}

/** Leases a file's decrypted bytes for the duration of `use`. */
export async function withFileBytes<Result>(
  { id, chatId }: FileRecord,
  use: (blob: Blob) => Promise<Result>,
): Promise<Result> {
  const lease = await getMediaBlobCache().acquire(id, chatId)
  if (!lease) throw new Error(`The bytes of file ${id} are not available`)
  try {
    // The `await` is needed: without it, `finally` would release the lease while `use` is still
    // working.
    return await use(lease.blob)
  } finally {
    lease.release()
  }
}
