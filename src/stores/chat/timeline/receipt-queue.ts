import type { CommandAnswer } from '@/client/contract/types'
import { localStorageKeys, readLocalStorageJson, writeLocalStorage } from '@/platform/local-storage'
import { onTabClosed } from '@/platform/tabs/closed-tabs'
import { fieldsOf, opaqueId } from '@/protocol/encoding'

export const RECEIPT_FLUSH_MS = 1500
export const RECEIPT_BATCH_MAX = 50
/**
 * A device that was just added sends no receipts until it knows the account's settings, or has waited a
 * minute for them. Nothing in the chat list changes then.
 */
export const RECEIPT_RETRY_MS = 20_000
/** Number of "not-ready" refusals after which a warning is logged. */
export const RECEIPT_PATIENCE = 5
/** Begins the keys under which each page saves its unsent receipts. */
const UNSENT_PREFIX = 'kiv-unsent-receipts'

interface HeldReceipts {
  ids: readonly string[]
  attempts: number
}

/**
 * Batches and deduplicates read receipts, and sends them per chat. If the page is closed before that,
 * another tab or the next page sends them.
 */
export class ReceiptQueue {
  readonly #queued = new Map<string, Set<string>>()
  /**
   * Receipts refused as "not-ready", because it is not yet known whether the chat allows receipts, and
   * those that an earlier page has left unsent.
   */
  readonly #held = new Map<string, HeldReceipts>()
  readonly #inFlight = new Map<string, readonly string[]>()
  /**
   * Receipts that the command has not sent in time. It still waits, for example for the keys to be
   * unlocked, but only as long as the page lives.
   */
  readonly #unanswered = new Map<string, Set<string>>()
  /** Created on first use: a page that is served over plain HTTP has no crypto, and says so. */
  #unsentKey: string | undefined
  #timer: ReturnType<typeof setTimeout> | undefined
  #retryTimer: ReturnType<typeof setTimeout> | undefined

  constructor(
    private readonly send: (params: {
      chat: string
      messages: readonly string[]
    }) => Promise<CommandAnswer>,
  ) {
    this.#takeUnsent()
    onTabClosed(() => {
      this.#takeUnsent()
      this.retryHeld()
    })
    // A phone may end a hidden page without any further event.
    globalThis.document?.addEventListener('visibilitychange', () => {
      if (document.hidden) this.#saveUnsent()
    })
  }

  add(chatId: string, messageId: string): void {
    const ids = this.#queued.get(chatId) ?? new Set()
    this.#queued.set(chatId, ids.add(messageId))
    if (ids.size >= RECEIPT_BATCH_MAX) void this.#flush(chatId)
    else this.#flushSoon()
  }

  /** Sends the receipts that were refused as "not-ready" or left by an earlier page. */
  retryHeld(): void {
    for (const chatId of this.#held.keys()) void this.#flush(chatId)
  }

  /** Takes over what closed pages have left unsent. */
  #takeUnsent(): void {
    for (const key of localStorageKeys(UNSENT_PREFIX)) {
      if (key === this.#unsentKey) continue
      for (const [chatId, ids] of Object.entries(fieldsOf(readLocalStorageJson(key)))) {
        const known = this.#held.get(chatId)?.ids ?? []
        if (Array.isArray(ids))
          this.#held.set(chatId, { ids: [...known, ...ids.map(String)], attempts: 0 })
      }
      writeLocalStorage(key, undefined)
    }
  }

  #saveUnsent(): void {
    const unsent: Record<string, string[]> = {}
    const held = [...this.#held].map(([chatId, { ids }]) => [chatId, ids] as const)
    const waiting = [...this.#queued, ...this.#inFlight, ...held, ...this.#unanswered]
    for (const [chatId, ids] of waiting) (unsent[chatId] ??= []).push(...ids)
    const isEmpty = !Object.keys(unsent).length
    if (isEmpty && !this.#unsentKey) return
    this.#unsentKey ??= `${UNSENT_PREFIX}:${opaqueId()}`
    writeLocalStorage(this.#unsentKey, isEmpty ? undefined : JSON.stringify(unsent))
  }

  #flushSoon(): void {
    if (this.#timer) return
    this.#timer = setTimeout(() => {
      this.#timer = undefined
      for (const chatId of this.#queued.keys()) void this.#flush(chatId)
    }, RECEIPT_FLUSH_MS)
  }

  async #flush(chat: string): Promise<void> {
    if (this.#inFlight.has(chat)) return
    const held = this.#held.get(chat)
    const ids = new Set([...(held?.ids ?? []), ...(this.#queued.get(chat) ?? [])])
    this.#queued.delete(chat)
    // What a closed tab has left may be added while these are on their way.
    this.#held.delete(chat)
    if (!ids.size) return

    const messages = [...ids]
    this.#inFlight.set(chat, messages)
    const answer = await this.send({ chat, messages })
    this.#inFlight.delete(chat)
    // More messages may have been seen while this batch was in flight.
    if (this.#queued.has(chat)) this.#flushSoon()
    if (answer.ok) return this.#held.has(chat) ? this.#flush(chat) : undefined
    if (answer.code === 'not-ready') return this.#hold(chat, messages, held)
    if (answer.code === 'timeout')
      this.#unanswered.set(chat, new Set([...(this.#unanswered.get(chat) ?? []), ...messages]))
    console.warn(`[Прочитано] ${chat}: отметки не приняты (${answer.code}: ${answer.message})`)
  }

  #hold(chat: string, ids: readonly string[], before: HeldReceipts | undefined): void {
    const attempts = (before?.attempts ?? 0) + 1
    this.#held.set(chat, { ids: [...ids, ...(this.#held.get(chat)?.ids ?? [])], attempts })
    clearTimeout(this.#retryTimer)
    this.#retryTimer = setTimeout(() => this.retryHeld(), RECEIPT_RETRY_MS)
    if (attempts !== RECEIPT_PATIENCE) return
    const end = chat.slice(-12)
    console.warn(`[Прочитано] ${end}: ${attempts} попыток, отметок ждёт ${ids.length}`)
  }
}
