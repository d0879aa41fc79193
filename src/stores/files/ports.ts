import { definePorts, REQUIRED } from '@/base/ports'
import type { ContractAttachment, FileEntry, FilesToSend, StopWatch } from '@/client/contract/types'
import type { MediaPreloader } from '@/files/auto/media-preloader'
import type { PickedFile } from '@/files/describe/picked-file'
import type { FileService } from '@/files/service/file-service'
import type { InfoBlock } from '@/protocol/types'
import type { FileRecord } from './file-record'

/** What the user has changed about a single audio or video file. */
export interface SendFilesOptions {
  artwork?: PickedFile | undefined
  /** New tag values by field, such as "title". */
  edits?: Record<string, string> | undefined
}

/** The file operations that differ when a local node holds the files in place of the page. */
export interface NodeFiles {
  /** Uploads a file, unless the node can read it by its path. */
  attach(file: PickedFile): Promise<ContractAttachment>
  /** Describes the files and attaches them. */
  prepare: (files: readonly PickedFile[], options: SendFilesOptions) => Promise<PreparedFiles>
  /** Resolves once the node is connected again, or the user has unlocked it. */
  whenReopened(): Promise<void>
  find(fileId: string, chatId: string): Promise<FileRecord | undefined>
  findInChat(chatId: string, options?: { includeParts?: boolean }): Promise<FileRecord[]>
  fullInfo(fileId: string, chatId: string): Promise<InfoBlock[] | undefined>
  /** Returns what is known about these files now. */
  records(fileIds: readonly string[]): Promise<(FileRecord | undefined)[]>
  /** Takes in the rows that came with a chat's timeline. */
  seedRows(chatId: string, rows: readonly FileEntry[]): void
  /** Keeps the rows of a chat current until the returned function is called. */
  watchChat(chatId: string): StopWatch
  /** Calls the listener with a chat's id when its rows change. */
  onRowsChanged(listener: (chatId: string) => void): StopWatch
  whenComplete(fileId: string, chatId: string): Promise<void>
  bytes(fileId: string, chatId: string): Promise<Blob>
}

export type PreparedFiles = Pick<FilesToSend, 'attachments' | 'artwork' | 'artworkSize' | 'media'>

/** The screens' access to the file services, which are part of the lazily loaded engine. */
export interface FileStorePorts {
  /** Resolves once an identity's services have started, as does `whenMediaPreloader`. */
  whenFileService(): Promise<FileService>
  whenMediaPreloader(): Promise<MediaPreloader>
  nodeFiles: NodeFiles | null
}

export const fileStorePorts = definePorts<FileStorePorts>('file store', {
  whenFileService: REQUIRED,
  whenMediaPreloader: REQUIRED,
  nodeFiles: null,
})

export const whenFileService = async () => fileStorePorts.get().whenFileService()
export const whenMediaPreloader = async () => fileStorePorts.get().whenMediaPreloader()

/** Resolves once files can be read. After a reload, the screens are drawn before that. */
export async function whenFilesReadable(): Promise<void> {
  if (!nodeFiles()) await whenFileService()
}

/** Returns null unless a local node holds the files. */
export const nodeFiles = (): NodeFiles | null => fileStorePorts.get().nodeFiles
