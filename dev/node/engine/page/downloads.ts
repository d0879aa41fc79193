import { effectScope, watch } from 'vue'
import { localUser } from '@/account/current-user'
import { mediaCategoryOf } from '@/files/space/usage'
import { db } from '@/storage/database'
import { changeSettings } from '@/storage/settings/actions'
import { usePreloaderState } from '@/stores/files/use-preloader-state'
import type { Frame } from '../../frame'

interface Download {
  fileId: string
  state: 'active' | 'queued' | 'refused'
  reason?: string
}

/** The view "downloads": the engine's automatic downloads. */
export function watchDownloads(onState: (state: object) => void): () => void {
  const scope = effectScope()
  let latest = 0
  async function show(downloads: readonly Download[]): Promise<void> {
    const turn = ++latest
    const rows = await db.fileMetadata.bulkGet(downloads.map(({ fileId }) => fileId))
    if (turn !== latest || !scope.active) return
    onState({
      downloads: downloads.flatMap(({ fileId, ...download }, index) => {
        const row = rows[index]
        // A file that was refused may since have been downloaded at the user's request.
        if (!row || row.isDeleted || row.downloadStatus === 'complete') return []
        return {
          ...download,
          // Rows are told apart by their ids.
          id: fileId,
          file: fileId,
          chat: row.chatId,
          name: row.name,
          size: row.size,
          kind: mediaCategoryOf(row.mime),
          attempts: download.state === 'active' ? 1 : 0,
          chunksHave: row.downloadedChunks,
          chunksTotal: row.chunks.length,
        }
      }),
    })
  }
  scope.run(() => {
    const { state, queueItems, activeFileIds } = usePreloaderState()
    watch(
      [state, queueItems, activeFileIds],
      ([{ refusals }, queued, active]) =>
        void show([
          ...active.map((fileId) => ({ fileId, state: 'active' as const })),
          ...queued.map(({ fileId }) => ({ fileId, state: 'queued' as const })),
          ...refusals.map(({ fileId, reason }) => ({ fileId, state: 'refused' as const, reason })),
        ]),
      { immediate: true },
    )
  })
  return () => scope.stop()
}

/** The command "autodownload.set". */
export async function setAutoDownload({ maxAgeDays, ...mediaAutoDownload }: Frame): Promise<Frame> {
  // The age limit is shared with the account's other devices, so it is stored only if it differs.
  const isNewAge = maxAgeDays !== localUser()?.settings?.autoDownloadMaxAgeDays
  await changeSettings({
    mediaAutoDownload,
    ...(isNewAge && { autoDownloadMaxAgeDays: maxAgeDays }),
  })
  return {}
}
