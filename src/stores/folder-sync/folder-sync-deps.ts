/*
 * Adapts the messaging client and the chats' file records to the interface that folder sync works
 * with. The client is asked for again on each use, because there may be none at the time. Sending
 * a file throws without one, while hashing and the owner lookup give undefined. File records are
 * reduced to the fields that folder sync takes.
 */
import type { OwnStanding } from '@/chat/membership/own-standing'
import { once } from '@/client/contract/once'
import type { ContractClient } from '@/client/contract/types'
import { valueOrThrow } from '@/client/contract/value-or-throw'
import { pickedFromFile } from '@/files/describe/picked-file'
import { chatFolderPaths } from '@/folder-sync/paths/chat-folder-paths'
import { FILES_COLLECTION_NAME } from '@/folder-sync/paths/files-collection-writer'
import type { ChatFileEntry, FolderSyncDeps } from '@/folder-sync/ports'
import { sendFilesAwaitingOutcome, sendFilesTo } from '../chat/file-sending'
import type { FileRecord } from '../files/file-record'
import { collectionOwnerDid } from '../pins/message-pins'

interface ChatSide {
  /** Returns undefined while there is no client. */
  client: () => ContractClient | undefined
  /** Lists the chat's files, except deleted ones and parts of others. */
  chatFiles(chatId: string): Promise<FileRecord[]>
  /** Downloads the file in the background. */
  downloadFile: FolderSyncDeps['downloadFile']
  ownStanding(chatId: string): Promise<Pick<OwnStanding, 'kind' | 'mayPost'>>
}

/** Lets folder sync use the chats through the messaging API. */
export function folderSyncDeps(chats: ChatSide): FolderSyncDeps {
  function requireClient(): ContractClient {
    const client = chats.client()
    if (!client) throw new Error('Нет договора')
    return client
  }
  const ownerOf = async (chatId: string) => {
    const client = chats.client()
    return client && collectionOwnerDid(client, chatId)
  }
  return {
    getChatFiles: async (chatId) => (await chats.chatFiles(chatId)).map(chatFileEntry),
    downloadFile: chats.downloadFile,

    async sendFile(chatId, file) {
      const client = requireClient()
      // Passed on as a function, so that nothing is sent until `sendFilesAwaitingOutcome` calls
      // it.
      const send = () => sendFilesTo(client, chatId, [pickedFromFile(file)])
      // One file goes in, so the first id is the one that belongs to it.
      const [fileId] = await sendFilesAwaitingOutcome(client, chatId, send)
      return fileId!
    },

    async hashFileAt(path) {
      const answer = await chats.client()?.command('file.hashAt', { path }, { origin: 'auto' })
      // Undefined means that no hash can be had this way: there is no client, or it does not
      // support the command. Any other refusal throws, so that a failed attempt is not mistaken
      // for a missing ability.
      return !answer || (!answer.ok && answer.code === 'unsupported')
        ? undefined
        : valueOrThrow(answer).hash
    },

    async standingIn(chatId) {
      const { kind, mayPost } = await chats.ownStanding(chatId)
      // Every kind except these two counts as membership. Whether the member may post is a
      // separate answer, so a member with `mayPost` false is possible.
      return { isMember: kind !== 'left' && kind !== 'removed', mayPost }
    },

    folderPaths: chatFolderPaths({
      client: chats.client,
      ownerOf,
      async read(client, chat, owner) {
        const place = { chat, owner, name: FILES_COLLECTION_NAME }
        return (await once(client, 'collection', place)).values
      },
    }),
  }
}

/**
 * Only a complete download counts as being here, so a file that is partly downloaded does not. The
 * time becomes milliseconds since the epoch, and a missing stall mark becomes false.
 */
const chatFileEntry = (row: FileRecord): ChatFileEntry => ({
  fileId: row.id,
  name: row.name,
  size: row.size,
  hash: row.hash,
  addedAt: row.createdAt.getTime(),
  mime: row.mime,
  sender: row.senderDid,
  chunkSize: row.chunkSize,
  isHere: row.downloadStatus === 'complete',
  isStalled: Boolean(row.downloadStalled),
})
