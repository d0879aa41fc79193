import type { UserCopySource } from '@/storage/schema'
import type { AssemblyPlan, FileStat, SavedCopy } from '../shell/types'

/** Where the vault gets a file's content from. */
export interface VaultFileSource {
  download(fileId: string, chatId: string): Promise<Blob>
  /** Returns what a shell needs to decrypt the file, unless the file is unknown or deleted. */
  assemblyPlan?(fileId: string, chatId: string): Promise<AssemblyPlan | null | undefined>
}

/** What the device can do with a plaintext copy. `write` and `assemble` return the copy's path. */
export interface FileSink {
  /** Set if files of one name share a path. Runs tasks that use copies one at a time. */
  exclusively?: <Result>(task: () => Promise<Result>) => Promise<Result>
  write: (fileId: string, name: string, content: Blob) => Promise<string>
  assemble?: (fileId: string, name: string, plan: AssemblyPlan) => Promise<string>
  stat?: (path: string) => Promise<FileStat | null>
  share?: (path: string, name: string) => Promise<void>
  save?: (path: string, name: string) => Promise<SavedCopy>
  open?: (path: string) => Promise<void>
  reveal?: (path: string) => Promise<void>
  remove: (path: string) => Promise<void>
}

/** Access to the user's own copies of files, in the downloads folder or in a linked folder. */
export interface UserCopyAccess {
  stat(source: UserCopySource): Promise<FileStat | null>
  open(source: UserCopySource): Promise<void>
  reveal?(source: UserCopySource): Promise<void>
}

/** Limits on the copies that the vault owns. */
export interface VaultLimits {
  maxBytes: number
  maxAgeMs: number
}
