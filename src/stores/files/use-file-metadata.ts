import { effectScope, type MaybeRefOrGetter, onScopeDispose, toValue, watch } from 'vue'
import { localUser } from '@/account/current-user'
import { autoDownloadContextOf, autoSkipOf } from '@/files/auto/auto-download-decision'
import { filePorts } from '@/files/ports'
import { db } from '@/storage/database'
import { watchTable } from '@/storage/db/watch-table'
import type { FileMetadataRow } from '@/storage/schema'
import type { FileRecord } from './file-record'
import { FileRecords } from './file-records'
import { nodeFiles } from './ports'

/** Looks up file records by id. Reading one is reactive for that file alone. */
export type FileMetadata = Pick<FileRecords, 'get' | 'isLoaded'>

const records = new FileRecords({
  readRows: async (ids) => {
    const node = nodeFiles()
    return node ? ids.map((id) => node.record(id)) : db.fileMetadata.bulkGet(ids)
  },
  watchRows(listener) {
    const node = nodeFiles()
    if (node) return node.onRowsChanged(() => listener())
    // The scope is detached, because the watch outlives the component that caused it.
    const scope = effectScope(true)
    scope.run(() => {
      onScopeDispose(watchTable('fileMetadata', listener))
      watch(settings, () => listener())
    })
    return () => scope.stop()
  },
  toRecord,
})

/** Keeps the records of the listed files up to date while the current effect scope lives. */
export function useFileMetadata(fileIds: MaybeRefOrGetter<readonly string[]>): FileMetadata {
  let release: (() => void) | undefined
  watch(
    () => toValue(fileIds),
    (ids) => {
      // The new ids are held first, so that a file in both lists keeps its record.
      const releaseEarlier = release
      release = records.hold(ids)
      releaseEarlier?.()
    },
    { immediate: true },
  )
  onScopeDispose(() => release?.())
  return records
}

const settings = () => localUser()?.settings ?? null

function toRecord(row: FileMetadataRow): FileRecord {
  // A node's rows come with what this page would have to look up.
  if (row.downloadStatus === 'complete' || nodeFiles()) return row
  const files = filePorts.get().fileService?.()
  return {
    ...row,
    holders: files?.holdersOf(row.chatId, row.id),
    downloadStalled: row.downloadStalled ?? files?.liveStallOf(row.chatId, row.id),
    autoSkip: autoSkipOf(row, autoDownloadContextOf(settings())),
  }
}
