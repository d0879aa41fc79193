// The desktop shell's globals for files. Each accessor returns undefined outside that shell.

import { shellGlobal } from '@/platform/native/plugins'
import type { Bytes } from '@/protocol/encoding'
import type { AssemblyPlan, FileStat, PlatformPosterFrame, SavedCopy, StreamPlan } from './types'

/** Stores encrypted chunks on disk. */
export interface ChunksBridge {
  /** Returns those of the hashes that are held. */
  has(hashes: readonly string[]): Promise<string[]>
  get(hash: string): Promise<Bytes | null>
  put(hash: string, bytes: Bytes, chatId?: string): Promise<void>
  remove(hashes: readonly string[]): Promise<void>
  list(): Promise<{ hashes: string[]; bytes: number }>
}

/** Keeps plaintext copies of files and hands them to the operating system. */
export interface VaultBridge {
  /** Returns the path of the copy, as does `assemble`. */
  write(fileId: string, name: string, bytes: Bytes): Promise<string>
  assemble?(fileId: string, name: string, plan: AssemblyPlan): Promise<string>
  stat(path: string): Promise<FileStat | null>
  /** Copies the file into the user's downloads, where the `…Saved` methods find it by name. */
  save(path: string, name: string): Promise<SavedCopy>
  open(path: string): Promise<void>
  reveal(path: string): Promise<void>
  remove(path: string): Promise<void>
  statSaved(name: string): Promise<FileStat | null>
  openSaved(name: string): Promise<void>
  revealSaved(name: string): Promise<void>
}

/** Reaches the files in a folder that is linked to a chat. */
export interface FolderBridge {
  /** Rejects if the file is missing. */
  stat(folder: string, name: string): Promise<FileStat & { path: string }>
  openFile(folder: string, name: string): Promise<void>
  reveal(folder: string, name: string): Promise<void>
}

export interface PickedFilesBridge {
  pathFor(file: File): string | null | undefined
}

export interface VideoBridge {
  readonly available: boolean
  poster(file: Blob): Promise<PlatformPosterFrame>
}

/** Serves a file's plaintext at a URL while its chunks are still arriving. */
export interface StreamBridge {
  open(fileId: string, plan: StreamPlan): Promise<string | null | undefined>
  close(fileId: string): Promise<void>
  /** The shell calls the handler with the chunks it lacks, and waits until they are stored. */
  onNeed(handler: (fileId: string, hashes: string[]) => Promise<void>): void
}

export const chunksBridge = () => shellGlobal<ChunksBridge>('chunks', 'put')
export const vaultBridge = () => shellGlobal<VaultBridge>('vault', 'write')
export const folderBridge = () => shellGlobal<FolderBridge>('folderSync', 'stat')
export const pickedFilesBridge = () => shellGlobal<PickedFilesBridge>('kivFiles', 'pathFor')
export const shellStream = () => shellGlobal<StreamBridge>('stream', 'onNeed')

export function videoBridge(): VideoBridge | undefined {
  const bridge = shellGlobal<VideoBridge>('kivVideo', 'poster')
  return bridge?.available === true ? bridge : undefined
}
