import { frameClass } from '@/protocol/events/envelope'
import type { TransportEnvelope } from '@/protocol/types'
import { countWork } from '@/base/counters'
import { isEnvelope, readRelayMessage, type EvictedPayload, type ServerFrames } from './frames'
import type { RelayConnection, RouterState } from './router-state'

export const REPLAY_WINDOW_MS = 300_000
export const MAX_DEDUP_ENTRIES = 50_000
/** Expired envelope ids are pruned once per this many envelopes. */
const CLEAN_UP_EVERY = 1000
/** The client counts as no longer receiving after this long without an envelope. */
export const RECEIVE_QUIET_MS = 2000

/** One handler for each type of frame that a relay sends. */
export type FrameHandlers = {
  [Type in keyof ServerFrames]: (connection: RelayConnection, payload: ServerFrames[Type]) => void
}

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

/** Dispatches incoming frames, and emits each envelope once even if several relays deliver it. */
export class RelayReceiver {
  /** When each envelope was first seen (ms), oldest first, by its id and the end of its payload. */
  readonly #recentEnvelopes = new Map<string, number>()
  /** The backlog each relay last reported for this client, and when it did. */
  readonly #relayTails = new Map<RelayConnection, { bytes: number; at: number }>()
  readonly #lastChatFrameAt = new Map<RelayConnection, number>()
  readonly #handlers: FrameHandlers
  #arrived = 0
  #quietTimer: ReturnType<typeof setTimeout> | undefined
  #isWakePending = false

  constructor(
    private readonly state: RouterState,
    handlers: Omit<FrameHandlers, 'evicted' | 'event'>,
  ) {
    this.#handlers = {
      ...handlers,
      evicted: (_, frame) => this.#emitEvicted(frame),
      event: ({ serverId }, event) => {
        console.log('[PoolRouter] Server event:', event.type, event.chatId)
        this.state.listeners.serverEvent.emit(event, serverId)
      },
    }
  }

  receive(connection: RelayConnection, text: string): void {
    const message = readRelayMessage(text)
    if (!message) return
    if (isEnvelope(message)) return this.#handleEnvelope(connection, message)
    const { type, payload } = message
    if (COUNTED.has(type)) countWork(`net.frame.${type}`)
    else console.log('[PoolRouter] Frame:', type)
    // The cast is safe: `FrameHandlers` pairs each frame type with its payload type.
    const handle = this.#handlers[type] as (connection: RelayConnection, payload: unknown) => void
    try {
      handle(connection, payload)
    } catch (error) {
      console.error('[PoolRouter] Frame failed:', type, error)
    }
  }

  /**
   * Marks an outgoing sync frame or file chunk as seen, so that the relay's echo, which may be large,
   * is dropped without decrypting.
   */
  noteSent(envelope: TransportEnvelope): void {
    if (frameClass(envelope)) this.#isNew(envelope, Date.now())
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

  relayBacklog(): number {
    const oldest = Date.now() - 2 * this.state.config.pingInterval
    let sum = 0
    let hasForgotten = false
    for (const [connection, { bytes, at }] of this.#relayTails) {
      if (at >= oldest) {
        sum += bytes
        continue
      }
      this.#relayTails.delete(connection)
      hasForgotten ||= bytes > 0
    }
    if (hasForgotten && !sum) this.wakeWhenQuiet()
    return sum
  }

  relayReceiving(): boolean {
    const since = Date.now() - RECEIVE_QUIET_MS
    return [...this.#lastChatFrameAt.values()].some((at) => at > since)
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
    const now = Date.now()
    if (envelope.id && !this.#isNew(envelope, now)) return
    this.#lastChatFrameAt.set(connection, now)
    this.state.listeners.envelope.emit(envelope, connection.serverId)
  }

  /** A sender may replace an envelope that was refused, so the id alone does not identify it. */
  #isNew({ id, e }: TransportEnvelope, now: number): boolean {
    const seen = this.#recentEnvelopes
    const copy = `${id} ${String(e).slice(-16)}`
    if (seen.has(copy)) return false
    seen.set(copy, now)
    if (seen.size > MAX_DEDUP_ENTRIES) this.#forgetOldest(seen.size - MAX_DEDUP_ENTRIES / 2)
    else if (++this.#arrived % CLEAN_UP_EVERY === 0 && seen.size > MAX_DEDUP_ENTRIES / 2)
      this.#forgetOldest(seen.size, now - REPLAY_WINDOW_MS)
    return true
  }

  /**
   * Forgets up to `count` of the oldest envelopes, stopping at the first one seen at or after `until`.
   */
  #forgetOldest(count: number, until = Infinity): void {
    let left = count
    for (const [copy, at] of this.#recentEnvelopes) {
      if (left-- <= 0 || at >= until) return
      this.#recentEnvelopes.delete(copy)
    }
  }

  #emitEvicted({ frames, lost, folded, chats }: EvictedPayload): void {
    const affected = new Set([
      ...Object.keys(chats),
      ...lost.map(({ c }) => c),
      ...Object.keys(folded),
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
