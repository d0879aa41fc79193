/*
 * Lets the app pick, watch, read and write Android folders by passing each request to the shell's
 * plugin. `androidFolderAccess` handles picking, grants and change events, and holds one adapter
 * for the files themselves. In the adapter, a listing records document ids that later range reads
 * and lookups send along. A write stages its content under the file's name first and commits it to
 * the folder afterwards.
 */
import { logError } from '@/base/errors'
import { KeyedQueue } from '@/base/keyed-queue'
import { mimeFromFileName } from '@/files/describe/file-names'
import { deviceFileUrl } from '@/files/shell/phone'
import { stageBlob } from '@/files/vault/stage-blob'
import { base64ToUint8Array, type Bytes } from '@/protocol/encoding'
import {
  type AllFilesAccess,
  type FolderAccess,
  type FolderAdapter,
  type FolderEntry,
  type FolderLocation,
  type FolderPath,
  FolderRangeRefusal,
  toFolderRangeRefusal,
} from './folder-access'
import { lastSegmentOf } from '../links/folder-path'

/** For how many folders the provider's document ids are remembered. */
export const REMEMBERED_FOLDER_COUNT = 2

/** A file of a folder. With the provider's own id for it, `document`, it is found faster. */
interface FolderItem {
  uri: string
  name: string
  document?: string
}

/**
 * The Android shell's plugin "FolderSync". Its errors may carry a `code`. Older shells lack the
 * optional methods.
 */
export interface FolderSyncPlugin {
  /** Lists the files of the top level. */
  listFolder(args: { uri: string }): Promise<{ entries: (FolderEntry & { document?: string })[] }>
  /** Copies the file to a temporary path, until `releaseFile` is called. */
  readFile(args: { uri: string; name: string }): Promise<{ path: string }>
  releaseFile(args: { path: string }): Promise<void>
  /** `data` is base64. */
  readRange(args: FolderItem & { offset: number; length: number }): Promise<{ data: string }>
  locate?(args: FolderItem): Promise<FolderLocation & { document?: string }>
  /** Stages base64 for the name. Without `append`, the staged file starts afresh. */
  writeChunk(args: { name: string; data: string; append: boolean }): Promise<void>
  /** Moves the staged file into the folder. */
  commitFile(args: { uri: string; name: string; mime: string }): Promise<void>
  /** Drops the staged file. */
  discardFile(args: { name: string }): Promise<void>
  pickFolder(): Promise<{ cancelled?: boolean; uri?: string; label?: string }>
  forgetFolder(args: { uri: string }): Promise<void>
  /** Returns whether changes will be reported. */
  watchFolder(args: { uri: string }): Promise<{ watching: boolean }>
  unwatchFolder(args: { uri: string }): Promise<void>
  grantedFolders(): Promise<{ folders: { uri: string }[] }>
  treePath?(args: { uri: string }): Promise<FolderPath>
  allFilesAccess?(): Promise<AllFilesAccess>
  openAllFilesAccess?(): Promise<void>
  addListener(event: 'folderChanged', listener: (change: { uri: string }) => void): Promise<unknown>
}

export function androidFolderAccess(plugin: FolderSyncPlugin): FolderAccess {
  // One plugin listener serves all folders and finds the callback by `uri`. Watching a folder
  // again replaces its earlier callback, and a change in a folder without one is ignored.
  const watchers = new Map<string, () => void>()
  plugin
    .addListener('folderChanged', ({ uri }) => watchers.get(uri)?.())
    .catch(logError('[FolderSync] Changes are not reported:'))

  return {
    adapter: new AndroidFolderAdapter(plugin),
    async pick() {
      const { cancelled, uri, label } = await plugin.pickFolder()
      // A result without a `uri` counts as cancelled, and an empty label gives way to the `uri`.
      return cancelled || !uri ? undefined : { uri, label: label || uri }
    },
    forget: (uri) => plugin.forgetFolder({ uri }),
    async watch(uri, onChange) {
      // The callback is set before the plugin is asked to watch, so a change reported during that
      // call is not lost. It stays set even if the answer is false.
      watchers.set(uri, onChange)
      return (await plugin.watchFolder({ uri })).watching
    },
    async unwatch(uri) {
      // Once the callback is gone, changes that still arrive while the plugin stops watching have
      // no effect.
      watchers.delete(uri)
      await plugin.unwatchFolder({ uri })
    },
    grantedFolders: async () => (await plugin.grantedFolders()).folders.map(({ uri }) => uri),
    pathFor: async (uri) =>
      (await plugin.treePath?.({ uri })) ?? {
        code: 'no-path',
        reason: 'в этой сборке приложения пути дерева нет',
      },
    allFilesAccess: async () =>
      (await plugin.allFilesAccess?.()) ?? { supported: true, granted: false },
    async openAllFilesAccess() {
      if (!plugin.openAllFilesAccess)
        throw new Error('экрана выдачи доступа ко всем файлам в этой сборке нет')
      await plugin.openAllFilesAccess()
    },
  }
}

export class AndroidFolderAdapter implements FolderAdapter {
  readonly subfolders = false
  readonly #plugin: FolderSyncPlugin
  /** The document ids of each folder's files by name. The folder listed last comes last. */
  readonly #documents = new Map<string, Map<string, string>>()
  /** The plugin knows a staged file by its name only, whatever folder it is meant for. */
  readonly #staging = new KeyedQueue()

  constructor(plugin: FolderSyncPlugin) {
    this.#plugin = plugin
  }

  async list(uri: string): Promise<FolderEntry[]> {
    const { entries } = await this.#plugin.listFolder({ uri })
    // Setting an existing key would leave it at its old place in the map, so it is deleted first
    // to move the folder to the end. With a limit of two, listing A, B, A, C drops B and keeps A
    // and C; without this line A would go.
    this.#documents.delete(uri)
    this.#documents.set(
      uri,
      new Map(entries.flatMap(({ name, document }) => (document ? [[name, document]] : []))),
    )
    // A listing adds at most one folder, so removing the first key is enough to get back to the
    // limit.
    if (this.#documents.size > REMEMBERED_FOLDER_COUNT)
      this.#documents.delete(this.#documents.keys().next().value!)
    return entries.map(({ name, size, mtime, mime }) => ({
      name,
      size,
      mtime,
      ...(mime && { mime }),
    }))
  }

  async read(uri: string, name: string): Promise<File> {
    // Only a failure of the plugin call goes through `refuse`; a failed fetch is thrown as it is.
    // The whole blob is in memory before the temporary file is released.
    const { path } = await this.#plugin.readFile({ uri, name }).catch(refuse)
    try {
      const response = await fetch(deviceFileUrl(path))
      if (!response.ok) throw new Error(`Файл не прочитан: ${response.status}`)
      return new File([await response.blob()], lastSegmentOf(name), {
        type: mimeFromFileName(name),
      })
    } finally {
      // A failed release is ignored, so that it replaces neither the file nor an earlier error.
      await this.#plugin.releaseFile({ path }).catch(() => {})
    }
  }

  async readRange(uri: string, name: string, offset: number, length: number): Promise<Bytes> {
    const range = { ...this.#item(uri, name), offset, length }
    const { data } = await this.#plugin.readRange(range).catch(refuse)
    const bytes = base64ToUint8Array(data)
    // The length must match exactly, so a range that runs past the end of the file is refused too.
    // If 4096 bytes are asked for, 4000 give `range-short` and 5000 give `range-overrun`.
    if (bytes.length !== length)
      throw new FolderRangeRefusal(
        bytes.length < length ? 'range-short' : 'range-overrun',
        `${name} gave ${bytes.length} bytes at ${offset}, not ${length}`,
      )
    return bytes
  }

  async locate(uri: string, name: string): Promise<FolderLocation | undefined> {
    if (!this.#plugin.locate)
      throw new FolderRangeRefusal('no-path', 'this shell cannot name the path of a file')
    try {
      const { document, ...location } = await this.#plugin.locate(this.#item(uri, name))
      // The id is kept only while the folder's listing is remembered. A lookup adds no folder to
      // the map, so it cannot push one out.
      if (document) this.#documents.get(uri)?.set(name, document)
      return location
    } catch (error) {
      const refusal = toFolderRangeRefusal(error)
      // Only `not-found` means that the file is absent; any other failure is thrown, so that
      // callers don't mistake it for a missing file.
      if (refusal instanceof FolderRangeRefusal && refusal.code === 'not-found') return undefined
      throw refusal
    }
  }

  write(uri: string, name: string, bytes: Blob, mayCommit?: () => Promise<void>): Promise<void> {
    // The queue's key is the name alone, so writes of "a.txt" to two folders wait for each other.
    return this.#staging.run(name, async () => {
      try {
        await stageBlob(this.#plugin, name, bytes)
        // Runs after staging and right before the commit. If it rejects, the staged file is
        // dropped and `commitFile` is not called.
        await mayCommit?.()
        await this.#plugin.commitFile({ uri, name, mime: mimeFromFileName(name) })
      } catch (error) {
        await this.#plugin.discardFile({ name }).catch(() => {})
        throw error
      }
    })
  }

  #item(uri: string, name: string): FolderItem {
    // A name that the remembered listings lack is sent without an id, which leaves the plugin to
    // find it by name.
    const document = this.#documents.get(uri)?.get(name)
    return { uri, name, ...(document && { document }) }
  }
}

function refuse(error: unknown): never {
  throw toFolderRangeRefusal(error)
}
