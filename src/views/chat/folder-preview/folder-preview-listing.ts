import { isNonEmptyString } from '@/base/values'
import type { CollectionRecord, FileEntry } from '@/client/contract/types'
import { mimeFromFileName } from '@/files/describe/file-names'
import { normalizeFolderPath } from '@/folder-sync/links/folder-path'
import { isRecord } from '@/protocol/encoding'
import { ifFinite } from '../files/drawer/folder-listing'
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

const collator = new Intl.Collator('ru')
const byName = ([a]: [string, unknown], [b]: [string, unknown]) => collator.compare(a, b)

const joinPath = (folder: string, name: string): string => (folder ? `${folder}/${name}` : name)

/** Lists a folder by name. An unknown path gives an empty level. */
export function folderLevel(root: ChatFolder, at: string) {
  const folder = folderAt(root, at ? at.split('/') : [])
  const dirs = [...(folder?.folders ?? [])]
    .sort(byName)
    .map(([name, { fileCount, folderCount }]): PreviewDir => ({
      name,
      path: joinPath(at, name),
      files: fileCount,
      dirs: folderCount,
    }))
  const files = [...(folder?.files ?? [])]
    .sort(byName)
    .map(([name, record]) => ({ path: joinPath(at, name), record }))
  return { dirs, files }
}

export function folderListingEntry(
  path: string,
  { pointer, state }: CollectionRecord,
  row: FileEntry | undefined,
): PreviewFile {
  const { n, z } = isRecord(state) ? state : {}
  const name = isNonEmptyString(n) ? n : path.slice(path.lastIndexOf('/') + 1)
  const isKnownMime = row?.mime && row.mime !== 'application/octet-stream'
  const bytesOf = { complete: 'here', partial: 'partial', announced: 'elsewhere' } as const
  return {
    path,
    name,
    fileId: pointer!.i,
    size: ifFinite(z),
    mime: isKnownMime ? row.mime : mimeFromFileName(name),
    bytes: row ? bytesOf[row.state] : 'unknown',
    row,
  }
}
