/*
 * Serves the phone's folder plugin from real folders on disk. Calls that name a folder carry a
 * content URI, which is turned back into a path before the shared `ShellFolders` does the work.
 * Reading a whole file copies it into the disk's staging area, while writing goes the other way:
 * chunks are staged under a name, then committed into a folder or discarded. The returned `faults`
 * and `allFiles` are consulted during each call, so a change to them takes effect from the next
 * one.
 */
import { randomUUID } from 'node:crypto'
import { copyFile, mkdir } from 'node:fs/promises'
import { basename, dirname } from 'node:path'
import { mimeFromFileName } from '@/files/describe/file-names'
import type { FolderSyncPlugin } from '@/folder-sync/access/android-folder-access'
import type { ShellDisk } from './disk'
import type { ShellFolders } from './folders'

const TREE = 'content://documents/tree/'

/** Returns the URI by which a phone's app knows a folder. */
export const folderUriOf = (path: string): string => TREE + encodeURIComponent(path)

const pathOf = (uri: string): string => decodeURIComponent(uri.slice(TREE.length))

/** Creates a stand-in for the plugin "FolderSync", and switches for it. */
export function createPhoneFolders(disk: ShellDisk, folders: ShellFolders) {
  const faults = {
    /** The folder's provider hands out streams, in which nobody can seek. */
    hasOnlyStreams: false,
    /** The folder's provider has no paths. */
    hasNoPaths: false,
    refusesAllFiles: false,
  }
  const allFiles = { supported: true, granted: false }

  const plugin = folders.observe<Required<FolderSyncPlugin>>({
    async listFolder({ uri }) {
      const entries = await folders.list(pathOf(uri), { deep: false })
      return {
        entries: entries.map((entry) => ({
          ...entry,
          mime: mimeFromFileName(entry.name),
          document: `document:${entry.name}`,
        })),
      }
    },
    async readFile({ uri, name }) {
      // The random name keeps two reads of the same file apart. The copy stays until its path is
      // passed to `releaseFile`.
      const path = disk.path('staged', randomUUID())
      await mkdir(dirname(path), { recursive: true })
      await copyFile(await folders.find(pathOf(uri), name), path)
      return { path }
    },
    releaseFile: ({ path }) => disk.remove(path),
    async readRange({ uri, name, offset, length }) {
      if (faults.hasOnlyStreams) throw withCode('not-seekable', 'The provider gives a stream')
      const bytes = await folders.read(pathOf(uri), name, offset, length)
      return { data: Buffer.from(bytes).toString('base64') }
    },
    async locate({ uri, name }) {
      if (faults.hasNoPaths) throw withCode('no-path', 'The provider has no paths')
      // A missing file is recognized by the text of the message and gets the code `not-found`;
      // other errors pass through unchanged.
      const stat = await folders.stat(pathOf(uri), name).catch((error: Error) => {
        throw error.message.includes('ENOENT') ? withCode('not-found', error.message) : error
      })
      return {
        location: stat.path,
        size: stat.size,
        mtime: stat.mtime,
        document: `document:${name}`,
      }
    },
    writeChunk: ({ name, data, append }) =>
      folders.stage(name, Buffer.from(data, 'base64'), append),
    commitFile: ({ uri, name }) => folders.commit(pathOf(uri), name, name),
    discardFile: ({ name }) => folders.discard(name),
    async pickFolder() {
      const path = folders.pick()
      return path ? { uri: folderUriOf(path), label: basename(path) } : { cancelled: true }
    },
    forgetFolder: async ({ uri }) => void folders.granted.delete(pathOf(uri)),
    async watchFolder({ uri }) {
      folders.watch(pathOf(uri))
      return { watching: true }
    },
    unwatchFolder: async ({ uri }) => folders.unwatch(pathOf(uri)),
    grantedFolders: async () => ({
      folders: [...folders.granted].map((path) => ({ uri: folderUriOf(path) })),
    }),
    // Unlike `locate`, this reports the missing path as an answer with a code and does not reject.
    treePath: async ({ uri }) =>
      faults.hasNoPaths
        ? { code: 'no-path', reason: 'The provider has no paths' }
        : { path: pathOf(uri) },
    // The answer is a copy, so it keeps the state of this moment when the switches change later.
    allFilesAccess: async () => ({ ...allFiles }),
    async openAllFilesAccess() {
      // Assigns the outcome either way, so opening the settings while `refusesAllFiles` is on also
      // takes back an earlier grant.
      allFiles.granted = allFiles.supported && !faults.refusesAllFiles
    },
    addListener: (_event, listener) =>
      folders.onChanged((path) => listener({ uri: folderUriOf(path) })),
  })
  return { plugin, faults, allFiles }
}

const withCode = (code: string, message: string): Error =>
  Object.assign(new Error(message), { code })
