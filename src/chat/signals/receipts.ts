import { buildReadReceiptEnvelope } from '@/protocol/events/builders'
import type { ProtocolEvent } from '@/protocol/types'
import { buildReadReceiptId, type ChatDatabase } from '@/storage/database'
import { ChatPromiseRefusal, type PromiseVerdict } from '../membership/promises'
import type { ReadReceiptCache } from './caches'

export interface ReadReceiptDependencies {
  /** Fails when the event was not logged; otherwise hands the own receipt to `handleIncoming`. */
  sendEnvelope(event: ProtocolEvent, chatId: string): Promise<unknown>
  getCurrentDid(): string | undefined
  getCurrentName(): string
  promiseVerdict(chatId: string): Promise<PromiseVerdict>
  isSendEnabled(): boolean
}

export interface IncomingReceipt {
  eventId: string
  chatId: string
  senderDid: string
  senderName: string
  messageIds: readonly string[]
  readAt: Date
}

/** Tells the chat what was read here, and keeps what others have read. */
export class ReadReceiptService {
  #dependencies: ReadReceiptDependencies | undefined
  /** Own receipts that are on their way, by their ids. */
  readonly #underWay = new Set<string>()

  constructor(
    private readonly db: ChatDatabase,
    private readonly cache: ReadReceiptCache,
  ) {}

  init(dependencies: ReadReceiptDependencies): void {
    this.#dependencies = dependencies
  }

  isInitialized = (): boolean => this.#dependencies !== undefined
  setMyDid = (did: string): void => this.cache.setMyDid(did)

  /** Sends one receipt for all messages that have none from here, and does not wait for it. */
  async sendSeen(messageIds: readonly string[], chatId: string): Promise<void> {
    const to = this.#dependencies
    const did = to?.getCurrentDid()
    if (!to || !did) return
    const seen = this.#claim(messageIds, did)
    let sending: Promise<void> | undefined
    try {
      const unconfirmed = await this.#unconfirmed(seen, did)
      if (!unconfirmed.length) return
      const verdict = await to.promiseVerdict(chatId)
      if (verdict !== 'allow') throw new ChatPromiseRefusal(verdict, 'readReceipts', chatId)
      if (to.isSendEnabled()) sending = this.#send(to, unconfirmed, did, chatId)
    } finally {
      void Promise.resolve(sending).then(() => this.#release(seen, did))
    }
  }

  handleIncoming(
    eventId: string,
    chatId: string,
    senderDid: string,
    senderName: string,
    messageIds: readonly string[],
    readAt: Date,
  ): Promise<void> {
    return this.handleIncomingBatch([
      { eventId, chatId, senderDid, senderName, messageIds, readAt },
    ])
  }

  async handleIncomingBatch(receipts: readonly IncomingReceipt[]): Promise<void> {
    await this.db.persistReadReceipts(
      receipts.map(({ readAt, ...receipt }) => ({ ...receipt, wallClockTime: readAt })),
    )
    for (const { chatId, senderDid, senderName, messageIds, readAt } of receipts)
      for (const messageId of messageIds)
        this.cache.addReceipt(messageId, senderDid, senderName, readAt, chatId)
  }

  async loadReceiptsForChat(chatId: string): Promise<void> {
    this.cache.showForChat(chatId, await this.db.getReceiptsForChat(chatId))
  }

  clearChat = (chatId: string): void => this.cache.clearChat(chatId)
  clear = (): void => this.cache.clear()

  /** Those that nobody else is about to confirm. */
  #claim(messageIds: readonly string[], did: string): string[] {
    return [...new Set(messageIds)].filter((id) => {
      const receiptId = buildReadReceiptId(id, did)
      if (this.cache.isReadBy(id, did) || this.#underWay.has(receiptId)) return false
      return this.#underWay.add(receiptId)
    })
  }

  #release(messageIds: readonly string[], did: string): void {
    for (const id of messageIds) this.#underWay.delete(buildReadReceiptId(id, did))
  }

  /** The cache holds what the open chat shows; the database knows what was confirmed before. */
  async #unconfirmed(messageIds: readonly string[], did: string): Promise<string[]> {
    if (!messageIds.length) return []
    const receiptIds = messageIds.map((id) => buildReadReceiptId(id, did))
    const stored = await this.db.readReceiptsView.bulkGet(receiptIds)
    return messageIds.filter((_, at) => !stored[at])
  }

  async #send(
    to: ReadReceiptDependencies,
    messageIds: readonly string[],
    did: string,
    chatId: string,
  ): Promise<void> {
    const rat = Math.floor(Date.now() / 1000)
    try {
      await to.sendEnvelope({ ...buildReadReceiptEnvelope(did), rids: messageIds, rat }, chatId)
      for (const id of messageIds)
        this.cache.addReceipt(id, did, to.getCurrentName(), new Date(rat * 1000), chatId)
    } catch (error) {
      console.error('[ReadReceiptService] Failed to send RR batch:', error)
    }
  }
}
