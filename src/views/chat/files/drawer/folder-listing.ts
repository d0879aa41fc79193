import { asFiniteNumber } from '@/base/values'
import type { CollectionRecord } from '@/client/contract/types'
import { isRecord } from '@/protocol/encoding'
import { folderAt, type FolderNode } from '../group-by-folder'

export const FOLDER_SORTS = ['name', 'size', 'date'] as const
export type FolderSort = (typeof FOLDER_SORTS)[number]

export type FolderEntry = Pick<CollectionRecord, 'key' | 'state' | 'pointer'>

export interface FolderFile {
  name: string
  fileId: string | undefined
  size: number | undefined
  mtime: number | undefined
}

/** A subfolder has the `count` of all files beneath it, at any depth. */
export type FolderRow = { name: string; count: number } | FolderFile

/** Lists one folder of the tree: subfolders by name, then the sorted files. */
export function folderListing(
  root: FolderNode<FolderEntry>,
  path: readonly string[],
  sort: FolderSort,
  locale: string,
): FolderRow[] {
  const { folders = [], files = [] } = folderAt(root, path) ?? {}
  const collator = new Intl.Collator(locale)
  const byName = (a: FolderRow, b: FolderRow) => collator.compare(a.name, b.name)
  const weightOf = ({ size = 0, mtime = 0 }: FolderFile) => ({ name: 0, size, date: mtime })[sort]
  return [
    ...Array.from(folders, ([name, { fileCount }]) => ({ name, count: fileCount })).sort(byName),
    ...Array.from(files, ([name, entry]) => readFile(name, entry)).sort(
      (a, b) => weightOf(b) - weightOf(a) || byName(a, b),
    ),
  ]
}

/** Any member can write any values into an entry. */
function readFile(name: string, { state, pointer }: FolderEntry): FolderFile {
  const { z, mt } = isRecord(state) ? state : {}
  const fileId = typeof pointer?.i === 'string' ? pointer.i : undefined
  return { name, fileId, size: asFiniteNumber(z), mtime: asFiniteNumber(mt) }
}
