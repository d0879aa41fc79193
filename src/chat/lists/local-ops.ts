import { shallowReactive } from 'vue'
import type { MessageView } from '@/protocol/types'
import type { ChatDatabase } from '@/storage/database'
import { compareByOrderKey } from '@/storage/messages/order'
import type { EventStore } from '../event-store'
import { type MessageRow, applyRowPatch, type RowPatch } from './chat-message-cache'
import type { MessageCache } from './message-cache'

/**
 * Send progress of a message's envelope. "unbuilt" means that a permission, a key or the chat
 * itself is still missing.
 */
export type EnvelopeState = 'unbuilt' | 'queued' | 'sent' | 'unacked'

export interface PendingSend {
  message: MessageRow
  /** Timestamp in milliseconds. */
  createdAt: number
  envelope?: EnvelopeState
}

/** Tracks outgoing messages that have not been sent yet. */
export class LocalOps {
  readonly #pending = new Map<string, PendingSend>()
  /** Messages that are held until their chat is fully assembled, as message id → chat id. */
  readonly #held = shallowReactive(new Map<string, string>())
  readonly #stops: (() => void)[]

  /** Subscribes to the store's message events. */
  constructor(
    eventStore: EventStore,
    private readonly lists: MessageCache,
  ) {
    this.#stops = [
      eventStore.on('MESSAGE_CREATED', ({ payload }) => this.#created(payload)),
      eventStore.on('MESSAGE_SENT', ({ payload }) => this.#sent(payload.messageId)),
      eventStore.on('MESSAGE_EDITED', ({ payload }) => {
        const { messageId, newContent: content, format } = payload
        const { editedAt: lastEditedAt, clockOffset: editClockOffset } = payload
        const edit = { isEdited: true, lastEditedAt, editClockOffset }
        this.#change(messageId, { content, format, ...edit })
      }),
      eventStore.on('MESSAGE_DELETED', ({ payload }) => {
        const { messageId, deletedAt, deletedBy } = payload
        this.#change(messageId, { isDeleted: true, deletedAt, deletedBy })
        this.confirmMessage(messageId)
      }),
    ]
  }

  getPending = (): PendingSend[] => [...this.#pending.values()]
  getPendingCount = (): number => this.#pending.size
  isPending = (id: string): boolean => this.#pending.has(id)
  getEnvelopeState = (id: string): EnvelopeState | undefined => this.#pending.get(id)?.envelope

  getPendingForChat(chatId: string): PendingSend[] {
    return this.getPending().filter(({ message }) => message.chatId === chatId)
  }

  /**
   * Returns an unsent message unless it was deleted. Prefers the list's copy, which reflects
   * changes from other tabs.
   */
  getUnsent(id: string): MessageRow | undefined {
    const kept = this.#pending.get(id)?.message
    const message = kept && (this.lists.get(kept.chatId)?.get(id) ?? kept)
    return message?.isDeleted ? undefined : message
  }

  getMessagesForRetry(): MessageRow[] {
    return [...this.#pending.keys()].flatMap((id) => this.getUnsent(id) ?? [])
  }

  /** Applies what another tab has done with an unsent message: edited, deleted or sent it. */
  applyStoredChanges(stored: MessageView): void {
    const { id, status, isDeleted, deletedAt, deletedBy, content, format, lastEditedAt } = stored
    const unsent = this.getUnsent(id)
    if (!unsent) return
    if (isDeleted) {
      this.#change(id, { isDeleted, deletedAt, deletedBy })
      this.confirmMessage(id)
    } else if (status === 'sent') this.#sent(id)
    else if (Number(lastEditedAt ?? 0) > Number(unsent.lastEditedAt ?? 0))
      this.#change(id, { content, format, isEdited: true, lastEditedAt })
  }

  setEnvelopeState(id: string, state: EnvelopeState): void {
    const send = this.#pending.get(id)
    if (send) send.envelope = state
  }

  /** Stops tracking a message because it was sent or never will be. */
  confirmMessage(id: string): void {
    this.releaseHeld(id)
    this.#pending.delete(id)
  }

  /** Restores the messages that were still unsent when the page was last closed. */
  async rehydratePending(database: Pick<ChatDatabase, 'pendingSends'>): Promise<void> {
    try {
      const rows = await database.pendingSends()
      const unsent = rows.filter(({ id, isDeleted }) => !isDeleted && !this.isPending(id))
      for (const row of unsent.sort(compareByOrderKey)) {
        const message = { isEdited: false, isDeleted: false, ...row }
        this.#add(message)
        this.lists.insertMessage(message)
      }
      if (unsent.length)
        console.log(`[LocalOps] Rehydrated ${unsent.length} pending messages from DB`)
    } catch (error) {
      console.error('[LocalOps] Failed to rehydrate pending messages:', error)
    }
  }

  /**
   * Marks a pending message as held. Other ids are ignored, since nothing would ever release them.
   */
  markHeld(chatId: string, messageId: string): void {
    if (this.isPending(messageId)) this.#held.set(messageId, chatId)
  }

  releaseHeld(messageId: string): void {
    this.#held.delete(messageId)
  }

  clearHeld(chatId?: string): void {
    for (const [id, chat] of this.#held)
      if (chatId === undefined || chat === chatId) this.releaseHeld(id)
  }

  heldCount(chatId: string): number {
    return [...this.#held.values()].filter((chat) => chat === chatId).length
  }

  clearPending(): void {
    this.#pending.clear()
    this.clearHeld()
    console.log('[LocalOps] Cleared all pending messages')
  }

  destroy(): void {
    for (const stop of this.#stops.splice(0)) stop()
    this.clearPending()
  }

  #created(message: MessageView): void {
    const row: MessageRow = { ...message, status: 'pending', isEdited: false, isDeleted: false }
    this.#add(row)
    const list = this.lists.getOrCreate(row.chatId)
    list.insert(row)
    list.trimUnseen()
    this.lists.touch()
  }

  #add(message: MessageRow): void {
    this.#pending.set(message.id, { message, createdAt: message.createdAt.getTime() })
  }

  #sent(id: string): void {
    this.lists.updateMessage(id, { status: 'sent' })
    const wasPending = this.isPending(id)
    this.confirmMessage(id)
    if (wasPending)
      console.log(
        `[LocalOps] Message sent and confirmed, removed from pending: ${id}, remaining: ${this.#pending.size}`,
      )
  }

  /** Patches a message both in its list and in the pending copy, which outlives the list. */
  #change(id: string, patch: RowPatch): void {
    this.lists.updateMessage(id, patch)
    const send = this.#pending.get(id)
    if (send) send.message = applyRowPatch(send.message, patch)
  }
}
