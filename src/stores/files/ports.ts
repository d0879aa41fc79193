import { definePorts, REQUIRED } from '@/base/ports'
import type { FilesToSend, StopWatch } from '@/client/contract/types'
import type { MediaPreloader } from '@/files/auto/media-preloader'
import type { PickedFile } from '@/files/describe/picked-file'
import type { FileService } from '@/files/service/file-service'
import type { FileMetadataRow } from '@/storage/schema'

/** What the user has changed about a single audio or video file. */
export interface SendFilesOptions {
  artwork?: PickedFile | undefined
  /** New tag values by field, such as "title". */
  edits?: Record<string, string> | undefined
}

/** The file operations that differ when a local node holds the files in place of the page. */
export interface NodeFiles {
  /** Describes the files and uploads those that the node cannot read by their path. */
  prepare: (files: readonly PickedFile[], options: SendFilesOptions) => Promise<PreparedFiles>
  whenComplete(fileId: string): Promise<void>
  bytes(fileId: string, chatId: string): Promise<Blob>
  /** Returns the row of a file in a watched chat. */
  row(fileId: string): FileMetadataRow | undefined
  chatOf(fileId: string): string | undefined
  /** Keeps the rows of a chat current until the returned function is called. */
  watchChat(chatId: string): StopWatch
  /** Calls the listener with a chat's id when its rows change. */
  onRowsChanged(listener: (chatId: string) => void): StopWatch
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

export function requireNodeFiles(): NodeFiles {
  const { nodeFiles } = fileStorePorts.get()
  if (!nodeFiles) throw new Error('Files on a local node are not supported')
  return nodeFiles
}
