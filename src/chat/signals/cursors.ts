import type { ChatDatabase } from '../../storage/database'
import type { ReadCursorRow } from '../../storage/schema'

export type ReadCursor = ReadCursorRow

const notBuilt = (): never => {
  throw new Error('[ReadCursorManager] Not built yet')
}

/** How far the present identity has read each chat. */
export class ReadCursorManager {
  init: (database: ChatDatabase, did: string, avatarId: string) => void = notBuilt
  resumeRecounts: () => Promise<void> = notBuilt
  loadCursor: (chatId: string) => Promise<ReadCursor | undefined> = notBuilt
  getCursor: (chatId: string) => ReadCursor | undefined = notBuilt
  getVersion: (chatId: string) => number = notBuilt
  position: (chatId: string) => number = notBuilt
  snapshotForChat: (chatId: string, value?: number) => number = notBuilt
  moveOpenSnapshot: (chatId: string, key: number) => boolean = notBuilt
  getOpenSnapshot: (chatId: string) => number = notBuilt
  getOpenedAt: (chatId: string) => number = notBuilt
  advanceCursor: (
    chatId: string,
    key: number,
    messageId: string,
    origin?: 'local' | 'remote',
  ) => Promise<boolean> = notBuilt
  onLocalAdvance: (listener: (chatId: string, key: number) => void) => () => void = notBuilt
  markChatFullyRead: (chatId: string) => Promise<void> = notBuilt
  /** Whether the message makes its chat unread. */
  handleNewMessage: (
    chatId: string,
    createdAt: Date,
    messageId: string,
    senderAvatarId: string,
    type: string,
    clockOffset?: number,
  ) => Promise<boolean> = notBuilt
  markJoinRead: (chatId: string, options?: { invitedAtKey?: number }) => Promise<void> = notBuilt
  recountChat: (chatId: string) => Promise<number> = notBuilt
  queueRecount: (chatId: string) => void = notBuilt
  flushRecounts: () => Promise<void> = notBuilt
  clear: () => void = notBuilt
  clearChat: (chatId: string) => void = notBuilt
}
