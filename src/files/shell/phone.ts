// The phone shell's plugins for files. Each accessor returns undefined outside that shell.

import { getShellBridge, shellPlugin } from '@/platform/native/plugins'
import type { ChunkFact } from '@/storage/chunk-store'
import type { FileStat, PlatformPosterFrame, SavedCopy } from './types'

/** Stores encrypted chunks on disk. */
export interface BlobChunksPlugin {
  has(args: { hashes: readonly string[] }): Promise<{ present: string[] }>
  get(args: { hash: string }): Promise<{ path?: string }>
  /** `data` is base64. On a full disk the error's message has "Места на диске нет" or "ENOSPC". */
  put(args: { hash: string; data: string; chatId?: string | undefined }): Promise<void>
  remove(args: { hashes: readonly string[] }): Promise<void>
  list(): Promise<{ hashes: string[]; bytes: number }>
  facts(): Promise<{ rows: ChunkFact[] }>
  space(): Promise<{ free: number }>
}

/** Stages plaintext files by name and hands them to the operating system. */
export interface DeviceFilesPlugin {
  /** `data` is base64 of at most 1 MiB. Without `append`, the file starts afresh. */
  writeChunk(args: { name: string; data: string; append: boolean }): Promise<void>
  stat(args: { name: string }): Promise<Partial<FileStat>>
  shareFile(args: { name: string; mime: string }): Promise<void>
  /** Moves the staged file into the user's downloads, or copies it if `keep` is set. */
  saveToDownloads(args: {
    name: string
    mime: string
    keep?: boolean
  }): Promise<Omit<SavedCopy, 'locator'> & { uri: string }>
  discard(args: { name: string }): Promise<void>
  statSaved(args: { uri: string }): Promise<Partial<FileStat>>
  openSaved(args: { uri: string; mime: string }): Promise<void>
}

export interface VideoPlugin {
  poster(args: { url: string }): Promise<PlatformPosterFrame>
}

const isAndroidShell = (): boolean => getShellBridge()?.platform === 'android'

export const isPhoneShell = (): boolean => isAndroidShell() || getShellBridge()?.platform === 'ios'

export const blobChunksPlugin = () =>
  isAndroidShell() ? shellPlugin<BlobChunksPlugin>('BlobChunks') : undefined

export const deviceFilesPlugin = () =>
  isAndroidShell() ? shellPlugin<DeviceFilesPlugin>('DeviceFiles') : undefined

export const videoPlugin = () => (isPhoneShell() ? shellPlugin<VideoPlugin>('KivVideo') : undefined)

/** Converts a path on the device into a URL that the page can fetch. Throws outside a shell. */
export function deviceFileUrl(path: string): string {
  const bridge = getShellBridge()
  if (!bridge) throw new Error('Device paths can only be read inside a native shell')
  return bridge.fileUrl(path)
}

/** Converts a plugin's answer to `stat`, in which a missing size means that there is no file. */
export const toFileStat = ({ size, mtime = 0 }: Partial<FileStat>): FileStat | null =>
  size === undefined ? null : { size, mtime }
