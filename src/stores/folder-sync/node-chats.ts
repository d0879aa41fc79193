/*
 * Builds the chat access of folder sync on top of a node client: downloads go through the chat
 * store, and file events come from the row changes of the given files. The functions from
 * folderSyncDeps are extended with sendFileInPlace, which has the node send the file and hands
 * back the attachment's id. The user's standing in a chat is worked out from two reads of the
 * node, its chats and the chat's members.
 */
import { currentIdentity } from '@/account/current-user'
import { isPublicChannel } from '@/storage/is-public-channel'
import { type OwnStanding, ownStanding } from '@/chat/membership/own-standing'
import { once } from '@/client/contract/once'
import type { ContractClient } from '@/client/contract/types'
import { valueOrThrow } from '@/client/contract/value-or-throw'
import type { FolderSyncDeps } from '@/folder-sync/ports'
import { useChatStore } from '../chat'
import { chatFileDescriptions } from '../files/file-descriptions'
import type { NodeFiles } from '../files/ports'
import { waitForMembersLoaded } from '../member-waits'
import { folderSyncDeps } from './folder-sync-deps'
import type { ChatsOfFolderSync } from './ports'

/** Gives folder sync access to the chats of a local node, for the folders that it cannot reach. */
export function nodeChats(
  node: ContractClient,
  files: Pick<NodeFiles, 'onRowsChanged'>,
): ChatsOfFolderSync {
  const deps = folderSyncDeps({
    client: () => node,
    chatFiles: chatFileDescriptions,
    downloadFile: (fileId, chatId) => useChatStore().downloadFile(fileId, chatId),
    ownStanding: (chatId) => standingInNode(node, chatId),
  })
  const sendFileInPlace: FolderSyncDeps['sendFileInPlace'] = async (chat, file) => {
    const answer = await node.command('file.sendInPlace', { chat, ...file }, { origin: 'auto' })
    const { fileId } = valueOrThrow(answer)
    // An accepted command can still come back without an id, and this keeps an empty one from
    // passing as a sent file.
    if (!fileId) throw new Error('узел не назвал вложение')
    return fileId
  }
  return { deps: { ...deps, sendFileInPlace }, fileEvents: { onFileAdded: files.onRowsChanged } }
}

async function standingInNode(node: ContractClient, chatId: string): Promise<OwnStanding> {
  const myDid = currentIdentity()?.did
  const [chats, members] = await Promise.all([
    once(node, 'chats', {}),
    waitForMembersLoaded(node, chatId),
  ])
  const chat = chats.find(({ id }) => id === chatId)
  const seat = members?.active.find(({ did }) => did === myDid)
  // A chat that the node does not list counts as left. The isRemoved mark wins over the member
  // list, so a removed user gets an inactive seat even if the list still shows them.
  return ownStanding({
    form: chat?.type,
    isPublic: isPublicChannel(chat),
    isLeft: !chat || Boolean(chat.leftAt),
    myDid,
    creatorDid: members?.active.find(({ isCreator }) => isCreator)?.did,
    seat: chat?.isRemoved
      ? { isActive: false, leftReason: 'removed' }
      : seat && { isActive: true, ...(seat.roles && { roles: seat.roles }) },
  })
}
