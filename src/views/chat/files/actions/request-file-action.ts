import { logError } from '@/base/errors'
import { localStorageKeys } from '@/platform/local-storage'
import { awaitPageNote } from '@/platform/tabs/page-notes'
import { isRecord } from '@/protocol/encoding'
import { DOWNLOAD_ALL_PREFIX } from '@/stores/files/asked-files'
import type { FileRequest } from '../../../messages/component-types'

/** Carries out a file action and reports its result in a toast. The actions load at first use. */
export const requestFileAction = (request: FileRequest): Promise<void> =>
  import('./run-file-action')
    .then(({ runFileAction }) => runFileAction(request))
    .catch(logError('[FileActions] An action did not run:'))

/** Fetches what "Download all" had still to fetch when its page was closed. */
export function resumeDownloadAll(): void {
  for (const key of localStorageKeys(DOWNLOAD_ALL_PREFIX))
    awaitPageNote(key).then((note) => {
      if (!isRecord(note) || !Array.isArray(note.fileIds)) return undefined
      const [chatId, fileIds] = [String(note.chatId), note.fileIds.map(String)]
      return requestFileAction({ action: 'download-all', chatId, fileIds })
    }, logError('[FileActions] "Download all" was not resumed:'))
}
