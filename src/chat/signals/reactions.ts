/*
 * Shows the user's own reactions at once through the reaction cache, then sends the matching event
 * to the chat. A change first has to pass the chat's promise and the sender's right to react, so a
 * refused one never reaches the display. If the seat is unknown or the signing key is not
 * available yet, the change joins a pending list, which is mirrored in a page note for a later
 * page to take over. News of a seat flushes that list chat by chat, and each entry is sent,
 * reverted or left waiting. Dependencies come from `init`; without them a change is dropped
 * silently.
 */
import { logError } from '@/base/errors'
import { awaitsHotKey } from '@/keys/identity/hot-key-pending'
import { localStorageKeys } from '@/platform/local-storage'
import { keepPageNote, takePageNote } from '@/platform/tabs/page-notes'
import { isRecord, opaqueId } from '@/protocol/encoding'
import { buildReactionEnvelope, buildReactionRemoveEnvelope } from '@/protocol/events/builders'
import type { ProtocolEvent } from '@/protocol/types'
import type { ChatDatabase } from '@/storage/database'
import { ChatPromiseRefusal, type PromiseVerdict } from '../membership/chat-promises'
import { SharedRuns } from '@/base/shared-runs'
import type { ReactionCache } from './caches'

export interface ReactionDeps {
  /** Rejects if the event could not be saved to the log. */
  sendEnvelope(event: ProtocolEvent, chatId: string): Promise<unknown>
  /** Returns the DID with which the user takes part in the chat. */
  getDidIn(chatId: string): string | undefined
  getCurrentName(): string
  /**
   * Both checks are optional. Without `promiseVerdict` the chat counts as allowing reactions, and
   * without `canSendReaction` the user counts as having the right.
   */
  promiseVerdict?(chatId: string): Promise<PromiseVerdict>
  canSendReaction?(chatId: string, did: string): Promise<ReactionRight>
  /**
   * Subscribes to changes of seats and of the keys to sign with. The listener gets the chat's id, or
   * undefined if any chat may have changed.
   */
  onSeatChanged?(listener: (chatId?: string) => void): () => void
}

/**
 * `allowed: false` is a final refusal only while `seatKnown` is true. With an unknown seat it
 * means "not yet", and the change waits instead of failing.
 */
interface ReactionRight {
  allowed: boolean
  seatKnown: boolean
}

interface ReactionChange {
  chatId: string
  messageId: string
  emoji: string
  remove: boolean
}

/**
 * A reaction change that is already displayed, but not sent until the sender's seat is known and its
 * key available.
 */
interface PendingReactionOp extends ReactionChange {
  /**
   * Fixed when the change is made, so that a flush can tell whether the identity that reacted is
   * still the current one in the chat.
   */
  did: string
}

/**
 * Notes are read back from storage as unknown data. Entries are checked one by one, so a malformed
 * one is left out without losing the others.
 */
const isPendingOp = (op: unknown): op is PendingReactionOp =>
  isRecord(op) &&
  typeof op.remove === 'boolean' &&
  [op.chatId, op.messageId, op.emoji, op.did].every((text) => typeof text === 'string')

const NOTE_PREFIX = 'kiv-waiting-reactions:'

/**
 * Adds and removes the user's reactions optimistically: the UI is updated first, then the event is
 * sent.
 */
export class ReactionService {
  #dependencies: ReactionDeps | undefined
  #pending: PendingReactionOp[] = []
  readonly #flushes = new SharedRuns((chatId) => this.#flush(chatId))
  #unsubscribe: (() => void) | undefined
  /** Changes the note of what waits, with which the next page goes on if this one is closed. */
  #changeNote: ReturnType<typeof keepPageNote> | undefined

  constructor(
    private readonly db: ChatDatabase,
    private readonly cache: ReactionCache,
  ) {
    // Pending changes have not been sent, so the rows from the database lack them. This hook lets
    // the cache put them back on display for a chat.
    cache.showUnstored = (chatId) => {
      for (const op of this.#pending) if (op.chatId === chatId) this.#show(op, op.did)
    }
  }

  init(dependencies: ReactionDeps): void {
    this.#dependencies = dependencies
    // A second `init` must drop the earlier subscription first, or each seat change would be
    // handled twice.
    this.#unsubscribe?.()
    this.#unsubscribe = dependencies.onSeatChanged?.((changed) => {
      // The set gives one run per chat, however many changes wait there. An undefined `changed`
      // starts a run for every waiting chat.
      const waiting = new Set(this.#pending.map(({ chatId }) => chatId))
      for (const chatId of waiting)
        if (changed === undefined || changed === chatId) void this.#flushes.run(chatId)
    })
    this.#takeOver().catch(logError('[ReactionService] Reactions of closed pages not taken over:'))
  }

  /**
   * Each change taken over is displayed and queued here before the flush, which looks only at the
   * pending list. The flush is started at once because the seat may be known already, with no
   * further change to announce it.
   */
  async #takeOver(): Promise<void> {
    for (const key of localStorageKeys(NOTE_PREFIX)) {
      const left = await takePageNote(key)
      for (const op of Array.isArray(left) ? left.filter(isPendingOp) : []) {
        this.#show(op, op.did)
        this.#wait(op)
        void this.#flushes.run(op.chatId)
      }
    }
  }

  isInitialized = (): boolean => this.#dependencies !== undefined

  async toggleReaction(chatId: string, messageId: string, emoji: string): Promise<void> {
    const did = this.#dependencies?.getDidIn(chatId)
    if (!did) return console.error('[ReactionService] Cannot toggle reaction: no current DID')
    // The cache includes changes that are still waiting. Toggling a reaction that was added but
    // not sent therefore asks for its removal, and the two cancel out in `#wait`.
    const remove = this.cache.hasMyReaction(messageId, emoji, did)
    await this.#change({ chatId, messageId, emoji, remove })
  }

  addReaction = (chatId: string, messageId: string, emoji: string): Promise<void> =>
    this.#change({ chatId, messageId, emoji, remove: false })

  removeReaction = (chatId: string, messageId: string, emoji: string): Promise<void> =>
    this.#change({ chatId, messageId, emoji, remove: true })

  async loadReactionsForChat(chatId: string): Promise<void> {
    const [rows, seats] = await Promise.all([
      this.db.getReactionsForChat(chatId),
      this.db.chatIntroductions.where({ chatId }).toArray(),
    ])
    const names = new Map(seats.map(({ avatarDid, avatarName }) => [avatarDid, avatarName]))
    // Oldest reactions come first. The name from the seat wins over the one stored with the
    // reaction, which is used if the seat is missing or its name is empty.
    const shown = rows
      .sort((a, b) => Number(a.createdAt) - Number(b.createdAt))
      .map((row) => ({ ...row, senderName: names.get(row.senderDid) || row.senderName }))
    this.cache.showForChat(chatId, shown)
  }

  clearChat = (chatId: string): void => this.cache.clearChat(chatId)

  clear(): void {
    // Waiting changes are dropped without being sent, and the page note is told so too.
    this.#setPending([])
    this.cache.clear()
  }

  /**
   * Refusals are thrown before anything is displayed, so the cache needs no rollback. Failures to
   * send come after the display and are not thrown.
   */
  async #change(change: ReactionChange): Promise<void> {
    const { chatId, remove } = change
    const did = this.#dependencies?.getDidIn(chatId)
    if (!did) return
    const verdict = (await this.#dependencies?.promiseVerdict?.(chatId)) ?? 'allow'
    if (verdict !== 'allow') throw new ChatPromiseRefusal(verdict, 'reactions', chatId)
    const { allowed, seatKnown } = await this.#rightOf(did, chatId)
    if (!allowed && seatKnown)
      throw new Error(
        `Отметка не ${remove ? 'снята' : 'поставлена'}: нет права reaction:send в этом чате`,
      )

    this.#show(change, did)
    if (!allowed) return this.#wait({ ...change, did })
    const failure = remove ? 'Failed to remove reaction' : 'Failed to send reaction'
    await this.#send(change, did, `${failure} (kept locally):`)
  }

  #show({ chatId, messageId, emoji, remove }: ReactionChange, did: string): void {
    if (remove) return this.cache.removeReaction(messageId, emoji, did)
    const name = this.#dependencies?.getCurrentName() ?? ''
    this.cache.addReaction(messageId, emoji, did, name, chatId)
  }

  async #send(change: ReactionChange, did: string, failure: string): Promise<void> {
    const { chatId, messageId, emoji, remove } = change
    const build = remove ? buildReactionRemoveEnvelope : buildReactionEnvelope
    try {
      await this.#dependencies?.sendEnvelope(build(did, messageId, emoji), chatId)
    } catch (error) {
      // A missing key is temporary, so the change goes back to the pending list. After any other
      // error it stays on display but is not tried again.
      if (awaitsHotKey(error)) this.#wait({ ...change, did })
      else console.error(`[ReactionService] ${failure}`, error)
    }
  }

  async #rightOf(did: string, chatId: string): Promise<ReactionRight> {
    const right = await this.#dependencies?.canSendReaction?.(chatId, did)
    return right ?? { allowed: true, seatKnown: true }
  }

  /**
   * Keeps at most one entry for the same chat, message, emoji and DID. Repeating a waiting change
   * in the same direction adds nothing.
   */
  #wait(op: PendingReactionOp): void {
    const earlier = this.#pending.find(
      ({ chatId, messageId, emoji, did }) =>
        chatId === op.chatId && messageId === op.messageId && emoji === op.emoji && did === op.did,
    )
    if (!earlier) this.#setPending([...this.#pending, op])
    // Two opposite changes that were never sent cancel out.
    else if (earlier.remove !== op.remove) this.#forget(earlier)
  }

  #forget(op: PendingReactionOp): void {
    this.#setPending(this.#pending.filter((waiting) => waiting !== op))
  }

  /**
   * Changes to the list go through here so that the page note keeps step. The first waiting change
   * creates a note under a new id, later ones update it, and an empty list lets go of it, so the
   * next change starts a fresh note.
   */
  #setPending(pending: PendingReactionOp[]): void {
    this.#pending = pending
    const note = pending.length ? pending : undefined
    if (this.#changeNote) this.#changeNote(note)
    else if (note) this.#changeNote = keepPageNote(NOTE_PREFIX + opaqueId(), note)
    if (!note) this.#changeNote = undefined
  }

  /**
   * Sends or reverts a chat's pending changes. Those of another identity wait until it is current
   * again.
   */
  async #flush(chatId: string): Promise<void> {
    for (const op of this.#pending.filter((waiting) => waiting.chatId === chatId)) {
      if (op.did !== this.#dependencies?.getDidIn(chatId)) continue
      const right = await this.#rightOf(op.did, chatId).catch(() => undefined)
      // A failed lookup counts as an unknown seat, and the change keeps waiting. The list is
      // checked again because the change may have been cancelled or cleared during the await.
      if (!right || (!right.allowed && !right.seatKnown) || !this.#pending.includes(op)) continue
      // This must precede the sending. If the key is still awaited, `#send` queues the change
      // again, and `#wait` would ignore it as a repeat while the old entry was listed.
      this.#forget(op)
      if (right.allowed) {
        await this.#send(op, op.did, 'Отложенная отметка не ушла (осталась локально):')
        continue
      }
      // Applies the opposite change to the display: a refused addition disappears, and a refused
      // removal comes back.
      this.#show({ ...op, remove: !op.remove }, op.did)
      console.warn(`[ReactionService] Отложенная отметка отменена: права нет (${chatId})`)
    }
  }
}

let shared: ReactionService | undefined

export const initReactionService = (db: ChatDatabase, cache: ReactionCache): ReactionService =>
  (shared = new ReactionService(db, cache))

/** Returns the page's reaction service. Throws if it has not been initialised. */
export function getReactionService(): ReactionService {
  if (!shared) throw new Error('ReactionService not initialized. Call initReactionService() first.')
  return shared
}
