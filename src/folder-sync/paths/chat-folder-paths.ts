/*
 * Connects the chat's shared folder tree to the collection "files". Both operations ask for the
 * client when they are called and fail with "no_collection" without one. Reading goes through the
 * supplied function, writing through a FilesCollectionWriter.
 */
import type { RecordPointer } from '@/protocol/events/collection-events'
import type { ChatFolderPaths } from '../ports'
import {
  type CollectionCommands,
  type CollectionOwnerOf,
  FilesCollectionWriter,
} from './files-collection-writer'

interface FolderPathDeps<Client extends CollectionCommands> {
  /** Returns undefined while there is no client. */
  client: () => Client | undefined
  ownerOf: CollectionOwnerOf
  /** Reads the collection "files" once. */
  read: (
    client: Client,
    chatId: string,
    owner: string,
  ) => Promise<readonly { key: string; pointer?: RecordPointer | undefined }[]>
}

/** Reads and writes the places that files have in their chats' folder trees. */
export function chatFolderPaths<Client extends CollectionCommands>({
  client,
  ownerOf,
  read,
}: FolderPathDeps<Client>): ChatFolderPaths {
  const requireClient = (): Client => {
    const current = client()
    if (!current) throw new Error('no_collection')
    return current
  }
  return {
    async paths(chatId) {
      const current = requireClient()
      const owner = await ownerOf(chatId)
      if (!owner) throw new Error('no_collection')
      const values = await read(current, chatId, owner)
      // A removed path is written as a record without a pointer, so such keys must not reach the
      // map.
      return new Map(values.flatMap(({ key, pointer }) => (pointer?.i ? [[key, pointer.i]] : [])))
    },
    // Being async turns the throw of requireClient into a rejected promise.
    put: async (chatId, entry) =>
      new FilesCollectionWriter(requireClient(), ownerOf).put(chatId, entry),
  }
}
