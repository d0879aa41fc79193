import { buildTypingIndicatorEnvelope } from '@/protocol/events/builders'
import type { ProtocolEvent } from '@/protocol/types'
import { VersionCounters } from './version-counters'

export const ACTIVITY_KINDS = ['typing', 'recording', 'note', 'sticker', 'uploading'] as const
export type ActivityKind = (typeof ACTIVITY_KINDS)[number]

export interface ActivityDeps {
  sendEnvelope?(event: ProtocolEvent, chatId: string): Promise<unknown>
  /** If set, activities go to the local node instead of `sendEnvelope`. */
  announce?(activity: { chat: string; kind: ActivityKind; active: boolean }): unknown
  getCurrentDid(): string | undefined
  isEnabled?(): boolean
}

export interface MemberActivity {
  senderDid: string
  senderName: string
  activity: ActivityKind
  /** Timestamp in milliseconds. */
  updatedAt: number
}

interface ActivityEntry extends MemberActivity {
  extinguishAt: number
}

type Timer = ReturnType<typeof setTimeout>

interface OwnActivity {
  activity: ActivityKind
  lastSentAt: number
  /** Whether the user has stopped typing for now. The others do not see that until the signal expires. */
  isPaused?: boolean
  /** Pauses the typing state when the user is idle, without sending a stop signal. */
  idleTimer?: Timer
  /** Sends the typing signal again. */
  renewTimer?: Timer
}

/**
 * Sends and tracks live activity indicators, such as typing or recording. Typing renews
 * itself while the user types; other kinds are renewed by `sustain`.
 */
export class ActivityService {
  readonly SEND_THROTTLE_MS = 3000
  readonly EXPIRY_MS = 5000
  readonly TYPING_IDLE_MS = 4000
  #dependencies: ActivityDeps | undefined
  readonly #own = new Map<string, OwnActivity>()
  /** Other members' activities by chat and DID, in the order in which they started. */
  readonly #others = new Map<string, Map<string, ActivityEntry>>()
  readonly #expiryTimers = new Map<string, Timer>()
  readonly #versions = new VersionCounters()

  init(dependencies: ActivityDeps): void {
    this.#dependencies = dependencies
  }

  isInitialized = (): boolean => this.#dependencies !== undefined

  clear(): void {
    this.clearAll()
    this.#dependencies = undefined
  }

  // ── The user's activity ──

  sendActivity(chatId: string, kind: ActivityKind): void {
    if (!this.#maySend()) return
    const running = this.#running(chatId)
    if (running && running.activity !== kind) this.sendStop(chatId)
    const own = this.#running(chatId) ?? { activity: kind, lastSentAt: -Infinity }
    this.#own.set(chatId, own)
    if (Date.now() - own.lastSentAt >= this.SEND_THROTTLE_MS) this.#start(chatId, own)
    if (kind === 'typing') this.#keepTyping(chatId, own)
  }

  /** Announces an activity until the returned function is called, except while another one runs. */
  sustain(chatId: string, kind: ActivityKind): () => void {
    const renew = () => {
      if ((this.#running(chatId)?.activity ?? kind) === kind) this.sendActivity(chatId, kind)
    }
    this.sendActivity(chatId, kind)
    // `sendActivity` throttles the signals. The short interval ends a gap soon after a stop.
    const timer = setInterval(renew, 500)
    return () => {
      clearInterval(timer)
      this.sendStop(chatId, kind)
    }
  }

  sendStop(chatId: string, kind?: ActivityKind): void {
    const own = this.#own.get(chatId)
    if (!own || (kind && kind !== own.activity)) return
    this.#forgetOwn(chatId)
    const hasExpired = own.isPaused && Date.now() - own.lastSentAt >= this.EXPIRY_MS
    if (!hasExpired) this.#announce(chatId, own.activity, false)
  }

  #running(chatId: string): OwnActivity | undefined {
    const own = this.#own.get(chatId)
    return own?.isPaused ? undefined : own
  }

  #start(chatId: string, own: OwnActivity): void {
    own.lastSentAt = Date.now()
    this.#announce(chatId, own.activity, true)
  }

  #keepTyping(chatId: string, own: OwnActivity): void {
    clearTimeout(own.idleTimer)
    clearTimeout(own.renewTimer)
    own.idleTimer = setTimeout(() => (own.isPaused = true), this.TYPING_IDLE_MS)
    // One renewal is enough: the idle timer fires before a second would be due.
    own.renewTimer = setTimeout(() => this.#start(chatId, own), this.SEND_THROTTLE_MS)
  }

  #forgetOwn(chatId: string): void {
    clearTimeout(this.#own.get(chatId)?.idleTimer)
    clearTimeout(this.#own.get(chatId)?.renewTimer)
    this.#own.delete(chatId)
  }

  #maySend(): boolean {
    const to = this.#dependencies
    return Boolean(to?.getCurrentDid()) && to?.isEnabled?.() !== false
  }

  #announce(chat: string, kind: ActivityKind, active: boolean): void {
    const to = this.#dependencies
    const did = to?.getCurrentDid()
    if (!did || !this.#maySend()) return
    if (to?.announce) return void to.announce({ chat, kind, active })
    // The sender has already logged the failure, and the next signal replaces this one.
    to?.sendEnvelope?.(buildTypingIndicatorEnvelope(did, kind, active), chat).catch(() => {})
  }

  // ── Other members' activities ──

  handleIncoming(
    chatId: string,
    senderDid: string,
    senderName: string,
    kind: string,
    on: boolean,
  ): void {
    if (!this.#dependencies || senderDid === this.#dependencies.getCurrentDid()) return
    const changed = on
      ? this.#note(chatId, senderDid, senderName, kind)
      : this.#others.get(chatId)?.delete(senderDid)
    this.#settle(chatId, changed)
  }

  /** Replaces the chat's activities with the list reported by a local node. */
  setBusy(chatId: string, busy: readonly { did: string; name: string; kind: string }[]): void {
    const ownDid = this.#dependencies?.getCurrentDid()
    const others = busy.filter(({ did }) => did !== ownDid)
    let changed = false
    for (const did of this.#others.get(chatId)?.keys() ?? [])
      if (!others.some((other) => other.did === did))
        changed = this.#others.get(chatId)!.delete(did) || changed
    for (const { did, name, kind } of others)
      changed = this.#note(chatId, did, name, kind) || changed
    this.#settle(chatId, changed)
  }

  /** Returns what other members are doing in the chat. Reactive. */
  getActivities(chatId: string): MemberActivity[] {
    this.getVersion(chatId)
    const now = Date.now()
    return [...(this.#others.get(chatId)?.values() ?? [])]
      .filter(({ extinguishAt }) => extinguishAt > now)
      .map(({ senderDid, senderName, activity, updatedAt }) => ({
        senderDid,
        senderName,
        activity,
        updatedAt,
      }))
  }

  getVersion = (chatId: string): number => this.#versions.of(chatId)

  /** Stops the user's activity in the chat and clears those of other members. */
  clearChat(chatId: string): void {
    this.sendStop(chatId)
    this.#forgetOthers(chatId)
  }

  clearAll(): void {
    for (const chatId of this.#own.keys()) this.#forgetOwn(chatId)
    for (const chatId of this.#others.keys()) this.#forgetOthers(chatId)
  }

  #note(chatId: string, senderDid: string, senderName: string, kind: string): boolean {
    const activity = ACTIVITY_KINDS.find((known) => known === kind)
    // Ignore kinds added by later versions: we have no text for them.
    if (!activity) return false
    const updatedAt = Date.now()
    const extinguishAt = updatedAt + this.EXPIRY_MS
    const others = this.#others.get(chatId) ?? new Map<string, ActivityEntry>()
    others.set(senderDid, { senderDid, senderName, activity, updatedAt, extinguishAt })
    this.#others.set(chatId, others)
    return true
  }

  #forgetOthers(chatId: string): void {
    clearTimeout(this.#expiryTimers.get(chatId))
    this.#expiryTimers.delete(chatId)
    if (this.#others.delete(chatId)) this.#versions.increment(chatId)
  }

  /** Removes expired activities and sets a timer for the next expiry. */
  #settle(chatId: string, changed = false): void {
    const others = this.#others.get(chatId)
    if (!others) return
    const now = Date.now()
    for (const { senderDid, extinguishAt } of others.values())
      if (extinguishAt <= now) changed = others.delete(senderDid) || changed
    if (!others.size) return this.#forgetOthers(chatId)

    clearTimeout(this.#expiryTimers.get(chatId))
    const next = Math.min(...[...others.values()].map(({ extinguishAt }) => extinguishAt))
    const timer = setTimeout(() => this.#settle(chatId), next - now)
    this.#expiryTimers.set(chatId, timer)
    if (changed) this.#versions.increment(chatId)
  }
}
