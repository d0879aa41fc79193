import type { FolderAccess } from '../access/folder-access'
import type { FolderLink } from '../links/folder-link'
import type { FolderLinkTable } from '../links/folder-link-table'
import { dropVanishedPaths, type PagePaths } from './drop-vanished-paths'
import type { NodeFolderLink } from './link-from-node'
import { type FolderLinkCommand, linkFolderInNode } from './link-in-node'

/** How far back the node looks for changes that the page may not have sent. */
export const NODE_MOVE_OVERLAP_MS = 3_600_000

export interface MoveDeps {
  platform: Pick<FolderAccess, 'pathFor'>
  command: FolderLinkCommand
  links: Pick<FolderLinkTable, 'markMovedToNode'>
  /** Returns the links that the node has already. */
  nodeLinks: () => Promise<readonly Pick<NodeFolderLink, 'id' | 'chat' | 'path'>[]>
  pagePaths?: PagePaths
}

export type MoveResult = { link: string } & (
  | { kind: 'moved'; nodeLink: string }
  | { kind: 'stays'; code: string }
)

/** Hands one of the page's links over to the local node. If that fails, the page keeps it. */
export async function moveLinkToNode(link: FolderLink, deps: MoveDeps): Promise<MoveResult> {
  const stays = (code: string): MoveResult => ({ link: link.id, kind: 'stays', code })
  if (!link.enabled) return stays('disabled')
  try {
    const place = await deps.platform.pathFor(link.folderUri)
    if (!('path' in place)) return stays(place.code || 'no-path')
    const outcome = await linkOnce(link, place.path, deps)
    switch (outcome.kind) {
      case 'access_needed':
        return stays('no-access')
      case 'in_place_refused':
        return stays('unsupported')
      case 'refused':
        return stays(outcome.code)
      case 'linked':
    }
    if (deps.pagePaths) await dropVanishedPaths(link, deps.pagePaths)
    await deps.links.markMovedToNode(link.id, outcome.link)
    return { link: link.id, kind: 'moved', nodeLink: outcome.link }
  } catch (error) {
    console.warn('[Папки] связка не перенесена в узел: остаётся странице', error)
    return stays('internal')
  }
}

async function linkOnce(link: FolderLink, path: string, { command, nodeLinks }: MoveDeps) {
  const { chatId: chat, folderLabel, serveMode = 'copy', lastRunAt, createdAt } = link
  // The page may have been closed after the node made this link and before that was recorded.
  const earlier = (await nodeLinks()).find((other) => other.chat === chat && other.path === path)
  if (earlier) return { kind: 'linked', link: earlier.id } as const
  const { direction, rulesToChat, rulesToFolder } = link
  return linkFolderInNode({
    command,
    chat,
    path,
    label: folderLabel || path,
    serveMode,
    sendSince: Math.max(0, (lastRunAt ?? createdAt).getTime() - NODE_MOVE_OVERLAP_MS),
    ...(direction && { direction }),
    ...(rulesToChat && { rulesToChat }),
    ...(rulesToFolder && { rulesToFolder }),
  })
}
