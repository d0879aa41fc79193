/*
 * Builds the page's folder sync from one of two sources: the local node if there is one, or else
 * the page's own chat contract and file service. Both sides give the same pair of deps and
 * fileEvents, so createFolderSync does not need to know which was chosen. The handover of links to
 * the node also starts here: it builds the node side again for its reads of files and folder
 * paths, then offers the waiting links in turn under a tab lock. The user's standing is read from
 * the node or from the database, to match the side.
 */
import { getAvatarForChat } from '@/account/identity/chat-avatars'
import { currentIdentity } from '@/account/current-user'
import { type OwnStanding, ownStanding } from '@/chat/membership/own-standing'
import { readOwnStanding } from '@/chat/membership/read-own-standing'
import { once } from '@/client/contract/once'
import type { NodeClient } from '@/client/contract/types'
import { valueOrThrow } from '@/client/contract/value-or-throw'
import { nodeFacade } from '@/client/node/current-node'
import { createFolderSync, type FolderSync } from '@/folder-sync/create'
import {
  type MoveDeps,
  moveLinkToNode,
  type MoveResult,
} from '@/folder-sync/node/move-link-to-node'
import { FilesCollectionWriter } from '@/folder-sync/paths/files-collection-writer'
import type { FolderSyncDeps } from '@/folder-sync/ports'
import { acquireTabLock } from '@/platform/tabs/tab-locks'
import { db } from '@/storage/database'
import { useChatStore } from '../chat'
import { chatContract } from '../chat/chat-contract'
import { chatFileDescriptions } from '../files/file-descriptions'
import { nodeFiles, whenFileService } from '../files/ports'
import { waitForMembersLoaded } from '../member-waits'
import { collectionOwnerDid } from '../pins/message-pins'
import { folderSyncDeps } from './folder-sync-deps'

/**
 * Creates the folder sync that runs in this page, once files can be read. `sendFileInPlace` is for a
 * page that can send files from where they lie.
 */
export async function createPageFolderSync(
  own: Pick<FolderSyncDeps, 'sendFileInPlace'> = {},
): Promise<FolderSync | undefined> {
  const node = nodeFacade()
  // Only the page side waits for the file service; the node side is built at once.
  const { deps, fileEvents } = node ? nodeSide(node) : await pageSide()
  // The caller's functions are spread last, so a given sendFileInPlace replaces the one that the
  // node side brings.
  return createFolderSync({ db, deps: { ...deps, ...own }, fileEvents })
}

async function pageSide() {
  const files = await whenFileService()
  const deps = folderSyncDeps({
    client: chatContract,
    chatFiles: chatFileDescriptions,
    downloadFile: (fileId, chatId) =>
      files.downloadFile(fileId, chatId, undefined, { background: true }),
    ownStanding: async (chatId) =>
      readOwnStanding({ db }, chatId, (await getAvatarForChat(chatId))?.did),
  })
  return { deps, fileEvents: files }
}

/** Behind a local node, the page still walks the folders that the node cannot reach. */
function nodeSide(node: NodeClient) {
  const deps = folderSyncDeps({
    client: () => node,
    chatFiles: chatFileDescriptions,
    downloadFile: (fileId, chatId) => useChatStore().downloadFile(fileId, chatId),
    ownStanding: (chatId) => standingInNode(node, chatId),
  })
  const sendFileInPlace: FolderSyncDeps['sendFileInPlace'] = async (chat, file) => {
    const answer = await node.command('file.sendInPlace', { chat, ...file }, { origin: 'auto' })
    // A refused command throws here, and an accepted one without an id throws on the next line, so
    // the caller gets either a usable id or an error.
    const { fileId } = valueOrThrow(answer)
    if (!fileId) throw new Error('узел не назвал вложение')
    return fileId
  }
  // The node's files are looked up when a listener is added, not when this object is built. They
  // must be set up by then. The move of links uses only the deps, so it does not touch them.
  const fileEvents = {
    onFileAdded: (listener: (chatId: string) => void) => nodeFiles()!.onRowsChanged(listener),
  }
  return { deps: { ...deps, sendFileInPlace }, fileEvents }
}

/**
 * Works out the user's standing from the node's chat list and the chat's members, which are
 * requested together because neither read needs the other.
 */
async function standingInNode(node: NodeClient, chatId: string): Promise<OwnStanding> {
  const myDid = currentIdentity()?.did
  const [chats, members] = await Promise.all([
    once(node, 'chats', {}),
    waitForMembersLoaded(node, chatId),
  ])
  const chat = chats.find(({ id }) => id === chatId)
  const seat = members?.active.find(({ did }) => did === myDid)
  // A chat missing from the list counts as left. For a listed chat, isRemoved is looked at before
  // the seat, so a removed user is inactive even if the members still include them. Without a
  // removal or a found seat, the seat stays undefined.
  return ownStanding({
    form: chat?.type,
    encryption: chat?.encryptionMode,
    isLeft: !chat || Boolean(chat.leftAt),
    myDid,
    creatorDid: members?.active.find(({ isCreator }) => isCreator)?.did,
    seat: chat?.isRemoved
      ? { isActive: false, leftReason: 'removed' }
      : seat && { isActive: true, ...(seat.roles && { roles: seat.roles }) },
  })
}

/** Hands the page's links over to the local node, as far as it can take them. */
export async function moveLinksToNode(sync: FolderSync, node: NodeClient): Promise<void> {
  // Two tabs that start together must not make two links.
  const unlock = await acquireTabLock(`kiv-folder-move:${db.name}`)
  // The lock is taken before this block, so the release below runs only for a lock that was really
  // obtained. Every way out from here on, the early return included, passes through it.
  try {
    const { links, index, platform } = sync
    const waiting = await links.waitingForNode()
    if (!waiting.length) return
    const allFiles = await platform.allFilesAccess?.()
    // No allFilesAccess on the platform means there is no such right to wait for. With supported
    // true and granted false the result is false, and no link is offered to the node.
    const isAllowed = !allFiles || (allFiles.supported && allFiles.granted)
    const chats = nodeSide(node).deps
    const ownerOf = (chatId: string) => collectionOwnerDid(node, chatId)
    const deps: MoveDeps = {
      platform,
      links,
      command: (...command) => node.command(...command, { origin: 'auto' }),
      nodeLinks: async () => (await once(node, 'folders', {})).folders,
      pagePaths: {
        adapter: platform.adapter,
        index,
        // Called through the object, so that the method keeps its receiver.
        getChatFiles: (chatId) => chats.getChatFiles(chatId),
        paths: (chatId) => chats.folderPaths.paths(chatId),
        writer: () => new FilesCollectionWriter(node, ownerOf),
      },
    }
    // Each move is awaited before the next one starts. If one throws, the links after it are not
    // tried in this run.
    for (const link of waiting)
      logMove(
        isAllowed
          ? await moveLinkToNode(link, deps)
          : { link: link.id, kind: 'stays', code: 'access_needed' },
      )
  } catch (error) {
    // The error stops here, so a failed move does not reject for the caller.
    console.warn('[Папки] перенос связок в узел не состоялся', error)
  } finally {
    unlock()
  }
}

function logMove(result: MoveResult): void {
  const { link } = result
  if (result.kind === 'moved')
    console.log('[Папки] связка перенесена в узел', { link, nodeLink: result.nodeLink })
  else console.log('[Папки] связка остаётся странице', { link, code: result.code })
}
