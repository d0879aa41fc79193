import { DownloadStalledError } from '@/files/transfer/errors'
import { RefusedError } from '@/locales/refusal-words'
import { useChatStore } from '@/stores/chat'
import { clearFileAsked, markFileAsked } from '@/stores/files/asked-files'
import type { FileRecord } from '@/stores/files/file-record'
import { isOffline } from '@/stores/files/is-offline'
import { nodeFiles, whenFileService, whenMediaPreloader } from '@/stores/files/ports'
import { useSpaceStore } from '@/stores/space'

/**
 * Downloads a file that the user has asked for, unless it is complete. Automatic downloads make way
 * for it. Returns the file's record afterwards.
 */
export async function fetchForUser(file: FileRecord): Promise<FileRecord> {
  if (file.downloadStatus === 'complete') return file
  const store = useChatStore()
  // A local node decides by itself what it downloads first.
  const preloader = nodeFiles() ? undefined : await whenMediaPreloader()
  markFileAsked(file.id)
  preloader?.notifyManualDownloadStarted(file.id)
  try {
    await store.ensureFileHere(file.id, file.chatId)
    return (await store.getFileMetadata(file.id, file.chatId)) ?? file
  } catch (error) {
    // Nobody could tell who has the file.
    const isCutOff = error instanceof DownloadStalledError && isOffline(file.chatId)
    throw isCutOff ? new RefusedError({ code: 'offline' }) : error
  } finally {
    clearFileAsked(file.id)
    preloader?.notifyManualDownloadCompleted(file.id)
    // The question about a storage budget comes again after the next download if it fails now.
    useSpaceStore()
      .maybeAsk()
      .catch(() => {})
  }
}

export async function cancelDownload({ id }: FileRecord): Promise<void> {
  clearFileAsked(id)
  await (await whenFileService()).cancelDownload(id)
}
