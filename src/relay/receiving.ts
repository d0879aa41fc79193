import { frameClass, isSyncFrameClass } from '@/protocol/events/envelope'
import type { TransportEnvelope } from '@/protocol/types'
import { countWork } from '@/base/counters'
import { isEnvelope, readRelayMessage, type EvictedPayload, type ServerFrames } from './frames'
import type { RelayConnection, RouterState } from './state'

export const REPLAY_WINDOW_MS = 300_000
export const MAX_DEDUP_ENTRIES = 50_000
/** So many envelopes arrive between two looks for old ids. */
const CLEAN_UP_EVERY = 1000
/** After so long without an envelope, receiving counts as over. */
export const RECEIVE_QUIET_MS = 2000

/** Who takes which frame. */
export type FrameTakers = {
  [Type in keyof ServerFrames]: (connection: RelayConnection, payload: ServerFrames[Type]) => void
}

/** Frames that come so often that a line for each would push all others out of the page's journal. */
const COUNTED: ReadonlySet<keyof ServerFrames> = new Set([
  'ack',
  'pong',
  'presence_update',
  'subscribed',
  'unsubscribed',
])

/** Takes in what relays send: each envelope once, whichever relays deliver it. */
export class RelayReceiver {
  /** When (ms) each id was first seen, oldest first. */
  readonly #recentEnvelopeIds = new Map<string, number>()
  /** What each relay last said it still holds for this client, and when that was. */
  readonly #relayTails = new Map<RelayConnection, { bytes: number; at: number }>()
  readonly #lastChatFrameAt = new Map<RelayConnection, number>()
  readonly #takers: FrameTakers
  #arrived = 0
  #quietTimer: ReturnType<typeof setTimeout> | undefined
  #isWakePending = false

  constructor(
    private readonly state: RouterState,
    takers: Omit<FrameTakers, 'evicted' | 'event'>,
  ) {
    this.#takers = {
      ...takers,
      evicted: (_, frame) => this.#tellEvicted(frame),
      event: ({ serverId }, event) => {
        console.log('[PoolRouter] Server event:', event.type, event.chatId)
        this.state.listeners.serverEvent.emit(event, serverId)
      },
    }
  }

  receive(connection: RelayConnection, text: string): void {
    const message = readRelayMessage(text)
    if (!message) return
    if (isEnvelope(message)) return this.#takeEnvelope(connection, message)
    const { type, payload } = message
    if (COUNTED.has(type)) countWork(`net.frame.${type}`)
    else console.log('[PoolRouter] Frame:', type)
    // Each taker stands under the type of its payload.
    const take = this.#takers[type] as (connection: RelayConnection, payload: unknown) => void
    try {
      take(connection, payload)
    } catch (error) {
      console.error('[PoolRouter] Frame failed:', type, error)
    }
  }

  /** Own sync frames mean nothing to this client, and may be large: they are dropped unopened. */
  noteSent(envelope: TransportEnvelope): void {
    if (isSyncFrameClass(frameClass(envelope))) this.#isNew(envelope.id, Date.now())
  }

  noteTail(connection: RelayConnection, q = 0): void {
    const hadBacklog = this.relayBacklog() > 0
    this.#relayTails.set(connection, { bytes: Math.max(q, 0), at: Date.now() })
    if (hadBacklog && !this.relayBacklog()) this.#tellWhenQuiet()
  }

  /** A closed connection holds nothing more for this client. */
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

  /** Calls within one turn lead to one check. */
  wakeWhenQuiet(): void {
    if (this.#isWakePending) return
    this.#isWakePending = true
    setTimeout(() => {
      this.#isWakePending = false
      this.#tellWhenQuiet()
    }, 0)
  }

  #tellWhenQuiet(): void {
    if (this.relayBacklog() > 0) return
    if (!this.relayReceiving()) return this.state.listeners.relayTailDrained.emit()
    if (this.#quietTimer) return
    this.#quietTimer = setTimeout(() => {
      this.#quietTimer = undefined
      this.#tellWhenQuiet()
    }, RECEIVE_QUIET_MS)
  }

  #takeEnvelope(connection: RelayConnection, envelope: TransportEnvelope): void {
    const now = Date.now()
    if (envelope.id && !this.#isNew(envelope.id, now)) return
    this.#lastChatFrameAt.set(connection, now)
    this.state.listeners.envelope.emit(envelope, connection.serverId)
  }

  #isNew(id: string, now: number): boolean {
    const seen = this.#recentEnvelopeIds
    if (seen.has(id)) return false
    seen.set(id, now)
    if (seen.size > MAX_DEDUP_ENTRIES) this.#forgetOldest(seen.size - MAX_DEDUP_ENTRIES / 2)
    else if (++this.#arrived % CLEAN_UP_EVERY === 0 && seen.size > MAX_DEDUP_ENTRIES / 2)
      this.#forgetOldest(seen.size, now - REPLAY_WINDOW_MS)
    return true
  }

  /** Forgets at most so many ids, up to the first that was seen at `until` or later. */
  #forgetOldest(count: number, until = Infinity): void {
    let left = count
    for (const [id, at] of this.#recentEnvelopeIds) {
      if (left-- <= 0 || at >= until) return
      this.#recentEnvelopeIds.delete(id)
    }
  }

  #tellEvicted({ frames, lost, folded, chats }: EvictedPayload): void {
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
