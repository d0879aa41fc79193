/*
 * Assembles a phone's shell from parts that work on one `ShellDisk`, which is therefore created
 * before them. Files written by the app arrive as base64 chunks, gather under a name among the
 * disk's copies, and are then shared, saved to the downloads or discarded. Both platforms get the
 * system, phone and call plugins, while Android adds chunk storage, device files, folders and
 * updates. The result also exposes the parts themselves, so that a caller can switch their faults
 * and inspect what they recorded.
 */
import { createReadStream } from 'node:fs'
import { stat } from 'node:fs/promises'
import { pipeline } from 'node:stream/promises'
import { fileURLToPath, pathToFileURL } from 'node:url'
import type { BlobChunksPlugin, DeviceFilesPlugin } from '@/files/shell/phone'
import { createCallsPlugin } from './calls'
import { ShellDisk } from './disk'
import { ShellFolders } from './folders'
import { createPhoneFolders } from './phone-folders'
import { createPhoneSystem } from './phone-system'
import { startStream } from './stream'
import { createSystem } from './system'
import type { HandOver, Shell } from './types'

const MAX_WRITE_BYTES = 1024 * 1024

interface PhoneOptions {
  platform?: 'android' | 'ios'
  /** The player needs this to play files. */
  hasStreams?: boolean
}

/** Starts a stand-in for a phone's shell. */
export async function startPhoneShell({
  platform = 'android',
  hasStreams = false,
}: PhoneOptions = {}) {
  const disk = await ShellDisk.create()
  const server = await startStream(disk, async (path, response) => {
    // Headers can't change once the body has started, so the size is looked up before the file is
    // piped.
    response.setHeader('Content-Length', (await stat(disk.checked(path))).size)
    await pipeline(createReadStream(path), response)
  })
  const system = createSystem()
  const phone = createPhoneSystem(disk)
  const calls = createCallsPlugin()
  const folders = new ShellFolders(disk)
  const folderSync = createPhoneFolders(disk, folders)
  const handOvers: HandOver[] = []

  async function handOver(action: HandOver['action'], path: string, mime: string): Promise<void> {
    // `stat` rejects for a missing file, so only a file that exists gets recorded as handed over.
    await stat(disk.checked(path))
    handOvers.push({ action, path, mime })
  }

  const BlobChunks: BlobChunksPlugin = {
    has: async ({ hashes }) => ({ present: disk.heldChunks(hashes) }),
    // A hash that isn't held gives an empty object, so the caller must check for `path`.
    get: async ({ hash }) =>
      disk.heldChunks([hash]).length ? { path: disk.path('chunks', hash) } : {},
    put: ({ hash, data }) => disk.putChunk(hash, Buffer.from(data, 'base64')),
    remove: ({ hashes }) => disk.removeChunks(hashes),
    list: () => disk.listChunks(),
    facts: async () => ({ rows: await disk.chunkFacts() }),
    space: async () => ({ free: disk.free }),
  }

  const staged = (name: string) => disk.path('copies', name)
  const DeviceFiles: DeviceFilesPlugin = {
    async writeChunk({ name, data, append }) {
      const bytes = Buffer.from(data, 'base64')
      // The limit counts decoded bytes and includes its bound: exactly 1,048,576 bytes pass, which
      // is 1,398,104 characters of base64.
      if (bytes.length > MAX_WRITE_BYTES) throw new Error('Too much data for one write')
      await disk.write(staged(name), bytes, append)
    },
    stat: async ({ name }) => (await disk.stat(staged(name))) ?? {},
    shareFile: async ({ name, mime }) => handOver('share', staged(name), mime),
    async saveToDownloads({ name, keep }) {
      const saved = await disk.saveToDownloads(staged(name), name)
      // The staged copy goes only after saving has succeeded, so a failed save can be tried again.
      // With `keep`, it stays under its name for further calls.
      if (!keep) await disk.remove(staged(name))
      return { ...saved, uri: pathToFileURL(saved.location).href }
    },
    discard: async ({ name }) => disk.remove(staged(name)),
    statSaved: async ({ uri }) => (await disk.stat(fileURLToPath(uri))) ?? {},
    openSaved: async ({ uri, mime }) => handOver('open', fileURLToPath(uri), mime),
  }

  const android = {
    BlobChunks,
    DeviceFiles,
    FolderSync: folderSync.plugin,
    ...phone.androidPlugins,
  }
  const shell = {
    platform,
    disk,
    globals: hasStreams ? { stream: server.bridge } : {},
    plugins: {
      ...system.plugins,
      ...phone.plugins,
      KivCalls: calls.plugin,
      ...(platform === 'android' && android),
    },
    url: server.url,
    handOvers,
    calls: [] as string[],
    rejecting: new Set<string>(),
    // The three shut down side by side, and the promise rejects as soon as one of them fails.
    close: () => Promise.all([server.close(), disk.destroy(), folders.close()]),
  } satisfies Shell
  return { ...shell, system, phone, folders, folderSync }
}
