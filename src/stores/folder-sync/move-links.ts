/*
 * Goes through the page links that wait for the node and offers them to it one after another,
 * inside a tab lock named after the database. The right to all files is checked once for the whole
 * run and decides whether a link is tried or reported as staying. Every result that comes back is
 * logged, and an error ends the run with a warning instead of a rejection.
 */
import { once } from '@/client/contract/once'
import type { ContractClient } from '@/client/contract/types'
import type { FolderSync } from '@/folder-sync/create'
import {
  type MoveDeps,
  moveLinkToNode,
  type MoveResult,
} from '@/folder-sync/node/move-link-to-node'
import { FilesCollectionWriter } from '@/folder-sync/paths/files-collection-writer'
import type { FolderSyncDeps } from '@/folder-sync/ports'
import { withTabLock } from '@/platform/tabs/with-tab-lock'
import { db } from '@/storage/database'
import { collectionOwnerDid } from '../pins/message-pins'

/** Hands the page's links over to the local node, as far as it can take them. */
export async function moveLinksToNode(
  { links, index, platform }: FolderSync,
  chats: Pick<FolderSyncDeps, 'getChatFiles' | 'folderPaths'>,
  node: ContractClient,
): Promise<void> {
  // Two tabs that start together must not make two links.
  await withTabLock(`kiv-folder-move:${db.name}`, async () => {
    // Read inside the lock, so that a tab does not act on a list it took before another tab's
    // move.
    const waiting = await links.waitingForNode()
    if (!waiting.length) return
    const allFiles = await platform.allFilesAccess?.()
    // A platform without this check counts as allowed. Where the check exists, supported but not
    // granted leaves every waiting link with the page, under the code 'access_needed'.
    const isAllowed = !allFiles || (allFiles.supported && allFiles.granted)
    const ownerOf = (chatId: string) => collectionOwnerDid(node, chatId)
    const deps: MoveDeps = {
      platform,
      links,
      command: (...command) => node.command(...command, { origin: 'auto' }),
      nodeLinks: async () => (await once(node, 'folders', {})).folders,
      pagePaths: {
        adapter: platform.adapter,
        index,
        getChatFiles: (chatId) => chats.getChatFiles(chatId),
        paths: (chatId) => chats.folderPaths.paths(chatId),
        writer: () => new FilesCollectionWriter(node, ownerOf),
      },
    }
    for (const link of waiting)
      logMove(
        isAllowed
          ? await moveLinkToNode(link, deps)
          : { link: link.id, kind: 'stays', code: 'access_needed' },
      )
  }).catch((error: unknown) => console.warn('[Папки] перенос связок в узел не состоялся', error))
}

function logMove(result: MoveResult): void {
  const { link } = result
  if (result.kind === 'moved')
    console.log('[Папки] связка перенесена в узел', { link, nodeLink: result.nodeLink })
  else console.log('[Папки] связка остаётся странице', { link, code: result.code })
}
