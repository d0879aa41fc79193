import { ConcurrencyLimiter } from '@/base/limiter'
import { SingleFlight } from '@/base/single-flight'
import { sleep } from '@/base/sleep'
import { DOWNLOADS_AT_ONCE } from '@/files/service/download-lanes'
import { translate } from '@/locales'
import { useChatStore } from '@/stores/chat'
import { clearFileAsked, markFileQueued } from '@/stores/files/asked-files'
import type { FileRecord } from '@/stores/files/file-record'
import type { FileAction, FileRequest } from '../../../messages/component-types'
import { attachPart, deleteFile, editInfo } from './change-file'
import { cancelDownload, fetchForUser } from './fetch-for-user'
import { reportFailure, toast } from './file-toasts'
import { install } from './install-offers'
import { download, open, openInApp, preview, reveal } from './open-file'
import { saveAll, saveWithToast } from './save-file'
import { setRingtone } from './set-ringtone'
import { share } from './share-file'

type Handler = [run: (file: FileRecord) => Promise<unknown>, failureKey: string, toastMs?: number]

const HANDLERS: Record<FileAction, Handler> = {
  'file-download': [download, 'chat_view.download_failed'],
  'file-cancel-download': [cancelDownload, 'common.error'],
  'file-open': [open, 'chat_view.open_failed'],
  'preview-image': [preview, 'chat_view.preview_failed'],
  'file-save': [saveWithToast, 'chat_view.save_failed', 3000],
  'file-share': [share, 'chat_view.share_failed'],
  'file-reveal': [reveal, 'chat_view.open_failed', 3000],
  'file-open-in': [openInApp, 'chat_view.open_failed', 3000],
  'file-install': [install, 'files.install_failed', 3000],
  'file-delete': [deleteFile, 'chat_view.delete_file_failed'],
  'file-info': [editInfo, 'chat_view.save_failed'],
  'file-attach-part': [attachPart, 'chat_view.save_failed', 3000],
  'file-set-ringtone': [setRingtone, 'call.ringtone.error_failed', 3000],
}

const DOUBLE_PRESS_MS = 500

const running = new SingleFlight<typeof HANDLERS, unknown>()

/** A double press, and any press while the same action is still running, counts once. */
export async function runFileAction(request: FileRequest): Promise<void> {
  const { chatId } = request
  if ('fileId' in request) {
    const { action, fileId } = request
    const run = () =>
      Promise.all([runOnFile(fileId, chatId, HANDLERS[action]), sleep(DOUBLE_PRESS_MS)])
    await running.share(HANDLERS, `${action} ${fileId}`, run)
    return
  }
  if (request.action === 'save-all') return saveAll(request.fileIds, chatId)
  await downloadAll(request.fileIds, chatId)
}

/** Downloads the files in order, as many at once as the engine does. */
async function downloadAll(fileIds: readonly string[], chatId: string): Promise<void> {
  // This also shows the pictures that have arrived by themselves and are still drawn as cards.
  for (const fileId of fileIds) markFileQueued(fileId)
  const turns = new ConcurrencyLimiter(DOWNLOADS_AT_ONCE)
  const fetchOne = async (fileId: string) => {
    await runOnFile(fileId, chatId, [fetchForUser, 'chat_view.download_failed'])
    clearFileAsked(fileId)
  }
  await Promise.all(fileIds.map((fileId) => turns.run(() => fetchOne(fileId))))
}

async function runOnFile(
  fileId: string,
  chatId: string,
  [run, failureKey, toastMs]: Handler,
): Promise<void> {
  try {
    const file = await useChatStore().getFileMetadata(fileId, chatId)
    if (file && !file.isDeleted) {
      await run(file)
      return
    }
    clearFileAsked(fileId)
    toast(translate('collections.unavailable_file'), toastMs, 'warning')
  } catch (error) {
    reportFailure(error, failureKey, toastMs)
  }
}
