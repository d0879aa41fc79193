import type { ProtocolEvent } from '@/protocol/types'
import type { ChatDatabase } from '@/storage/database'
import type { ChatRow, FileMetadataRow } from '@/storage/schema'
import type { SendingRows } from './send/sending-rows'

export type FileDatabase = Pick<
  ChatDatabase,
  | 'name'
  | 'fileMetadata'
  | 'fileChunks'
  | 'chunkChats'
  | 'looseChunks'
  | 'transaction'
  | 'isOpen'
  | 'mediaPositions'
  | 'refreshChatPreview'
  | 'describeFileInPreview'
>

/** Identifies a logged event and orders it among others. */
export interface EventStamp {
  eventId: string
  /** The sender's time, in microseconds. */
  ts: number
}

export interface FileServiceDeps {
  db: FileDatabase
  /** This device's id. */
  instanceId: string | undefined
  sending: SendingRows
  /** Returns the DID of the identity that takes part in the chat. */
  getMyDid(chatId: string): Promise<string>
  /** Whether stored chunks may be reused only within their own chat. */
  noCrossChatDedup(): boolean
  /**
   * Sends a file event or a transfer frame. For a logged event, `onLogged` runs under the chat's
   * lock once the event is in the log.
   */
  sendEnvelope(
    event: ProtocolEvent,
    chatId: string,
    onLogged?: (stamp: EventStamp) => Promise<unknown>,
  ): Promise<void>
  /** Resolves when the chat's relay socket can take another chunk. Rejects if it is closed. */
  waitForRoom(chatId: string): Promise<void>
  /** Returns the DIDs of the chat's active members. */
  getMembership(chatId: string): readonly string[]
  /** Whether somebody can read the chat now. Anybody can read a public one. */
  mayRead(did: string, chatId: string): Promise<boolean>
  /** Whether the user has left the chat or was removed, so that its members send them none of its files. */
  hasLostAccess(chatId: string): Promise<boolean>
  getChatRetention(chatId: string): Promise<ChatRow['retention']>
  isChatCreator(did: string, chatId: string): Promise<boolean>
  /** Whether a file that has just been announced will be downloaded without being asked for. */
  willAutoDownload(file: FileMetadataRow): boolean
  /** Evicts other chunks if `bytes` more would not fit. */
  makeRoom(bytes: number): Promise<void>
}
