import { execFile } from 'node:child_process'
import { mkdir, readdir, readFile, utimes, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { promisify } from 'node:util'
import { onTestFinished } from 'vitest'
import { createDesktopFolders } from '@dev/shell/desktop-folders'
import { ShellDisk } from '@dev/shell/disk'
import { ShellFolders } from '@dev/shell/folders'
import {
  desktopFolderAccess,
  type FolderSyncBridge,
} from '@/folder-sync/access/desktop-folder-access'
import type { FolderAccess } from '@/folder-sync/access/folder-access'
import { createFolderSync, type FolderSync } from '@/folder-sync/create'
import type { FolderLinkOptions } from '@/folder-sync/links/folder-link'
import type { ChatClient } from '../chat/chat-client'
import { filesOf } from '../files/file-members'
import { chatsOf } from './folder-passes'

const NEVER = new Promise<never>(() => {})

/** One user's folder on a real disk, inside a stand-in desktop shell. */
export class SyncedFolder {
  private constructor(
    readonly path: string,
    readonly folders: ShellFolders,
    readonly disk: ShellDisk,
    readonly bridge: FolderSyncBridge,
    readonly access: FolderAccess,
  ) {}

  static async create(): Promise<SyncedFolder> {
    const disk = await ShellDisk.create()
    const folders = new ShellFolders(disk)
    onTestFinished(async () => {
      await folders.close()
      await disk.destroy()
    })
    const path = await folders.create('shared')
    folders.granted.add(path)
    const bridge = createDesktopFolders(folders, {
      handOver: async () => {},
      allowsExecutables: () => true,
    })
    return new SyncedFolder(path, folders, disk, bridge, desktopFolderAccess(bridge))
  }

  /** Returns a bridge whose calls never return once the client's page is closed. */
  bridgeFor({ fuse }: ChatClient): FolderSyncBridge {
    const guarded = Object.entries(this.bridge).map(([name, call]: [string, unknown]) => [
      name,
      async (...args: unknown[]) => {
        if (fuse.isBlown) return NEVER
        const result: unknown = await (call as (...args: unknown[]) => unknown)(...args)
        return fuse.isBlown ? NEVER : result
      },
    ])
    // Each method keeps its parameters and result.
    return Object.fromEntries(guarded) as FolderSyncBridge
  }

  /** Starts folder sync for a client. */
  async sync(client: ChatClient): Promise<FolderSync> {
    const sync = createFolderSync({
      db: client.db,
      deps: chatsOf(client.service, () => client.avatar),
      access: this.access,
      fileEvents: filesOf(client),
      intervalMs: 1000,
    })!
    onTestFinished(() => sync.stop())
    void client.fuse.blown.then(() => sync.stop())
    await sync.start()
    return sync
  }

  /** Links the folder to a chat, both ways unless the options say otherwise. */
  async link(client: ChatClient, chatId: string, options: Partial<FolderLinkOptions> = {}) {
    const sync = await this.sync(client)
    const folder = { uri: this.path, label: 'shared' }
    await sync.linkPicked(chatId, folder, { direction: 'both', ...options })
    return sync
  }

  /** Puts in a file that was last changed a minute ago, so that it is known to be whole. */
  async put(name: string, content: string | Uint8Array, ageMs = 60_000): Promise<void> {
    const path = join(this.path, name)
    await mkdir(dirname(path), { recursive: true })
    await writeFile(path, content)
    const time = new Date(Date.now() - ageMs)
    await utimes(path, time, time)
  }

  read = (name: string): Promise<string> => readFile(join(this.path, name), 'utf8')

  /** Lists all files by their path. */
  async names(): Promise<string[]> {
    const entries = await readdir(this.path, { recursive: true, withFileTypes: true })
    return entries
      .filter((entry) => entry.isFile())
      .map((entry) => join(entry.parentPath, entry.name).slice(this.path.length + 1))
      .sort()
  }
}

/** Throws with a list of the differences, unless both folders hold the same files. */
export const compareFolders = (a: SyncedFolder, b: SyncedFolder) =>
  promisify(execFile)('diff', ['-r', a.path, b.path])
