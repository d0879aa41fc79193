/** A folder of a tree that is given as paths. */
export interface FolderNode<Entry> {
  readonly folders: Map<string, FolderNode<Entry>>
  readonly files: Map<string, Entry>
  /** How many files and folders lie below it, at any depth. */
  fileCount: number
  folderCount: number
}

const emptyFolder = <Entry>(): FolderNode<Entry> => ({
  folders: new Map(),
  files: new Map(),
  fileCount: 0,
  folderCount: 0,
})

/** Any member can write a path of thousands of levels. What lies deeper is part of the file's name. */
const MAX_DEPTH = 64

/** Turns paths with "/" between their parts into a tree, and returns its root. */
export function groupByFolder<Entry>(
  entries: Iterable<readonly [path: string, entry: Entry]>,
): FolderNode<Entry> {
  const root = emptyFolder<Entry>()
  for (const [path, entry] of entries) {
    const names = path.split('/')
    const fileName = names.splice(MAX_DEPTH).join('/') || names.pop()!
    const parents = [root]
    for (const name of names) {
      const parent = parents.at(-1)!
      let folder = parent.folders.get(name)
      if (!folder) {
        parent.folders.set(name, (folder = emptyFolder()))
        for (const each of parents) each.folderCount++
      }
      parents.push(folder)
    }
    const { files } = parents.at(-1)!
    if (!files.has(fileName)) for (const each of parents) each.fileCount++
    files.set(fileName, entry)
  }
  return root
}

/** Returns undefined if the tree has no such folder. */
export const folderAt = <Entry>(
  root: FolderNode<Entry>,
  path: readonly string[],
): FolderNode<Entry> | undefined =>
  path.reduce<FolderNode<Entry> | undefined>((folder, name) => folder?.folders.get(name), root)
