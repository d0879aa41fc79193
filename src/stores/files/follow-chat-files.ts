import type { StopWatch } from '@/client/contract/types'
import { isFilePartRole } from '@/protocol/events/file-info'
import { watchTable } from '@/storage/db/watch-table'
import { chatFileDescriptions, fileDescriptions } from './file-descriptions'
import type { FileRecord } from './file-record'
import { nodeFiles } from './ports'

/**
 * Delivers the records of a chat's files now and after each change, without deleted ones and parts.
 * After the first time, only the changed rows are read.
 */
export function followChatFiles(
  chatId: string,
  deliver: (files: FileRecord[]) => void,
  fail: (error: unknown) => void,
): StopWatch {
  const files = new Map<string, FileRecord>()
  /** The files to read next, or undefined for all files of the chat. */
  let stale: Set<string> | undefined
  let isReading = false
  let isStopped = false

  async function read(): Promise<void> {
    const ids = stale && [...stale]
    stale = new Set()
    if (!ids) {
      const all = await chatFileDescriptions(chatId)
      files.clear()
      for (const file of all) files.set(file.id, file)
      return
    }
    const changed = await fileDescriptions(ids.map((fileId) => ({ fileId, chatId })))
    for (const [index, id] of ids.entries()) {
      const file = changed[index]
      const isListed = file?.chatId === chatId && !file.isDeleted && !isFilePartRole(file.role)
      if (isListed) files.set(id, file)
      else files.delete(id)
    }
  }

  async function refresh(ids?: readonly string[]): Promise<void> {
    if (ids) for (const id of ids) stale?.add(id)
    else stale = undefined
    // One read at a time, so that an older result cannot overwrite a newer one.
    if (isReading) return
    isReading = true
    try {
      while (!isStopped && stale?.size !== 0) {
        await read()
        if (!isStopped) deliver([...files.values()])
      }
    } catch (error) {
      stale = undefined
      if (!isStopped) fail(error)
    }
    isReading = false
  }

  void refresh()
  const node = nodeFiles()
  const stop = node
    ? node.onRowsChanged((chat) => chat === chatId && void refresh())
    : watchTable('fileMetadata', (ids) => void refresh(ids))
  return () => {
    isStopped = true
    stop()
  }
}
