import type { ChunkTotal } from '@/storage/chunk-store'

/** The storage used by one chat. */
export interface ChatSpaceUsage {
  chat: string
  bytes: number
  /** The number of files, not chunks. */
  count: number
  /** Set if other chats use all of it too, so that nothing can be removed for this chat alone. */
  isShared?: boolean
}

/** How much disk space chat files take on this device. All figures are in bytes; null is unknown. */
export interface SpaceView {
  usage: number
  /** What the device may use: the budget if there is one, else the usage plus the free space. */
  quota: number | null
  /** The user's limit, or null for none. */
  budget: number | null
  free: number | null
  /** What other members can supply again if it is deleted. */
  recoverable: number | null
  /** What may have no copy elsewhere. */
  onlyHere: number | null
  chunks: ChunkTotal
  /** Plaintext copies that the desktop shell keeps. */
  copies: ChunkTotal
  /** The chats whose retention is "forever". */
  heldForever: ChatSpaceUsage[]
}

export interface ReclaimOptions {
  /** Allows deleting chunks that may have no copy elsewhere. */
  includeOnlyHere?: boolean
}

export interface Reclaimed {
  bytes: number
  /** How many of the wanted bytes could not be freed. */
  short: number
}

/** Measures and frees space wherever the chunks are: in a node, in the shell or in the page. */
export interface SpaceViewSource {
  view(): Promise<SpaceView>
  onlyHereByChat(): Promise<ChatSpaceUsage[]>
  /**
   * Asks the other devices which files they have. Calls back whenever that changes what can be freed.
   * A shell and a node keep accounts of their own, and do not offer this.
   */
  findCopies?(onFound: () => void): Promise<void>
  /** Asks the other devices, too, and returns how many bytes none of them has, of one chat or of all. */
  unconfirmedBytes?(chat?: string): Promise<number>
  reclaim(bytes: number, options?: ReclaimOptions): Promise<Reclaimed>
  /** Deletes a chat's files that may have no copy elsewhere, and returns the bytes freed. */
  dropOnlyHere(chat: string): Promise<number>
}
