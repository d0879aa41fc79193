import type { RecordBody } from '@/protocol/events/collection-events'
import type { PackInvite } from '@/protocol/events/sticker-packs'
import type { ProtocolEvent } from '@/protocol/types'
import type { ChatDatabase } from '@/storage/database'
import type { StickerPackRow } from '@/storage/schema'

export type StickerDatabase = Pick<
  ChatDatabase,
  'chats' | 'fileChunks' | 'fileMetadata' | 'stickerPacks' | 'transaction'
>

/** What a chat's genesis and its own marks say about it. */
export interface PackChatFacts {
  /**
   * "pack" for a proven pack chat, "other" for any other chat, and "unproven" for a chat that is
   * marked as a pack while its genesis is missing.
   */
  kind: 'pack' | 'unproven' | 'other'
  creatorDid?: string | undefined
  /** Whether the user has left the chat, and so uninstalled the pack. */
  isLeft: boolean
}

export interface RecordWriter {
  declare(chatId: string, name: string, title: string): Promise<unknown>
  write(chatId: string, name: string, key: string, body: RecordBody): Promise<unknown>
  flush(): Promise<unknown>
}

export interface StickerRecord {
  key: string
  state: unknown
}

/**
 * How the service reaches the rest of the app. With a local node behind the client contract, the
 * optional members that only the page's own engine has are missing.
 */
export interface StickerPackDeps {
  db: StickerDatabase
  /** Returns the DID of the current identity, or undefined until it is known. */
  getCurrentDid(): string | undefined
  /** Returns the DID of the identity that takes part in the chat. */
  getDidIn(chatId: string): Promise<string | undefined>
  packChatFacts(chatId: string): Promise<PackChatFacts>
  createChat(pack: {
    name: string
    poolSlug: string
    creatorAvatarId: string
  }): Promise<{ chatId: string; creatorDid: string }>
  /** Erases the chat of a pack that could not be created, on all of the user's devices. */
  dropChat(chatId: string): Promise<unknown>
  /** Sends a file into a chat without a message, and returns the file's id. */
  sendFileToChat(chatId: string, file: File): Promise<string>
  /** Logs, applies and sends an event. */
  sendEnvelope?(event: ProtocolEvent, chatId: string): Promise<void>
  collectionWriter?: RecordWriter
  /** Returns the values of each chat's "stickers" collection, in the order of `places`. */
  collectionStickers?(
    places: readonly { chatId: string; owner: string }[],
  ): Promise<(readonly StickerRecord[])[]>
  /** Replaces the list of this device's packs by that of the node. */
  installedPacks?(): Promise<StickerPackRow[]>
  /** Returns the chat's pool and current keys, or undefined if they are missing or may not be shared. */
  chatAccess(chatId: string): Promise<Omit<PackInvite, 'chatId' | 'content'> | undefined>
  /** Throws a `PackInstallRefusal` if the chat cannot be joined. */
  joinChat(invite: PackInvite): Promise<void>
  /** Joins the pack's chat through the sticker message that offers it. Only a local node can. */
  joinAnnounced?(packChatId: string, message: { chat: string; message: string }): Promise<void>
  /** Downloads a file after all downloads that the user has asked for. */
  fetchFile(fileId: string, chatId: string): Promise<unknown>
  /** Set if the files are kept by a local node, and this device knows only their ids. */
  filesAtNode?: true
  /** Tells the account's other devices whether the account has the pack. */
  noteOwned(chatId: string, isOwned: boolean): void
}
