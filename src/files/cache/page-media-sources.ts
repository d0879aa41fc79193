import { logError } from '@/base/errors'
import type { FileService } from '../service/file-service'
import { shellStream } from '../shell/desktop'
import type { MediaSources } from './media-sources'
import { safeMediaType } from './safe-media-url'

/** Returns null until the services have started. */
type GetFileService = () => FileService | null

/** Reads files through the file service of this page. */
export const pageMediaSources = (getFiles: GetFileService): MediaSources => ({
  async load(fileId, chatId) {
    const files = getFiles()
    if (!files) return undefined
    const row = await files.getFileMetadata(fileId)
    if (row?.downloadStatus !== 'complete' || row.isDeleted)
      return chatId ? files.downloadFile(fileId, chatId) : undefined
    // Chunks can be lost without the row's knowledge, for example from a shell's disk.
    const held = new Set(await files.availableChunks(row.chunks))
    const isWhole = row.chunks.every((hash) => held.has(hash))
    return isWhole ? files.assembleAndDecrypt(row) : files.downloadFile(fileId, row.chatId)
  },

  openRange: async (fileId) => getFiles()?.openRangeReader(fileId),

  async openStreamUrl(fileId) {
    const bridge = shellStream()
    const plan = bridge && (await getFiles()?.streamPlan(fileId))
    if (!plan) return undefined
    return (await bridge.open(fileId, { ...plan, mime: safeMediaType(plan.mime) })) ?? undefined
  },

  closeStream(fileId) {
    shellStream()?.close(fileId).catch(logError('[Media] A stream was not closed:'))
  },
})

/** Fetches the chunks that the desktop shell lacks while it streams a file. */
export function serveStreamNeeds(getFiles: GetFileService): void {
  shellStream()?.onNeed(async (fileId, hashes) => {
    const files = getFiles()
    if (!files) throw new Error('Файлы недоступны: нет соединения с чатом')
    const row = await files.getFileMetadata(fileId)
    if (!row) throw new Error(`Нет объявления файла ${fileId}`)
    await files.fetchChunks(fileId, row.chatId, hashes)
  })
}
