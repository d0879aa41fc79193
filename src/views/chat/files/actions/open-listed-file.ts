import { watch } from 'vue'
import { translate } from '@/locales'
import { showToast } from '@/shell/dialogs/toast'
import { useChatStore } from '@/stores/chat'
import { hasAskedFileWaited } from '@/stores/files/asked-files'
import type { FileInChat } from '@/stores/files/file-record'
import { isOffline } from '@/stores/files/is-offline'
import { screenState } from '@/stores/screen-state'
import { downloadStallKey } from '../../../messages/files/file-notes'
import { requestFileAction } from './request-file-action'

/**
 * Opens a file that was picked from a list. Its card in the timeline may be far away, so toasts tell what
 * that would show of the download.
 */
export async function openListedFile({ id: fileId, chatId }: FileInChat): Promise<void> {
  const store = useChatStore()
  const show = (key: string, duration: number) =>
    void showToast({ message: translate(key), duration })
  const stopWaiting = watch(
    () => hasAskedFileWaited(fileId),
    (hasWaited) => hasWaited && show('folderSync.preview_download_started', 2000),
    { immediate: true },
  )
  await requestFileAction({ action: 'file-open', chatId, fileId })
  stopWaiting()
  const file = await store.getFileMetadata(fileId, chatId)
  const { isOnline } = screenState().presence
  const stall = file && downloadStallKey(file, store.currentUserDid ?? undefined, isOnline)
  // Offline, the action itself has told why the file does not come.
  if (stall && !isOffline(chatId)) show(stall, 4000)
}
