import { type MaybeRefOrGetter, onScopeDispose, toValue, watch } from 'vue'
import type { StopWatch } from '@/client/contract/types'
import { filePorts } from '@/files/ports'
import { db } from '@/storage/database'
import { watchTable } from '@/storage/db/watch-table'
import type { FileMetadataRow } from '@/storage/schema'
import type { FileRecord } from './file-record'
import { FileRecords } from './file-records'
import { type NodeFiles, nodeFiles } from './ports'

/** Looks up file records by id. Reading one is reactive for that file alone. */
export type FileMetadata = Pick<FileRecords, 'get' | 'isLoaded'>

const records = new FileRecords({
  readRows: (ids) => nodeFiles()?.records(ids) ?? db.fileMetadata.bulkGet(ids),
  watchRows(listener) {
    const node = nodeFiles()
    return node ? node.onRowsChanged(() => listener()) : watchTable('fileMetadata', listener)
  },
  toRecord,
})

/**
 * Keeps the records of the listed files up to date while the current effect scope lives. Behind a
 * local node, it needs the files' chats, unless they are open anyway.
 */
export function useFileMetadata(
  fileIds: MaybeRefOrGetter<readonly string[]>,
  chatIds: MaybeRefOrGetter<readonly string[]> = [],
): FileMetadata {
  const node = nodeFiles()
  if (node) holdChatRows(node, chatIds)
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

function holdChatRows(node: NodeFiles, chatIds: MaybeRefOrGetter<readonly string[]>): void {
  const held = new Map<string, StopWatch>()
  function hold(wanted: ReadonlySet<string>): void {
    for (const chat of wanted) if (!held.has(chat)) held.set(chat, node.watchChat(chat))
    for (const [chat, release] of held) if (!wanted.has(chat) && held.delete(chat)) release()
  }
  watch(
    () => toValue(chatIds),
    (chats) => hold(new Set(chats)),
    { immediate: true },
  )
  onScopeDispose(() => hold(new Set()))
}

function toRecord(row: FileMetadataRow): FileRecord {
  // A node's rows come with what this page would have to look up.
  if (row.downloadStatus === 'complete' || nodeFiles()) return row
  const files = filePorts.get().fileService?.()
  return {
    ...row,
    holders: files?.holdersOf(row.chatId, row.id),
    downloadStalled: row.downloadStalled ?? files?.liveStallOf(row.chatId, row.id),
    ...files?.unrecordedEndOf(row.id),
  }
}
