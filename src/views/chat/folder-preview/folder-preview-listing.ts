import { asFiniteNumber, isNonEmptyString } from '@/base/values'
import type { CollectionRecord, FileEntry } from '@/client/contract/types'
import { mimeFromFileName } from '@/files/describe/file-names'
import { lastSegmentOf, normalizeFolderPath } from '@/folder-sync/links/folder-path'
import { isRecord } from '@/protocol/encoding'
import { folderAt, type FolderNode, groupByFolder } from '../files/group-by-folder'

/** The chat's folder tree. Its files are the records that point to them. */
export type ChatFolder = FolderNode<CollectionRecord>

export interface PreviewDir {
  name: string
  path: string
  /** How many files and folders lie below it, at any depth. */
  files: number
  dirs: number
}

export interface PreviewFile {
  path: string
  name: string
  fileId: string
  size?: number | undefined
  mime: string
  bytes: 'here' | 'partial' | 'elsewhere' | 'unknown'
  /** Undefined if the chat has no such file. */
  row: FileEntry | undefined
}

/** Builds the tree from the collection's records, which any member can write. */
export const chatFolderOf = (records: readonly CollectionRecord[]): ChatFolder =>
  groupByFolder(
    records.flatMap((record) => {
      const path = isNonEmptyString(record.pointer?.i) && normalizeFolderPath(record.key)
      return path ? [[path, record] as const] : []
    }),
  )

const { compare } = new Intl.Collator('ru')

/**
 * Returns the first names in order. Comparing is slow, so names that come too late to be among them
 * are dropped early instead of being sorted.
 */
export function firstByName(names: Iterable<string>, count: number): string[] {
  const first: string[] = []
  let last: string | undefined
  const cut = () => {
    first.sort(compare).splice(count)
    last = first[count - 1]
  }
  for (const name of names) {
    if (last !== undefined && compare(name, last) >= 0) continue
    first.push(name)
    if (first.length >= 2 * count) cut()
  }
  cut()
  return first
}

const joinPath = (folder: string, name: string): string => (folder ? `${folder}/${name}` : name)

/** Lists a folder by name, with its first files. An unknown path gives an empty level. */
export function folderLevel(root: ChatFolder, at: string, fileLimit: number) {
  const { folders, files } =
    folderAt(root, at ? at.split('/') : []) ?? groupByFolder<CollectionRecord>([])
  return {
    dirs: [...folders.keys()].sort(compare).map((name): PreviewDir => {
      const { fileCount, folderCount } = folders.get(name)!
      return { name, path: joinPath(at, name), files: fileCount, dirs: folderCount }
    }),
    files: firstByName(files.keys(), fileLimit).map((name) => ({
      path: joinPath(at, name),
      record: files.get(name)!,
    })),
    total: files.size,
  }
}

export function folderListingEntry(
  path: string,
  { pointer, state }: CollectionRecord,
  row: FileEntry | undefined,
): PreviewFile {
  const { n, z } = isRecord(state) ? state : {}
  const name = isNonEmptyString(n) ? n : lastSegmentOf(path)
  const isKnownMime = row?.mime && row.mime !== 'application/octet-stream'
  const bytesOf = { complete: 'here', partial: 'partial', announced: 'elsewhere' } as const
  return {
    path,
    name,
    fileId: pointer!.i,
    size: asFiniteNumber(z),
    mime: isKnownMime ? row.mime : mimeFromFileName(name),
    bytes: row ? bytesOf[row.state] : 'unknown',
    row,
  }
}
