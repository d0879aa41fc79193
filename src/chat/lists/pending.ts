/*
 * Declares the shape of the tracker for unsent messages: its types, its two dependencies and the
 * signatures of its operations. The operations are fields that start out with one shared function
 * that throws, so an instance can be constructed and passed around, but calling an operation fails
 * until its field is assigned.
 */
import type { ChatDatabase } from '../../storage/database'
import type { EventStore } from '../events'
import type { MessageRow } from './list'
import type { MessageCache } from './registry'

/** "unbuilt": a right, a key or the chat itself is still missing. */
export type EnvelopeState = 'unbuilt' | 'queued' | 'sent' | 'unacked'

export interface PendingSend {
  message: MessageRow
  /** Milliseconds. */
  createdAt: number
  envelope?: EnvelopeState
}

/**
 * Returning never lets this one function fit every signature below, whatever its parameters and
 * result.
 */
const notBuilt = (): never => {
  throw new Error('[LocalOps] Not built yet')
}

/** Own messages that are not sent yet. */
export class LocalOps {
  /** Follows the message events of the store. */
  constructor(
    protected readonly eventStore: EventStore,
    protected readonly lists: MessageCache,
  ) {}

  getPending: () => PendingSend[] = notBuilt
  getPendingForChat: (chatId: string) => PendingSend[] = notBuilt
  getPendingCount: () => number = notBuilt
  isPending: (id: string) => boolean = notBuilt
  confirmMessage: (id: string) => void = notBuilt
  getMessagesForRetry: () => MessageRow[] = notBuilt
  setEnvelopeState: (id: string, state: EnvelopeState) => void = notBuilt
  getEnvelopeState: (id: string) => EnvelopeState | undefined = notBuilt
  /**
   * The error is thrown by the call itself, before there is a promise, so a catch chained to the
   * result would not see it.
   */
  rehydratePending: (database: ChatDatabase) => Promise<void> = notBuilt
  markHeld: (chatId: string, messageId: string) => void = notBuilt
  releaseHeld: (messageId: string) => void = notBuilt
  clearHeld: (chatId?: string) => void = notBuilt
  heldCount: (chatId: string) => number = notBuilt
  clearPending: () => void = notBuilt
  destroy: () => void = notBuilt
}
