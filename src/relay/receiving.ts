import type { TransportEnvelope } from '@/protocol/types'
import { countWork } from '@/base/counters'
import { isEnvelope, readRelayMessage, type EvictedPayload, type ServerFrames } from './frames'
import { poolIdForChat } from './routing'
import type { RelayConnection, RouterState } from './router-state'

/** The client counts as no longer receiving after this long without an envelope. */
export const RECEIVE_QUIET_MS = 2000

/**
 * Frames that are counted rather than logged, because they are frequent enough to flood the page's
 * journal.
 */
const COUNTED: ReadonlySet<keyof ServerFrames> = new Set([
  'ack',
  'pong',
  'presence_update',
  'subscribed',
  'unsubscribed',
])

/**
 * Dispatches incoming frames, and emits each envelope once even if several relays deliver it. What a
 * relay says about the chats of pools that it does not serve is dropped.
 */
export class RelayReceiver {
  /** The backlog each relay last reported for this client, and when it did. */
  readonly #relayTails = new Map<RelayConnection, { bytes: number; at: number }>()
  readonly #lastChatFrameAt = new Map<RelayConnection, number>()
  #quietTimer: ReturnType<typeof setTimeout> | undefined
  #isWakePending = false

  constructor(private readonly state: RouterState) {
    const { frames, listeners } = state
    listeners.reply.add((connection, { q }) => this.recordBacklog(connection, q))
    frames.on('evicted', (connection, frame) => this.#emitEvicted(connection, frame))
    frames.on('event', ({ serverId }, event) => {
      console.log('[PoolRouter] Server event:', event.type, event.chatId)
      listeners.serverEvent.emit(event, serverId)
    })
    frames.on('error', ({ serverId }, error) =>
      console.warn('[PoolRouter] Relay error:', serverId, error),
    )
  }

  receive(connection: RelayConnection, text: string): void {
    const message = readRelayMessage(text)
    if (!message) return
    if (isEnvelope(message)) return this.#handleEnvelope(connection, message)
    const { payload } = message
    if ('chatId' in payload && !this.#mayServe(connection, payload.chatId)) return
    if (COUNTED.has(message.type)) countWork(`net.frame.${message.type}`)
    else console.log('[PoolRouter] Frame:', message.type)
    this.state.frames.emit(connection, message)
  }

  recordBacklog(connection: RelayConnection, q = 0): void {
    const hadBacklog = this.relayBacklog() > 0
    this.#relayTails.set(connection, { bytes: Math.max(q, 0), at: Date.now() })
    if (hadBacklog && !this.relayBacklog()) this.#emitDrainedWhenQuiet()
  }

  /** Clears the backlog and activity recorded for a closed connection. */
  forget(connection: RelayConnection): void {
    const hadBacklog = Boolean(this.#relayTails.get(connection)?.bytes)
    this.#relayTails.delete(connection)
    this.#lastChatFrameAt.delete(connection)
    if (hadBacklog) this.wakeWhenQuiet()
  }

  /**
   * Returns the bytes that the relays still have queued for this client. With a chat, only the relays
   * that serve it count.
   */
  relayBacklog(chatId?: string): number {
    const oldest = Date.now() - 2 * this.state.config.pingInterval
    let sum = 0
    let hasForgotten = false
    for (const [connection, { bytes, at }] of this.#relayTails) {
      if (at >= oldest) {
        if (this.#mayServe(connection, chatId)) sum += bytes
        continue
      }
      this.#relayTails.delete(connection)
      hasForgotten ||= bytes > 0
    }
    if (hasForgotten && !sum) this.wakeWhenQuiet()
    return sum
  }

  relayReceiving(chatId?: string): boolean {
    const since = Date.now() - RECEIVE_QUIET_MS
    return [...this.#lastChatFrameAt].some(
      ([connection, at]) => at > since && this.#mayServe(connection, chatId),
    )
  }

  /**
   * Schedules a check that emits `relayTailDrained` once the relays are quiet. Calls in the same
   * tick share one check.
   */
  wakeWhenQuiet(): void {
    if (this.#isWakePending) return
    this.#isWakePending = true
    setTimeout(() => {
      this.#isWakePending = false
      this.#emitDrainedWhenQuiet()
    }, 0)
  }

  #emitDrainedWhenQuiet(): void {
    if (this.relayBacklog() > 0) return
    if (!this.relayReceiving()) return this.state.listeners.relayTailDrained.emit()
    if (this.#quietTimer) return
    this.#quietTimer = setTimeout(() => {
      this.#quietTimer = undefined
      this.#emitDrainedWhenQuiet()
    }, RECEIVE_QUIET_MS)
  }

  #handleEnvelope(connection: RelayConnection, envelope: TransportEnvelope): void {
    if (!this.#mayServe(connection, envelope.c)) return
    if (envelope.id && !this.state.recentEnvelopes.add(envelope)) return
    this.#lastChatFrameAt.set(connection, Date.now())
    this.state.listeners.envelope.emit(envelope, connection.serverId)
  }

  /** Mailboxes and unknown chats have no pool here, and any relay may speak of them. */
  #mayServe(connection: RelayConnection, chatId = ''): boolean {
    const poolId = poolIdForChat(this.state, chatId)
    return poolId === undefined || connection.poolIds.includes(poolId)
  }

  #emitEvicted(connection: RelayConnection, report: EvictedPayload): void {
    const { frames, folded, chats } = report
    const mayServe = (chatId: string) => this.#mayServe(connection, chatId)
    const lost = report.lost.filter(({ c }) => mayServe(c))
    const affected = new Set([
      ...Object.keys(chats).filter(mayServe),
      ...lost.map(({ c }) => c),
      ...Object.keys(folded).filter(mayServe),
    ])
    affected.delete('')
    console.warn('[PoolRouter] Evicted:', frames, 'in', affected.size, 'chat(s);', lost.length)
    if (!affected.size) return
    this.state.listeners.evicted.emit([...affected], {
      lost: lost.map(({ c, id, ts }) => ({ chat: c, id, ts })),
      folded,
    })
  }
}
