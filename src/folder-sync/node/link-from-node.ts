/*
 * Turns a link reported by the local node into the `FolderLink` shape that the page uses for its
 * own links. Fields are renamed, times converted, and `inNode` marks where the link is kept.
 */
import { omitNullish } from '@/base/values'
import type {
  FolderCounts,
  FolderDirection,
  FolderRejection,
  FolderRules,
  FolderServeMode,
} from '@/storage/schema'
import type { FolderLink } from '../links/folder-link'

/** A folder that the local node keeps in step with a chat. Its times are in microseconds. */
export interface NodeFolderLink {
  id: string
  chat: string
  path: string
  label: string
  enabled: boolean
  direction: FolderDirection
  serveMode: FolderServeMode
  /** "idle", "running", or "no_access" if the node cannot reach the folder. */
  state: string
  createdAt: number
  /**
   * Holds counters only, so `linkFromNode` adds the empty `rejections` that the totals of a link
   * require.
   */
  totals: FolderCounts
  recentRejections: FolderRejection[]
  lastRunAt?: number
  serveRefusal?: string
  rulesToChat?: FolderRules
  rulesToFolder?: FolderRules
}

/**
 * Of the node's states only "no_access" survives, as `accessLost`; "idle" and "running" look the
 * same afterwards.
 */
export function linkFromNode(link: NodeFolderLink): FolderLink {
  const { serveRefusal, rulesToChat, rulesToFolder, lastRunAt } = link
  return {
    id: link.id,
    chatId: link.chat,
    folderUri: link.path,
    folderLabel: link.label,
    enabled: link.enabled,
    accessLost: link.state === 'no_access',
    direction: link.direction,
    serveMode: link.serveMode,
    createdAt: dateOf(link.createdAt),
    totals: { ...link.totals, rejections: [] },
    recentRejections: link.recentRejections.map((each) => ({ ...each, at: each.at / 1000 })),
    inNode: true,
    ...omitNullish({ serveRefusal, rulesToChat, rulesToFolder }),
    ...(lastRunAt !== undefined && { lastRunAt: dateOf(lastRunAt) }),
  }
}

/**
 * `Date` expects milliseconds, so 5,000,000 microseconds become 5,000, five seconds after the
 * epoch.
 */
const dateOf = (microseconds: number): Date => new Date(microseconds / 1000)
