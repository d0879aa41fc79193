import type { ChatState } from '@/chat/state'
import type { CommandAnswer, ContractOptions } from '@/client/contract/types'
import { latestOrderKey } from '@/storage/messages/relay-clock'

export interface ReadingOptions {
  lanes: Pick<ChatState['chatViewLanes'], 'isOnScreen' | 'isCovered'>
  cursors: Pick<ChatState['readCursors'], 'position' | 'getOpenedAt'>
  /** The mark that the chat list tells of; only a node does. */
  listedMark: (chatId: string) => number | undefined
  /** Asks for "chat.read". */
  read(
    params: { chat: string; until: number },
    options: ContractOptions,
  ): Promise<CommandAnswer<{ readAt: number }>>
}

/** How far each chat is read, and telling so. Marks are order keys, in microseconds. */
export class ReadMarks {
  /** Waiting to be sent. */
  readonly #pending = new Map<string, number>()
  /** Answered, whatever the answer was: asking again would change nothing. */
  readonly #settled = new Map<string, number>()
  readonly #confirmed = new Map<string, number>()
  readonly #underWay = new Set<string>()
  /** Why marks of a chat were held back; each reason is told once. */
  readonly #held = new Map<string, Set<string>>()

  constructor(private readonly options: ReadingOptions) {}

  /** The furthest place that is read, as far as this page knows or has said. */
  markFor(chatId: string): number {
    const wished = Math.max(this.#pending.get(chatId) ?? 0, this.#settled.get(chatId) ?? 0)
    return Math.max(this.#confirmedFor(chatId), wished)
  }

  /** All up to this order key was in view. `source` is for the log. */
  markReadUpTo(chatId: string, markTs: number | undefined, source: string): void {
    if (!chatId) return
    const obstacle = this.#obstacle(chatId, markTs)
    if (obstacle) return this.#hold(chatId, obstacle)
    // What is dated in the future is not read until then: what comes meanwhile stands before it.
    const mark = Math.min(markTs!, latestOrderKey())
    if (mark <= Math.max(this.#confirmedFor(chatId), this.#settled.get(chatId) ?? 0)) return
    this.#held.delete(chatId)
    if (mark > (this.#pending.get(chatId) ?? 0)) {
      console.info(`[Прочитано] ${chatId}: ${mark} (${source})`)
      this.#pending.set(chatId, mark)
    }
    void this.#flush(chatId)
  }

  /** Sends what was refused before. */
  flushAll(): void {
    for (const chatId of this.#pending.keys()) void this.#flush(chatId)
  }

  #confirmedFor(chatId: string): number {
    const { cursors, listedMark } = this.options
    const confirmed = this.#confirmed.get(chatId) ?? 0
    return Math.max(confirmed, listedMark(chatId) ?? 0, cursors.position(chatId))
  }

  #obstacle(chatId: string, markTs: number | undefined): string | undefined {
    const { lanes, cursors } = this.options
    if (!markTs) return 'метки нет'
    if (!lanes.isOnScreen(chatId)) return 'лента не на экране'
    if (lanes.isCovered()) return 'лента закрыта'
    return cursors.getOpenedAt(chatId) ? undefined : 'снимка открытия нет'
  }

  #hold(chatId: string, reason: string): void {
    const told = this.#held.get(chatId) ?? new Set()
    this.#held.set(chatId, told)
    if (told.has(reason)) return
    told.add(reason)
    console.info(`[Прочитано] ${chatId}: отметка не ушла (${reason})`)
  }

  async #flush(chatId: string): Promise<void> {
    const until = this.#pending.get(chatId)
    if (!until || this.#underWay.has(chatId)) return
    if (until <= this.#confirmedFor(chatId)) return void this.#pending.delete(chatId)

    this.#underWay.add(chatId)
    const answer = await this.options.read({ chat: chatId, until }, { origin: 'auto' })
    this.#underWay.delete(chatId)
    if (!answer.ok)
      return console.warn(`[Прочитано] ${chatId}: отметка ждёт (${answer.code}: ${answer.message})`)
    this.#confirmed.set(chatId, Math.max(answer.value.readAt, this.#confirmed.get(chatId) ?? 0))
    this.#settled.set(chatId, until)
    // It may have risen meanwhile.
    if (this.#pending.get(chatId) === until) this.#pending.delete(chatId)
    else await this.#flush(chatId)
  }
}
