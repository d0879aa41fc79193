const notBuilt = (): never => {
  throw new Error('[SignalCache] Not built yet')
}

export interface ReactionView {
  messageId: string
  emoji: string
  senderDid: string
  senderName: string
  chatId?: string
}

export interface ReactionSummary {
  emoji: string
  count: number
  senders: { did: string; name: string }[]
  isMine: boolean
}

export interface ReceiptView {
  messageId: string
  senderDid: string
  senderName: string
  readAt: Date
  chatId?: string
}

export interface ReceiptStatus {
  readerCount: number
  readers: { did: string; name: string; readAt: Date }[]
  isReadByMe: boolean
}

/** What the timeline asks of both caches. */
abstract class SignalCache<Row> {
  readonly size: number = 0
  setMyDid: (did: string) => void = notBuilt
  getVersion: (messageId: string) => number = notBuilt
  loadForMessages: (rows: readonly Row[], chatId?: string) => void = notBuilt
  /** Makes the chat's entries equal to the rows. */
  showForChat: (chatId: string, rows: readonly Row[]) => void = notBuilt
  clearChat: (chatId: string) => void = notBuilt
  countForChat: (chatId: string) => number = notBuilt
  chatIds: () => string[] = notBuilt
  clear: () => void = notBuilt
}

export class ReactionCache extends SignalCache<ReactionView> {
  addReaction: (
    messageId: string,
    emoji: string,
    did: string,
    name: string,
    chatId?: string,
  ) => void = notBuilt
  removeReaction: (messageId: string, emoji: string, did: string) => void = notBuilt
  getReactions: (messageId: string) => ReactionSummary[] = notBuilt
  hasMyReaction: (messageId: string, emoji: string) => boolean = notBuilt
}

export class ReadReceiptCache extends SignalCache<ReceiptView> {
  addReceipt: (
    messageId: string,
    did: string,
    name: string,
    readAt: Date,
    chatId?: string,
  ) => void = notBuilt
  getStatus: (messageId: string) => ReceiptStatus = notBuilt
}
