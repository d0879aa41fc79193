import type { ChatState } from '@/chat/chat-state'
import type { CommandAnswer, CommandParams, ContractOptions } from '@/client/contract/types'
import { latestOrderKey, orderKeyNow } from '@/storage/messages/relay-clock'

export interface ReadMarksDeps {
  lanes: Pick<ChatState['chatViewLanes'], 'isOnScreen' | 'isCovered'>
  cursors: Pick<ChatState['readCursors'], 'position' | 'lateMessages' | 'getOpenedAt'>
  /** Returns the read position from the chat list, which only a local node provides. */
  listedMark: (chatId: string) => number | undefined
  /** Returns the unread count from the chat list. */
  unreadCount: (chatId: string) => number | undefined
  /** Runs the "chat.read" command. */
  read(
    params: CommandParams['chat.read'],
    options: ContractOptions,
  ): Promise<CommandAnswer<{ readAt: number }>>
}

/** Tracks and reports how far each chat has been read. Marks are order keys, in microseconds. */
export class ReadMarks {
  /** Marks waiting to be sent, by chat id. */
  readonly #pending = new Map<string, number>()
  /**
   * The last mark accepted per chat. It is not resent, even if the stored position came back lower.
   */
  readonly #settled = new Map<string, number>()
  readonly #confirmed = new Map<string, number>()
  readonly #inFlight = new Set<string>()
  /** Chats whose next mark is sent as a request of the user. */
  readonly #byPerson = new Set<string>()
  /**
   * By chat, which messages the next mark counts as read of those that arrived after later ones had been
   * read. By default, all of them.
   */
  readonly #lateRead = new Map<string, readonly string[]>()
  /** Reasons already logged for holding back a chat's marks, so that each is logged only once. */
  readonly #held = new Map<string, Set<string>>()

  constructor(private readonly options: ReadMarksDeps) {}

  /**
   * Returns the furthest read position, including marks that are not confirmed yet. If messages have
   * arrived late, it lies before them.
   */
  markFor(chatId: string): number {
    const wished = Math.max(this.#pending.get(chatId) ?? 0, this.#settled.get(chatId) ?? 0)
    const mark = Math.max(this.#confirmedFor(chatId), wished)
    const { cursors, unreadCount } = this.options
    // The late messages may have been deleted since.
    const late = unreadCount(chatId) === 0 ? undefined : cursors.lateMessages(chatId)
    return late && mark < late.readAt ? late.from - 1 : mark
  }

  /**
   * Marks everything up to this order key as read. With `lateRead`, only these of the messages that have
   * come late. `source` is used for logging.
   */
  markReadUpTo(
    chatId: string,
    markTs: number | undefined,
    source: string,
    lateRead?: readonly string[],
  ): void {
    if (!chatId) return
    const obstacle = this.#obstacle(chatId, markTs)
    if (obstacle) return this.#hold(chatId, obstacle)
    // A mark in the future would count messages that arrive before then as read.
    const mark = markTs! > latestOrderKey(chatId) ? orderKeyNow(chatId) : markTs!
    // The position is past the late messages already, so it moves on once the last of them was seen, or
    // some that are read on their own.
    const late = this.options.cursors.lateMessages(chatId)
    const isLateRead = late && (lateRead ? lateRead.length > 0 : mark >= late.to)
    this.#raise(chatId, isLateRead ? Math.max(mark, late.readAt) : mark, source, { lateRead })
  }

  /** Marks everything so far as read. Uses the relay's clock, because this device's may be fast. */
  markChatReadByPerson(chatId: string): void {
    this.#raise(chatId, orderKeyNow(chatId), 'человек', { isByPerson: true })
  }

  #raise(
    chatId: string,
    mark: number,
    source: string,
    {
      isByPerson = false,
      lateRead,
    }: { isByPerson?: boolean; lateRead?: readonly string[] | undefined },
  ): void {
    if (mark <= Math.max(this.#confirmedFor(chatId), this.#settled.get(chatId) ?? 0)) return
    this.#held.delete(chatId)
    if (isByPerson) this.#byPerson.add(chatId)
    const pending = this.#pending.get(chatId) ?? 0
    // The mark in flight does not name the late messages that were seen since. Only a higher one follows it.
    const hasSeenMore =
      this.#inFlight.has(chatId) &&
      Number(lateRead?.length) > (this.#lateRead.get(chatId)?.length ?? Infinity)
    const next = hasSeenMore ? Math.max(mark, pending + 1) : mark
    if (lateRead) this.#lateRead.set(chatId, lateRead)
    else this.#lateRead.delete(chatId)
    if (next > pending) {
      console.info(`[Прочитано] ${chatId}: ${next} (${source})`)
      this.#pending.set(chatId, next)
    }
    void this.#flush(chatId)
  }

  /** Retries all pending marks, such as those that were refused earlier. */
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
    const logged = this.#held.get(chatId) ?? new Set()
    this.#held.set(chatId, logged)
    if (logged.has(reason)) return
    logged.add(reason)
    console.info(`[Прочитано] ${chatId}: отметка не ушла (${reason})`)
  }

  async #flush(chatId: string): Promise<void> {
    const until = this.#pending.get(chatId)
    if (!until || this.#inFlight.has(chatId)) return
    const origin = this.#byPerson.delete(chatId) ? 'user' : 'auto'
    if (until <= this.#confirmedFor(chatId)) return void this.#pending.delete(chatId)

    this.#inFlight.add(chatId)
    const lateRead = this.#lateRead.get(chatId)
    const params = { chat: chatId, until, ...(lateRead && { lateRead }) }
    const answer = await this.options.read(params, { origin })
    this.#inFlight.delete(chatId)
    if (!answer.ok)
      return console.warn(`[Прочитано] ${chatId}: отметка ждёт (${answer.code}: ${answer.message})`)
    this.#confirmed.set(chatId, Math.max(answer.value.readAt, this.#confirmed.get(chatId) ?? 0))
    this.#settled.set(chatId, until)
    // A higher mark may have been queued while this one was in flight.
    if (this.#pending.get(chatId) === until) this.#pending.delete(chatId)
    else await this.#flush(chatId)
  }
}
