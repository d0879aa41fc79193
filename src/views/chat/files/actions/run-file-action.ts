import { ConcurrencyLimiter } from '@/base/limiter'
import { SingleFlight } from '@/base/single-flight'
import { sleep } from '@/base/sleep'
import { randomUuid } from '@/base/uuid'
import { DOWNLOADS_AT_ONCE } from '@/files/service/download-lanes'
import { translate } from '@/locales'
import { keepPageNote } from '@/platform/tabs/page-notes'
import { useChatStore } from '@/stores/chat'
import {
  clearFileAsked,
  DOWNLOAD_ALL_PREFIX,
  isFileAsked,
  markFileQueued,
} from '@/stores/files/asked-files'
import type { FileRecord } from '@/stores/files/file-record'
import type { FileAction, FileRequest } from '../../../messages/component-types'
import { shownViewer } from '../../screen/viewer/shown-viewer'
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

export async function runFileAction(request: FileRequest): Promise<void> {
  const { action, chatId } = request
  if ('fileId' in request) {
    const { fileId } = request
    await runOnce(`${action} ${fileId}`, () => runOnFile(fileId, chatId, HANDLERS[request.action]))
  } else if (action === 'save-all') {
    const { fileIds } = request
    await runOnce(`${action} ${fileIds.join()}`, () => saveAll(fileIds, chatId))
  } else {
    await downloadAll(request.fileIds, chatId)
  }
}

/** A double press, and any press while the same action is still running, counts once. */
const runOnce = (action: string, run: () => Promise<void>): Promise<unknown> =>
  running.share(HANDLERS, action, async () => {
    const pause = sleep(DOUBLE_PRESS_MS)
    await run()
    // An open media viewer covers the file, so a double press cannot reach it. Do not wait then, or a press soon after
    // the viewer is closed would be ignored.
    if (!shownViewer.state.isOpen) await pause
  })

/** Downloads the files in order, as many at once as the engine does. */
async function downloadAll(fileIds: readonly string[], chatId: string): Promise<void> {
  // This also shows the pictures that have arrived by themselves and are still drawn as cards.
  for (const fileId of fileIds) markFileQueued(fileId)
  // The next page goes on with the files that still wait for their turn if this one is closed.
  const changeNote = keepPageNote(DOWNLOAD_ALL_PREFIX + randomUuid(), { chatId, fileIds })
  const turns = new ConcurrencyLimiter(DOWNLOADS_AT_ONCE)
  const fetchOne = async (fileId: string) => {
    await runOnFile(fileId, chatId, [fetchForUser, 'chat_view.download_failed'])
    clearFileAsked(fileId)
    changeNote({ chatId, fileIds: fileIds.filter(isFileAsked) })
  }
  await Promise.all(fileIds.map((fileId) => turns.run(() => fetchOne(fileId))))
  changeNote()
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
