import { buildTypingIndicatorEnvelope } from '@/protocol/events/builders'
import type { ProtocolEvent } from '@/protocol/types'
import { Versions } from './versions'

const ACTIVITY_KINDS = ['typing', 'recording', 'note', 'sticker', 'uploading'] as const
export type ActivityKind = (typeof ACTIVITY_KINDS)[number]

export interface ActivityDependencies {
  sendEnvelope?(event: ProtocolEvent, chatId: string): Promise<unknown>
  /** Tells a local node instead. */
  announce?(activity: { chat: string; kind: ActivityKind; active: boolean }): unknown
  getCurrentDid(): string | undefined
  isEnabled?(): boolean
}

export interface MemberActivity {
  senderDid: string
  senderName: string
  activity: ActivityKind
  /** Milliseconds. */
  updatedAt: number
}

interface ActivityEntry extends MemberActivity {
  extinguishAt: number
}

type Timer = ReturnType<typeof setTimeout>

interface OwnActivity {
  activity: ActivityKind
  lastSentAt: number
  /** Ends typing without a word. */
  idleTimer?: Timer
  /** Says once more that typing goes on. */
  renewTimer?: Timer
}

/**
 * What people are doing in a chat right now. Only typing renews itself: whoever records or uploads
 * tells so again while it lasts, a little more than 3 s after the last time.
 */
export class ActivityService {
  readonly SEND_THROTTLE_MS = 3000
  readonly EXPIRY_MS = 5000
  readonly TYPING_IDLE_MS = 4000
  #dependencies: ActivityDependencies | undefined
  readonly #own = new Map<string, OwnActivity>()
  /** By chat and DID, in the order in which people began. */
  readonly #others = new Map<string, Map<string, ActivityEntry>>()
  readonly #expiryTimers = new Map<string, Timer>()
  readonly #versions = new Versions()

  init(dependencies: ActivityDependencies): void {
    this.#dependencies = dependencies
  }

  isInitialized = (): boolean => this.#dependencies !== undefined

  clear(): void {
    this.clearAll()
    this.#dependencies = undefined
  }

  // The own activity

  sendActivity(chatId: string, kind: ActivityKind): void {
    if (!this.#maySend()) return
    const running = this.#own.get(chatId)
    if (running && running.activity !== kind) this.sendStop(chatId)
    const own = this.#own.get(chatId) ?? { activity: kind, lastSentAt: -Infinity }
    this.#own.set(chatId, own)
    if (Date.now() - own.lastSentAt >= this.SEND_THROTTLE_MS) this.#start(chatId, own)
    if (kind === 'typing') this.#keepTyping(chatId, own)
  }

  sendStop(chatId: string, kind?: ActivityKind): void {
    const own = this.#own.get(chatId)
    if (!own || (kind && kind !== own.activity)) return
    this.#forgetOwn(chatId)
    this.#announce(chatId, own.activity, false)
  }

  #start(chatId: string, own: OwnActivity): void {
    own.lastSentAt = Date.now()
    this.#announce(chatId, own.activity, true)
  }

  #keepTyping(chatId: string, own: OwnActivity): void {
    clearTimeout(own.idleTimer)
    clearTimeout(own.renewTimer)
    own.idleTimer = setTimeout(() => this.#forgetOwn(chatId), this.TYPING_IDLE_MS)
    // Once is enough: the next one would come after the idle end.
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
    // Whoever sends has logged the failure; the next signal is as good.
    to?.sendEnvelope?.(buildTypingIndicatorEnvelope(did, kind, active), chat).catch(() => {})
  }

  // What others do

  handleIncoming(
    chatId: string,
    senderDid: string,
    senderName: string,
    kind: string,
    on: boolean,
  ): void {
    if (!this.#dependencies || senderDid === this.#dependencies.getCurrentDid()) return
    const isNews = on
      ? this.#note(chatId, senderDid, senderName, kind)
      : this.#others.get(chatId)?.delete(senderDid)
    this.#settle(chatId, isNews)
  }

  /** Takes a local node's list of all who are busy in the chat. */
  setBusy(chatId: string, busy: readonly { did: string; name: string; kind: string }[]): void {
    const ownDid = this.#dependencies?.getCurrentDid()
    const others = busy.filter(({ did }) => did !== ownDid)
    let isNews = false
    for (const did of this.#others.get(chatId)?.keys() ?? [])
      if (!others.some((other) => other.did === did))
        isNews = this.#others.get(chatId)!.delete(did) || isNews
    for (const { did, name, kind } of others) isNews = this.#note(chatId, did, name, kind) || isNews
    this.#settle(chatId, isNews)
  }

  /** Whoever reads it follows the chat's activities. */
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

  /** Ends the own activity, and forgets those of others. */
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
    // There is no text for a kind of a later version.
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
    if (this.#others.delete(chatId)) this.#versions.raise(chatId)
  }

  /** Drops what has gone out, and wakes again when the next one does. */
  #settle(chatId: string, isNews = false): void {
    const others = this.#others.get(chatId)
    if (!others) return
    const now = Date.now()
    for (const { senderDid, extinguishAt } of others.values())
      if (extinguishAt <= now) isNews = others.delete(senderDid) || isNews
    if (!others.size) return this.#forgetOthers(chatId)

    clearTimeout(this.#expiryTimers.get(chatId))
    const next = Math.min(...[...others.values()].map(({ extinguishAt }) => extinguishAt))
    const timer = setTimeout(() => this.#settle(chatId), next - now)
    this.#expiryTimers.set(chatId, timer)
    if (isNews) this.#versions.raise(chatId)
  }
}

type Translate = (key: string, named: Record<string, unknown>, plural?: number) => string

/** The line under a chat's title. */
export function activityText(
  activities: readonly Pick<MemberActivity, 'senderName' | 'activity'>[],
  translate: Translate,
): string {
  const [first, second, ...more] = activities
  if (!first) return ''
  const name = first.senderName
  if (!second) return translate(`activity.${first.activity}_one`, { name })
  const count = activities.length - 1
  if (more.length) return translate('activity.active_many', { name, count }, count)
  const isTyping = first.activity === 'typing' && second.activity === 'typing'
  const key = isTyping ? 'activity.typing_two' : 'activity.active_two'
  return translate(key, { a: name, b: second.senderName })
}
