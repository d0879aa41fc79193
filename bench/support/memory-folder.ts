/*
 * Stands in for the desktop's folder access with a map from file names to contents. A write
 * gathers chunks in `staged` until `commit` turns them into an entry or `discard` drops them. All
 * names share that one staging area, so files must be written one after another.
 */
import type { FolderSyncBridge } from '@/folder-sync/access/desktop-folder-access'

interface MemoryFile {
  size: number
  mtime: number
  bytes: Uint8Array<ArrayBuffer>
}

/** A desktop shell with one folder, whose files live in the page. Its calls cost almost nothing. */
export function memoryFolder() {
  const files = new Map<string, MemoryFile>()
  let staged: Uint8Array<ArrayBuffer>[] = []
  const read = (name: string) => {
    const file = files.get(name)
    if (!file) throw new Error(`${name} is missing`)
    return file
  }
  const bridge: FolderSyncBridge = {
    list: async () => Array.from(files, ([name, { size, mtime }]) => ({ name, size, mtime })),
    stat: async (_, name) => ({ ...read(name), path: name }),
    readChunk: async (_, name, offset, length) => read(name).bytes.slice(offset, offset + length),
    async writeChunk(_, _name, bytes, append) {
      if (!append) staged = []
      // Copies the chunk, so the caller may reuse its buffer.
      staged.push(bytes.slice())
    },
    async commit(_, name) {
      const size = staged.reduce((sum, { length }) => sum + length, 0)
      // Keeps the length but not the contents: chunks of 4 and 6 bytes give a size of 10, yet
      // `readChunk` then returns nothing. Only files from `put` can be read back.
      files.set(name, { size, mtime: Date.now(), bytes: new Uint8Array() })
      staged = []
    },
    discard: async () => void (staged = []),
    pick: async () => null,
    forget: async () => {},
    watch: async () => {},
    unwatch: async () => {},
    onChanged: () => {},
    allowExecutables: async () => false,
    granted: async () => ['/shared'],
    openFile: async () => {},
    reveal: async () => {},
  }
  const put = (name: string, bytes: Uint8Array<ArrayBuffer>, mtime = Date.now() - 60_000) =>
    void files.set(name, { size: bytes.length, mtime, bytes })
  return { bridge, files, put }
}
