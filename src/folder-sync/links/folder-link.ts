import type {
  FolderCounts,
  FolderDirection,
  FolderLinkRow,
  FolderRejection,
  FolderRules,
  FolderServeMode,
} from '@/storage/schema'

/** The result of one pass over a folder, or the sums over all its passes. */
export interface FolderRunTotals extends FolderCounts {
  rejections: FolderRejection[]
}

export interface FolderPassResult extends FolderRunTotals {
  /** When something that had to wait can go on, in milliseconds. */
  dueAt?: number
}

/** A linked folder as screens and passes see it. */
export interface FolderLink extends Omit<FolderLinkRow, 'movedToNode' | 'totals' | 'enabled'> {
  /** Missing in the list of links to run, which are all enabled. */
  enabled?: boolean
  totals?: FolderRunTotals
  /** Whether the local node keeps this link, instead of the page. */
  inNode?: boolean
}

export type FolderSide = FolderRejection['side']

export interface FolderLinkOptions {
  direction: FolderDirection
  rulesToChat?: FolderRules
  rulesToFolder?: FolderRules
  serveMode?: FolderServeMode
  /** Whether to send the files that the folder holds already. */
  sendExisting?: boolean
  /** For the local node: sends files changed since this time, in milliseconds. */
  sendSince?: number
}
