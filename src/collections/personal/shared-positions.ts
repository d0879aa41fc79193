import { asFiniteNumber } from '@/base/values'
import { fieldsOf } from '@/protocol/encoding'
import type { PersonalStateHooks, PositionChange, PositionKind } from './hooks'
import type { PersonalWriter } from './personal-writer'
import { stripKeyPrefix, type PersonalValue } from './record-store'

const READ_WRITE_INTERVAL_MS = 1000

type PositionHooks = Pick<
  PersonalStateHooks,
  'advanceReadCursor' | 'positions' | 'positionTimes' | 'readMarks'
>

/**
 * Shares read marks and play positions. Every start meets every record again, so a snapshot is
 * compared with one bulk read of what is stored.
 */
export class SharedPositions {
  /** The chats whose mark was written within the last second, with the mark that waits. */
  readonly #throttled = new Map<string, { timer: ReturnType<typeof setTimeout>; next?: number }>()
  /**
   * The last read mark applied, by owner and chat. The read cursor clamps a future-dated mark, so
   * applying the same mark again later would mark newer messages as read.
   */
  readonly #appliedReads = new Map<string, number>()

  constructor(
    private readonly hooks: PositionHooks,
    private readonly writer: PersonalWriter,
  ) {}

  publishPosition = ({ kind, fileId, position, duration = 0, byUser }: PositionChange): void => {
    const body = () => ({ t: { y: 'file', i: fileId }, s: { s: position, d: duration } })
    this.writer.write({
      name: kind,
      key: `file:${fileId}`,
      body: position === undefined ? undefined : body,
      origin: byUser ? 'user' : 'auto',
    })
  }

  /** Writes a chat's mark at most once a second, and always the last one. */
  publishRead = (chatId: string, readAt: number): void => {
    const throttled = this.#throttled.get(chatId)
    if (throttled) return void (throttled.next = readAt)
    const timer = setTimeout(() => {
      const next = this.#throttled.get(chatId)?.next
      this.#throttled.delete(chatId)
      if (next) this.publishRead(chatId, next)
    }, READ_WRITE_INTERVAL_MS)
    this.#throttled.set(chatId, { timer })
    this.#writeRead(chatId, readAt)
  }

  /** Writes the throttled read positions now. Called before the identity changes. */
  flush(): void {
    for (const [chatId, { timer, next }] of this.#throttled) {
      clearTimeout(timer)
      if (next) this.#writeRead(chatId, next)
    }
    this.#throttled.clear()
  }

  async applyReads(owner: string, values: readonly PersonalValue[]): Promise<void> {
    if (!values.length) return
    const stored = await this.hooks.readMarks(owner)
    for (const { key, state } of values) {
      const [chatId, readAt = 0] = [stripKeyPrefix('chat:', key), asFiniteNumber(fieldsOf(state).t)]
      if (!chatId || readAt <= (stored.get(chatId) ?? 0)) continue
      if (this.#appliedReads.get(`${owner} ${chatId}`) === readAt) continue
      await this.hooks.advanceReadCursor(chatId, readAt)
      this.#appliedReads.set(`${owner} ${chatId}`, readAt)
    }
  }

  async applyPositions(kind: PositionKind, values: readonly PersonalValue[]): Promise<void> {
    if (!values.length) return
    const stored = await this.hooks.positionTimes()
    for (const { key, state, ts } of values) {
      const { s, d } = fieldsOf(state)
      const [fileId, position, updatedAt] = [
        stripKeyPrefix('file:', key),
        asFiniteNumber(s),
        new Date(ts / 1000),
      ]
      if (!fileId || position === undefined || +updatedAt <= (stored.get(fileId) ?? 0)) continue
      const duration = asFiniteNumber(d) ?? 0
      await this.hooks.positions?.applyRemote(kind, fileId, { position, duration, updatedAt })
    }
  }

  #writeRead(chatId: string, readAt: number): void {
    const body = () => ({ t: { y: 'chat', i: chatId }, s: { t: readAt } })
    this.writer.write({ name: 'read', key: `chat:${chatId}`, body, origin: 'auto' })
  }
}
