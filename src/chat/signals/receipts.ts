import { buildReadReceiptEnvelope } from '@/protocol/events/builders'
import type { ProtocolEvent } from '@/protocol/types'
import { buildReadReceiptId, type ChatDatabase } from '@/storage/database'
import { haveReceipts } from '@/storage/messages/receipts'
import { ChatPromiseRefusal, type PromiseVerdict } from '../membership/chat-promises'
import type { ReadReceiptCache } from './caches'

export interface ReadReceiptDeps {
  /**
   * Rejects if the event could not be saved to the log. Otherwise also passes our receipt to
   * `handleIncoming`.
   */
  sendEnvelope(event: ProtocolEvent, chatId: string): Promise<unknown>
  /** Returns the DID with which the user takes part in the chat. */
  getDidIn(chatId: string): string | undefined
  getCurrentName(): string
  promiseVerdict(chatId: string): Promise<PromiseVerdict>
  /** Whether the user shares what they have read, and the chat is small enough for receipts. */
  isSendEnabled(chatId: string): Promise<boolean>
}

export interface IncomingReceipt {
  eventId: string
  chatId: string
  senderDid: string
  senderName: string
  messageIds: readonly string[]
  readAt: Date
}

/** Sends the user's read receipts and stores those of other members. */
export class ReadReceiptService {
  #dependencies: ReadReceiptDeps | undefined
  /** The ids of our receipts that are in flight. */
  readonly #inFlight = new Set<string>()

  constructor(
    private readonly db: ChatDatabase,
    private readonly cache: ReadReceiptCache,
  ) {}

  init(dependencies: ReadReceiptDeps): void {
    this.#dependencies = dependencies
  }

  isInitialized = (): boolean => this.#dependencies !== undefined

  /**
   * Sends one receipt for all the messages that we have not confirmed yet. Does not wait for the
   * send to finish.
   */
  async sendSeen(messageIds: readonly string[], chatId: string): Promise<void> {
    const to = this.#dependencies
    const did = to?.getDidIn(chatId)
    if (!to || !did) return
    const seen = this.#claim(messageIds, did)
    let sending: Promise<void> | undefined
    try {
      const unconfirmed = await this.#unconfirmed(seen, did)
      if (!unconfirmed.length) return
      const verdict = await to.promiseVerdict(chatId)
      if (verdict !== 'allow') throw new ChatPromiseRefusal(verdict, 'readReceipts', chatId)
      if (await to.isSendEnabled(chatId)) sending = this.#send(to, unconfirmed, did, chatId)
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

  /** Reserves and returns the messages that are neither confirmed nor in flight. */
  #claim(messageIds: readonly string[], did: string): string[] {
    return [...new Set(messageIds)].filter((id) => {
      const receiptId = buildReadReceiptId(id, did)
      if (this.cache.isReadBy(id, did) || this.#inFlight.has(receiptId)) return false
      return this.#inFlight.add(receiptId)
    })
  }

  #release(messageIds: readonly string[], did: string): void {
    for (const id of messageIds) this.#inFlight.delete(buildReadReceiptId(id, did))
  }

  /**
   * Filters out messages that have a stored receipt. The cache is not enough: it covers only the
   * open chat.
   */
  async #unconfirmed(messageIds: readonly string[], did: string): Promise<string[]> {
    if (!messageIds.length) return []
    const isConfirmed = await haveReceipts(this.db, did, messageIds)
    return messageIds.filter((_, at) => !isConfirmed[at])
  }

  async #send(
    to: ReadReceiptDeps,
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
