import { freeBuffers } from '@/files/chunks/free-buffers'
import { readPlainChunks } from '@/files/chunks/hashes'
import { mimeFromFileName } from '@/files/describe/file-names'
import type { FolderBridge } from '@/files/shell/desktop'
import type { Bytes } from '@/protocol/encoding'
import {
  type FolderAccess,
  type FolderAdapter,
  type FolderEntry,
  FolderRangeRefusal,
} from './folder-access'
import { lastSegmentOf } from '../links/folder-path'

/** Bytes moved by one call to the shell. */
export const DESKTOP_READ_CHUNK_BYTES = 4 * 1024 * 1024
/** Bytes collected before they become a blob, which the browser can keep on disk. */
export const DESKTOP_READ_SEGMENT_BYTES = 64 * 1024 * 1024

/** The desktop shell's global `folderSync`. Files are named by their path inside the folder. */
export interface FolderSyncBridge extends FolderBridge {
  list(folder: string): Promise<FolderEntry[]>
  /** Returns fewer bytes only where the file ends. */
  readChunk(folder: string, name: string, offset: number, length: number): Promise<Bytes>
  /** Stages bytes for the name. Without `append`, the staged file starts afresh. */
  writeChunk(folder: string, name: string, bytes: Bytes, append: boolean): Promise<void>
  /** Moves the staged file into the folder. */
  commit(folder: string, name: string): Promise<void>
  /** Drops the staged file. */
  discard(folder: string, name: string): Promise<void>
  pick(): Promise<{ path: string; label: string } | null | undefined>
  /** Gives up the permission to use the folder. */
  forget(folder: string): Promise<void>
  watch(folder: string): Promise<void>
  unwatch(folder: string): Promise<void>
  /** Reports each change in a watched folder. */
  onChanged(callback: (folder: string) => void): unknown
  /** Returns what holds now, which may not be what was asked for. */
  allowExecutables(folder: string, allow: boolean): Promise<boolean>
  /** Returns the folders that the app may use. */
  granted(): Promise<string[]>
}

export function desktopFolderAccess(bridge: FolderSyncBridge): FolderAccess {
  const watchers = new Map<string, () => void>()
  bridge.onChanged((folder) => watchers.get(folder)?.())

  return {
    adapter: new DesktopFolderAdapter(bridge),
    async pick() {
      const picked = await bridge.pick()
      return picked ? { uri: picked.path, label: picked.label } : undefined
    },
    forget: (uri) => bridge.forget(uri),
    async watch(uri, onChange) {
      watchers.set(uri, onChange)
      await bridge.watch(uri)
      return true
    },
    async unwatch(uri) {
      watchers.delete(uri)
      await bridge.unwatch(uri)
    },
    allowExecutables: (uri, allow) => bridge.allowExecutables(uri, allow),
    grantedFolders: () => bridge.granted(),
    pathFor: async (uri) => ({ path: uri }),
  }
}

export class DesktopFolderAdapter implements FolderAdapter {
  readonly subfolders = true
  readonly #bridge: FolderSyncBridge

  constructor(bridge: FolderSyncBridge) {
    this.#bridge = bridge
  }

  list(uri: string): Promise<FolderEntry[]> {
    return this.#bridge.list(uri)
  }

  async read(uri: string, name: string): Promise<File> {
    const { size } = await this.#bridge.stat(uri, name)
    const segments: Blob[] = []
    let chunks: Bytes[] = []
    let [offset, segmentStart] = [0, 0]
    while (offset < size) {
      const length = Math.min(DESKTOP_READ_CHUNK_BYTES, size - offset)
      const chunk = await this.#bridge.readChunk(uri, name, offset, length)
      if (!chunk.length) break
      chunks.push(chunk)
      offset += chunk.length
      if (offset - segmentStart < DESKTOP_READ_SEGMENT_BYTES) continue
      segments.push(new Blob(chunks))
      freeBuffers(...chunks)
      chunks = []
      segmentStart = offset
    }
    return new File([...segments, ...chunks], lastSegmentOf(name), { type: mimeFromFileName(name) })
  }

  async readRange(uri: string, name: string, offset: number, length: number): Promise<Bytes> {
    const bytes = new Uint8Array(length)
    let filled = 0
    while (filled < length) {
      const [start, missing] = [offset + filled, length - filled]
      const chunk = await this.#bridge.readChunk(uri, name, start, missing)
      if (!chunk.length) break
      if (chunk.length > missing)
        throw new FolderRangeRefusal(
          'range-overrun',
          `${name} gave ${chunk.length} bytes at ${start}, not ${missing}`,
        )
      bytes.set(chunk, filled)
      filled += chunk.length
    }
    if (filled < length)
      throw new FolderRangeRefusal(
        'range-short',
        `${name} gave ${filled} bytes at ${offset}, not ${length}`,
      )
    return bytes
  }

  async locate(uri: string, name: string) {
    // The shell rejects if the file is missing.
    const stat = await this.#bridge.stat(uri, name).catch(() => undefined)
    return stat && { location: stat.path, size: stat.size, mtime: stat.mtime }
  }

  async write(
    uri: string,
    name: string,
    bytes: Blob,
    mayCommit?: () => Promise<void>,
  ): Promise<void> {
    try {
      let append = false
      for await (const slice of readPlainChunks(bytes, DESKTOP_READ_CHUNK_BYTES)) {
        await this.#bridge.writeChunk(uri, name, slice, append)
        append = true
      }
      await mayCommit?.()
      await this.#bridge.commit(uri, name)
    } catch (error) {
      await this.#bridge.discard(uri, name).catch(() => {})
      throw error
    }
  }
}
