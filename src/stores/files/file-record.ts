import type { FileEntry, FileHolder } from '@/client/contract/types'
import type { FileMetadataRow } from '@/storage/schema'

/** A file as the screens show it: its stored row, and what is known about it only at run time. */
export interface FileRecord extends FileMetadataRow {
  /** The members who have answered that they hold the file. */
  holders?: readonly FileHolder[] | undefined
  /** Set by a local node if it finds the file too old or too large to download it by itself. */
  autoSkip?: FileEntry['autoSkip']
  /** Set while the thumbnail is still on its way from a local node. */
  isThumbComing?: true
}

/** Names a file. Behind a local node, an id alone says nothing unless the file's chat is open. */
export type FileInChat = Pick<FileRecord, 'id' | 'chatId'>

/** These fields are large and never change their content, so only their lengths are compared. */
const COMPARED_BY_LENGTH = new Set(['chunks', 'thumb', 'waveform'])

/** Whether two records of a file differ in a way that a screen can show. */
export function fileMetadataChanged(a: FileRecord, b: FileRecord): boolean {
  return Object.keys({ ...a, ...b }).some((field) => {
    const [before, now]: unknown[] = [Reflect.get(a, field), Reflect.get(b, field)]
    if (COMPARED_BY_LENGTH.has(field)) return lengthOf(before) !== lengthOf(now)
    return before !== now && JSON.stringify(before) !== JSON.stringify(now)
  })
}

const lengthOf = (value: unknown): number =>
  typeof value === 'string' || Array.isArray(value) ? value.length : 0

/** Returns a download's progress in whole percent, or undefined if no chunk is missing. */
export function downloadPercent({
  chunks,
  downloadedChunks,
}: Pick<FileRecord, 'chunks' | 'downloadedChunks'>): number | undefined {
  const held = Math.max(0, downloadedChunks)
  return held < chunks.length ? Math.round((held / chunks.length) * 100) : undefined
}
