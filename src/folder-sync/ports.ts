// What folder sync needs from the chat side. The stores supply it.

/** A file of a chat. */
export interface ChatFileEntry {
  fileId: string
  name: string
  size: number
  /** The root hash as announced. May be empty. */
  hash: string
  /** When this device recorded the file, in milliseconds. */
  addedAt?: number
  mime: string
  /** The DID of the member who announced the file. */
  sender?: string
  /** Defaults to the usual one for files of this size. */
  chunkSize?: number
  /** Whether all of its bytes are on this device. */
  isHere: boolean
  /** Whether its download waits for somebody who has the bytes. The file service resumes it. */
  isStalled?: boolean
}

export interface InPlaceFile {
  path: string
  name: string
  mime?: string
  /** The id of the folder link. */
  link: string
}

export interface FolderSyncDeps {
  /** Lists the chat's files, except deleted ones and parts of others. */
  getChatFiles(chatId: string): Promise<ChatFileEntry[]>
  /**
   * Returns the file once all its bytes are here. Lets downloads that the user has asked for go
   * first. Rejects with a DownloadStalledError if nobody can send the bytes now.
   */
  downloadFile(fileId: string, chatId: string): Promise<Blob>
  /** Returns the id of the announced file, once it is stored and announced. Throws if it failed. */
  sendFile(chatId: string, file: File): Promise<string>
  /** Returns undefined if nobody can hash a file by its path. */
  hashFileAt(path: string): Promise<string | undefined>
  /** Announces a file whose bytes stay where they are. Only a local node can. */
  sendFileInPlace?(chatId: string, file: InPlaceFile): Promise<string>
  /** Whether this user is in the chat and may post. A chat that was left runs no link. */
  standingIn(chatId: string): Promise<{ isMember: boolean; mayPost: boolean }>
  folderPaths: ChatFolderPaths
}

/** A file's place in the folder tree that all members of the chat see. */
export interface FolderPathEntry {
  path: string
  fileId: string
  name: string
  size: number
  /** The root hash as announced. */
  hash: string
  mtime: number
}

export interface ChatFolderPaths {
  /** Returns file ids by path. Throws "no_collection" while the chat's creator is unknown. */
  paths(chatId: string): Promise<Map<string, string>>
  put(chatId: string, entry: FolderPathEntry): Promise<void>
}
