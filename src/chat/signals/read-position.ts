import { buildReadPositionEnvelope } from '@/protocol/events/builders'
import type { ProtocolEvent } from '@/protocol/types'
import type { ReadCursorManager } from './cursors'

export const READ_POSITION_THROTTLE_MS = 30_000

export interface ReadPositionDeps {
  sendEnvelope(event: ProtocolEvent, chatId: string): Promise<unknown>
  getCurrentDid(): string | undefined
  isEnabled?(): boolean
}

/** Saves a read position in the account, which syncs it to all its devices. */
export type ReadPositionWriter = (chatId: string, key: number) => unknown

/** Syncs the user's read position with the identity's other devices. */
export class ReadPositionService {
  #dependencies: ReadPositionDeps | undefined
  /** When each chat's position was last sent (ms). */
  readonly #sentAt = new Map<string, number>()
  #writer: ReadPositionWriter | undefined
  /** The highest key passed to the writer, by chat. */
  readonly #written = new Map<string, number>()
  #stopFollowing: (() => void) | undefined

  constructor(private readonly cursors: ReadCursorManager) {}

  init(dependencies: ReadPositionDeps): void {
    this.#dependencies = dependencies
  }

  isInitialized = (): boolean => this.#dependencies !== undefined

  setCollectionWriter(writer?: ReadPositionWriter | null): void {
    this.#written.clear()
    this.#stopFollowing?.()
    this.#writer = writer ?? undefined
    this.#stopFollowing = writer
      ? this.cursors.onLocalAdvance((chatId, key) => this.#write(chatId, key))
      : undefined
  }

  /** Sends the chat's read position. Unless `force` is set, at most once per 30 s for each chat. */
  async sendPosition(chatId: string, force = false): Promise<void> {
    const { lastReadTs: key, avatarDid } = (await this.cursors.loadCursor(chatId)) ?? {}
    const to = this.#dependencies
    if (!to || !key || !avatarDid) return
    this.#write(chatId, key)
    if (to.isEnabled?.() === false) return
    const sentAt = this.#sentAt.get(chatId) ?? -Infinity
    if (!force && Date.now() - sentAt < READ_POSITION_THROTTLE_MS) return

    this.#sentAt.set(chatId, Date.now())
    try {
      await to.sendEnvelope(buildReadPositionEnvelope(avatarDid, key), chatId)
    } catch (error) {
      this.#sentAt.delete(chatId)
      console.error('[ReadPositionService] Failed to send RP:', error)
    }
  }

  /** Sends the position without throttling. Called when the user navigates away from the chat. */
  sendAndClear = (chatId: string): Promise<void> => this.sendPosition(chatId, true)

  async handleIncoming(chatId: string, senderDid: string, key: number): Promise<void> {
    if (senderDid !== (await this.cursors.readerDidIn(chatId))) return
    if (key > this.cursors.position(chatId))
      await this.cursors.advanceCursor(chatId, key, `rp-sync-${Date.now()}`, 'remote')
  }

  clear(): void {
    this.setCollectionWriter()
    this.#dependencies = undefined
    this.#sentAt.clear()
  }

  #write(chatId: string, key: number): void {
    // The writer's account is the current identity's. Those who keep its history must not learn of
    // another identity's chats.
    const reader = this.cursors.getCursor(chatId)?.avatarDid
    if (reader !== this.#dependencies?.getCurrentDid()) return
    if (!this.#writer || key <= (this.#written.get(chatId) ?? 0)) return
    this.#written.set(chatId, key)
    this.#writer(chatId, key)
  }
}
