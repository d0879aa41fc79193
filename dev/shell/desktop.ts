/*
 * Puts the desktop shell together from parts that work on one temporary disk, so chunks, copies,
 * downloads and linked folders are real files below its root. The result holds the bridges under
 * the global names that `installShell` gives to a page, with `system`, `desktop` and `folders`
 * beside them for steering the shell from outside. `chunks` and the storage share `chatOfChunk`.
 */
import { readFile, stat } from 'node:fs/promises'
import type { ChunksBridge, VaultBridge } from '@/files/shell/desktop'
import { assembleTo } from './decrypt'
import { createDesktopFolders } from './desktop-folders'
import { createDesktopSystem } from './desktop-system'
import { ShellDisk } from './disk'
import { ShellFolders } from './folders'
import { createStorage } from './storage'
import { startStream } from './stream'
import { createSystem } from './system'
import type { HandOver, Shell } from './types'

/** Starts a stand-in for the desktop shell. */
export async function startDesktopShell() {
  const disk = await ShellDisk.create()
  const stream = await startStream(disk)
  const chatOfChunk = new Map<string, string | undefined>()
  const handOvers: HandOver[] = []
  const system = createSystem()
  const desktop = createDesktopSystem()
  const folders = new ShellFolders(disk)

  async function handOver(action: HandOver['action'], path: string): Promise<void> {
    // This is Node's `stat`, which rejects if nothing is there, while `disk.stat` gives null. A
    // failed hand-over is therefore not recorded.
    await stat(disk.checked(path))
    handOvers.push({ action, path })
  }

  const chunks: ChunksBridge = {
    has: async (hashes) => disk.heldChunks(hashes),
    get: async (hash) =>
      disk.heldChunks([hash]).length
        ? new Uint8Array(await readFile(disk.path('chunks', hash)))
        : null,
    async put(hash, bytes, chatId) {
      await disk.putChunk(hash, bytes)
      // Set after the write, so that a chunk that did not fit on the disk is not tied to a chat.
      chatOfChunk.set(hash, chatId)
    },
    remove: (hashes) => disk.removeChunks(hashes),
    list: () => disk.listChunks(),
  }

  const vault: VaultBridge = {
    async write(fileId, name, bytes) {
      const path = disk.path('copies', fileId, name)
      await disk.write(path, bytes)
      return path
    },
    async assemble(fileId, name, plan) {
      const path = disk.path('copies', fileId, name)
      await assembleTo(disk, path, plan)
      return path
    },
    stat: (path) => disk.stat(path),
    save: async (path, name) => ({
      ...(await disk.saveToDownloads(path, name)),
      locator: disk.path('downloads'),
    }),
    open: (path) => handOver('open', path),
    reveal: (path) => handOver('reveal', path),
    remove: (path) => disk.remove(path),
    // `disk.path` throws at once on an unsafe name, which `async` turns into a rejection.
    statSaved: async (name) => disk.stat(disk.path('downloads', name)),
    openSaved: async (name) => handOver('open', disk.path('downloads', name)),
    revealSaved: async (name) => handOver('reveal', disk.path('downloads', name)),
  }

  const folderSync = createDesktopFolders(folders, {
    handOver,
    allowsExecutables: () => desktop.settings.allowsExecutables,
  })
  const storage = createStorage(disk, chatOfChunk)
  const shell = {
    platform: 'desktop',
    disk,
    globals: {
      chunks,
      vault,
      folderSync,
      storage,
      stream: stream.bridge,
      ...desktop.globals,
    },
    plugins: system.plugins,
    url: stream.url,
    handOvers,
    calls: [] as string[],
    rejecting: new Set<string>(),
    onPageStart: desktop.setReload,
    // `folders.close` rejects if a name led outside, which makes the whole close reject. The other
    // two have been started by then.
    close: () => Promise.all([stream.close(), disk.destroy(), folders.close()]),
  } satisfies Shell
  return { ...shell, system, desktop, folders }
}
