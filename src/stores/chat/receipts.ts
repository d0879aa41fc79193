import type { CommandAnswer } from '@/client/contract/types'

export const RECEIPT_FLUSH_MS = 1500
export const RECEIPT_BATCH_MAX = 50
/** Answers "not-ready" until somebody is told. */
export const RECEIPT_PATIENCE = 5

interface HeldReceipts {
  ids: readonly string[]
  attempts: number
}

/** Tells authors which of their messages were seen: a few at a time, and once. */
export class ReceiptQueue {
  readonly #queued = new Map<string, Set<string>>()
  /** The chat's promises are not known yet, and with them whether receipts are wanted there. */
  readonly #held = new Map<string, HeldReceipts>()
  readonly #underWay = new Set<string>()
  #timer: ReturnType<typeof setTimeout> | undefined

  constructor(
    private readonly send: (params: {
      chat: string
      messages: readonly string[]
    }) => Promise<CommandAnswer>,
  ) {}

  add(chatId: string, messageId: string): void {
    const ids = this.#queued.get(chatId) ?? new Set()
    this.#queued.set(chatId, ids.add(messageId))
    if (ids.size >= RECEIPT_BATCH_MAX) void this.#flush(chatId)
    else this.#flushSoon()
  }

  /** Sends again what was held back. */
  retryHeld(): void {
    for (const chatId of this.#held.keys()) void this.#flush(chatId)
  }

  #flushSoon(): void {
    if (this.#timer) return
    this.#timer = setTimeout(() => {
      this.#timer = undefined
      for (const chatId of this.#queued.keys()) void this.#flush(chatId)
    }, RECEIPT_FLUSH_MS)
  }

  async #flush(chat: string): Promise<void> {
    if (this.#underWay.has(chat)) return
    const held = this.#held.get(chat)
    const ids = new Set([...(held?.ids ?? []), ...(this.#queued.get(chat) ?? [])])
    this.#queued.delete(chat)
    if (!ids.size) return

    const messages = [...ids]
    this.#underWay.add(chat)
    const answer = await this.send({ chat, messages })
    this.#underWay.delete(chat)
    // Others were seen while these were on their way.
    if (this.#queued.has(chat)) this.#flushSoon()
    if (answer.ok) return void this.#held.delete(chat)
    if (answer.code === 'not-ready') return this.#hold(chat, messages, held)
    this.#held.delete(chat)
    console.warn(`[Прочитано] ${chat}: отметки не приняты (${answer.code}: ${answer.message})`)
  }

  #hold(chat: string, ids: readonly string[], before: HeldReceipts | undefined): void {
    const attempts = (before?.attempts ?? 0) + 1
    this.#held.set(chat, { ids, attempts })
    if (attempts !== RECEIPT_PATIENCE) return
    const end = chat.slice(-12)
    console.warn(`[Прочитано] ${end}: ${attempts} попыток, отметок ждёт ${ids.length}`)
  }
}
