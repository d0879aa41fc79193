import { VersionCounters } from './version-counters'

export interface ReactionView {
  messageId: string
  emoji: string
  senderDid: string
  senderName: string
  /** By the sender's clock, so that all devices show the same order. */
  createdAt?: Date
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

/** In larger chats, nobody sends read receipts: their number grows with the square of the members'. */
export const MAX_RECEIPT_MEMBERS = 100

export const NO_RECEIPTS: ReceiptStatus = { readerCount: 0, readers: [], isReadByMe: false }

/** One member's reaction to, or read receipt for, one message. */
interface Signal {
  messageId: string
  senderDid: string
  senderName: string
  chatId?: string
  emoji?: string
  createdAt?: Date
  readAt?: Date
}

/** The signals of one message by emoji (empty for receipts), then by sender, in arrival order. */
type Signals<Row> = Map<string, Map<string, Row>>

/**
 * Caches reactions or receipts by message for the timeline. A message's version increases when its
 * signals change.
 */
abstract class SignalCache<Row extends Signal> {
  readonly #messages = new Map<string, Signals<Row>>()
  /** The ids of messages that have received signals, by chat. */
  readonly #chats = new Map<string, Set<string>>()
  readonly #versions = new VersionCounters()

  /** The number of messages that have signals. */
  get size(): number {
    return this.#messages.size
  }

  getVersion = (messageId: string): number => this.#versions.of(messageId)
  countForChat = (chatId: string): number => this.#chats.get(chatId)?.size ?? 0
  chatIds = (): string[] => [...this.#chats.keys()]

  loadForMessages(rows: readonly Row[], chatId?: string): void {
    for (const row of rows) this.add(row, chatId)
  }

  /** Replaces the chat's signals with the given rows. Signals that remain keep their order. */
  showForChat(chatId: string, rows: readonly Row[]): void {
    const shown = new Map<string, Signals<Row>>()
    for (const row of rows) put(shown, row)
    for (const messageId of this.#chats.get(chatId) ?? [])
      if (!shown.has(messageId)) this.#drop(messageId)
    this.#chats.delete(chatId)
    if (shown.size) this.#chats.set(chatId, new Set(shown.keys()))
    for (const [messageId, signals] of shown)
      if (this.#replace(messageId, signals)) this.#versions.increment(messageId)
  }

  clearChat(chatId: string): void {
    this.showForChat(chatId, [])
  }

  clear(): void {
    this.#messages.clear()
    this.#chats.clear()
  }

  protected signalsOf = (messageId: string): Signals<Row> | undefined =>
    this.#messages.get(messageId)

  protected find = (messageId: string, did: string, emoji = ''): Row | undefined =>
    this.#messages.get(messageId)?.get(emoji)?.get(did)

  /** Adds a signal. A repeat from the same sender is ignored. */
  protected add(row: Row, chatId = row.chatId): void {
    const { messageId, senderDid, emoji } = row
    if (this.find(messageId, senderDid, emoji)) return
    put(this.#messages, row)
    if (chatId) this.#chats.set(chatId, (this.#chats.get(chatId) ?? new Set()).add(messageId))
    this.#versions.increment(messageId)
  }

  protected remove(messageId: string, did: string, emoji = ''): void {
    if (this.#take(messageId, did, emoji)) this.#versions.increment(messageId)
  }

  #take(messageId: string, did: string, emoji: string): boolean {
    const signals = this.#messages.get(messageId)
    const senders = signals?.get(emoji)
    if (!senders?.delete(did)) return false
    if (!senders.size) signals?.delete(emoji)
    if (!signals?.size) this.#messages.delete(messageId)
    return true
  }

  #drop(messageId: string): void {
    if (this.#messages.delete(messageId)) this.#versions.increment(messageId)
  }

  /** Replaces a message's reactions or read receipts. Returns whether anything changed. */
  #replace(messageId: string, shown: Signals<Row>): boolean {
    let changed = false
    for (const [emoji, senders] of this.#messages.get(messageId) ?? [])
      for (const did of senders.keys())
        if (!shown.get(emoji)?.has(did)) changed = this.#take(messageId, did, emoji) || changed
    for (const [emoji, senders] of shown)
      for (const [did, row] of senders) {
        const known = this.find(messageId, did, emoji)
        if (known && isSame(known, row)) continue
        put(this.#messages, row)
        changed = true
      }
    return changed
  }
}

function put<Row extends Signal>(messages: Map<string, Signals<Row>>, row: Row): void {
  const { messageId, senderDid, emoji = '' } = row
  const signals = messages.get(messageId) ?? new Map<string, Map<string, Row>>()
  const senders = signals.get(emoji) ?? new Map<string, Row>()
  messages.set(messageId, signals.set(emoji, senders.set(senderDid, row)))
}

const isSame = (a: Signal, b: Signal): boolean =>
  a.senderName === b.senderName &&
  a.readAt?.getTime() === b.readAt?.getTime() &&
  a.createdAt?.getTime() === b.createdAt?.getTime()

const byTime = (a: ReactionView, b: ReactionView): number =>
  Number(a.createdAt ?? 0) - Number(b.createdAt ?? 0)

export class ReactionCache extends SignalCache<ReactionView> {
  /** Shows the user's own changes in a chat that are not stored yet. */
  showUnstored: ((chatId: string) => void) | undefined

  override showForChat(chatId: string, rows: readonly ReactionView[]): void {
    super.showForChat(chatId, rows)
    this.showUnstored?.(chatId)
  }

  addReaction(
    messageId: string,
    emoji: string,
    senderDid: string,
    senderName: string,
    chatId?: string,
  ): void {
    this.add({ messageId, emoji, senderDid, senderName, createdAt: new Date() }, chatId)
  }

  removeReaction(messageId: string, emoji: string, did: string): void {
    this.remove(messageId, did, emoji)
  }

  /** Returns the emojis in the order in which each was first given, and so their senders. */
  getReactions(messageId: string, myDid?: string): ReactionSummary[] {
    const given = [...(this.signalsOf(messageId)?.values() ?? [])]
    return given
      .map((senders) => [...senders.values()].sort(byTime))
      .sort(([a], [b]) => byTime(a!, b!))
      .map((rows) => ({
        emoji: rows[0]!.emoji,
        count: rows.length,
        senders: rows.map((row) => ({ did: row.senderDid, name: row.senderName })),
        isMine: rows.some((row) => row.senderDid === myDid),
      }))
  }

  hasMyReaction = (messageId: string, emoji: string, myDid: string): boolean =>
    this.find(messageId, myDid, emoji) !== undefined
}

export class ReadReceiptCache extends SignalCache<ReceiptView> {
  addReceipt(
    messageId: string,
    senderDid: string,
    senderName: string,
    readAt: Date,
    chatId?: string,
  ): void {
    this.add({ messageId, senderDid, senderName, readAt }, chatId)
  }

  isReadBy = (messageId: string, did: string): boolean => this.find(messageId, did) !== undefined

  getStatus(messageId: string, myDid?: string): ReceiptStatus {
    const receipts = this.signalsOf(messageId)?.get('')
    if (!receipts) return NO_RECEIPTS
    return {
      readerCount: receipts.size,
      readers: [...receipts.values()].map(({ senderDid: did, senderName: name, readAt }) => ({
        did,
        name,
        readAt,
      })),
      isReadByMe: myDid !== undefined && receipts.has(myDid),
    }
  }
}
