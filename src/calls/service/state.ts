import { shallowReactive, shallowRef } from 'vue'
import { Listeners } from '@/base/listeners'
import { readLocalStorageJson, writeLocalStorage } from '@/platform/local-storage'
import type { IncomingCallEvent } from '@/protocol/events/calls'
import type { LinkTrouble } from '../mesh/types'
import type { CallDeps } from './call-deps'
import type {
  Answer,
  CallCompany,
  CallOfOthers,
  CallSession,
  InterruptedCall,
  LeftCall,
} from './session'
import type { CallPhase, ObservedCall } from './types'

/**
 * What this page does itself, in one chat at a time:
 *
 *     idle → starting or answering → entering → waiting → greeted → talking → idle
 *
 * Any stage can end early.
 */
export type CurrentCall =
  | { readonly stage: 'idle' }
  /** The microphone is being opened for a new call. */
  | { readonly stage: 'starting'; readonly attempt: CallAttempt }
  /** The microphone is being opened for a call that is there already. */
  | { readonly stage: 'answering'; readonly attempt: CallAttempt; readonly answer: Answer }
  | { readonly stage: SessionStage; readonly session: CallSession }

type SessionStage =
  /** The connections are being prepared. The others do not know of us yet. */
  | 'entering'
  /** The others have been told. Nobody else has shown up yet. */
  | 'waiting'
  /** Somebody else has shown up, but no connection has worked yet. */
  | 'greeted'
  /** A connection has worked, though it may be lost by now. */
  | 'talking'

/** One request for the microphone. */
export interface CallAttempt {
  readonly chatId: string
  readonly since: number
}

/** The phase of a chat's call, with what is known of the call. */
export type ChatCall =
  | { phase: 'idle' }
  | { phase: 'ringing_out' | 'active'; session: CallSession }
  | { phase: 'ringing_in' | 'elsewhere'; call: ObservedCall }
  /** Without a call, the user has asked for a new one. */
  | { phase: 'answering'; call?: ObservedCall; since: number; waitingFor: 'mic' | 'mesh' }
  | { phase: 'reconnecting'; call: InterruptedCall }

export interface LateOffer {
  readonly event: Extract<IncomingCallEvent, { kind: 'offer' }>
  readonly sentAt: number
}

const DECLINED_KEY = 'kiv-declined-calls'
const MAX_DECLINED = 20

/** Returns the ids of the last calls that the user has declined, also before the page was reloaded. */
function declinedCalls(): string[] {
  const cids = readLocalStorageJson(DECLINED_KEY)
  return Array.isArray(cids) ? cids.map(String) : []
}

/** What the modules of the call service share. */
export class CallState {
  #current: CurrentCall = { stage: 'idle' }
  #interrupted: InterruptedCall | undefined
  /** The calls that we left before others did, by id. */
  readonly leftCalls = new Map<string, LeftCall>()
  readonly #observed = new Map<string, ObservedCall>()
  /** Why the last answer in a chat failed. */
  readonly unavailable = new Map<string, 'no-mic' | 'no-media'>()
  readonly #declinedHere = new Set<string>()
  /** The last call in each chat in which others may be talking without this device. */
  readonly leftToOthers = new Map<string, CallOfOthers>()
  /**
   * The calls in which the user took part, on any device, or that were declined before the page was
   * reloaded, and those whose caller has hung up. They can be joined, but do not ring.
   */
  readonly entered = new Set(declinedCalls())
  /**
   * The `CallSession.turn` with which this device takes over a call, by call id. Kept also once the other device has
   * fallen silent there, since it may only be offline, and must leave when it is back.
   */
  readonly nextTurns = new Map<string, number>()
  /** The newest offer in each chat that came with the history, if its call may still ring. */
  readonly lateOffers = new Map<string, LateOffer>()
  /** Since when others have been restoring a call that was cut off, by chat. */
  readonly redialledSince = new Map<string, number>()
  /** Who is in the latest call of each chat. */
  readonly company = new Map<string, CallCompany>()
  tickedAt = Date.now()
  /** When the user last started or answered a call in this tab. See `CallTabMessage`. */
  begunAt = 0
  /** When participants vanished without leaving, by spot. */
  readonly departed = new Map<string, number>()

  readonly on = {
    stateChanged: new Listeners<[]>('[CallService] Слушатель состояния упал:'),
    incoming: new Listeners<[ObservedCall]>('[CallService] Incoming call:'),
    declined: new Listeners<[chatId: string, reason: string]>('[CallService] Declined call:'),
    unanswered: new Listeners<[chatId: string]>('[CallService] Unanswered call:'),
    reconnecting: new Listeners<[chatId: string]>('[CallService] Redial:'),
    peerReturned: new Listeners<[chatId: string, did: string]>('[CallService] Returned peer:'),
    full: new Listeners<[chatId: string]>('[CallService] Full call:'),
    microphoneLost: new Listeners<[chatId: string]>('[CallService] Lost microphone:'),
    unreached: new Listeners<[chatId: string, trouble: LinkTrouble]>('[CallService] No path:'),
  }

  readonly version = shallowRef(0)
  /** The chats that are not idle. */
  readonly phases = shallowReactive(new Map<string, CallPhase>())
  #changes = 0
  #observedCount = 0

  constructor(readonly deps: CallDeps) {}

  // ── The phases of the calls ──

  /**
   * Returns the phase of a chat's call. Everything that the screens show of the call follows from
   * this.
   */
  callIn(chatId: string): ChatCall {
    const { current, session, interrupted } = this
    if (current.stage === 'answering' && current.attempt.chatId === chatId) {
      const { attempt, answer } = current
      return { phase: 'answering', call: answer.call, since: attempt.since, waitingFor: 'mic' }
    }
    if (session?.chatId === chatId) {
      const { answer, enteredAt: since, others, isInitiator } = session
      if (answer && current.stage === 'entering')
        return { phase: 'answering', call: answer.call, since, waitingFor: 'mesh' }
      // Only a caller rings out until somebody answers. A user who joins a call is active at once.
      return { phase: isInitiator && !others.length ? 'ringing_out' : 'active', session }
    }
    const call = this.#observed.get(chatId)
    if (call) return { phase: call.own ? 'elsewhere' : 'ringing_in', call }
    if (interrupted?.chatId === chatId) return { phase: 'reconnecting', call: interrupted }
    if (current.stage === 'starting' && current.attempt.chatId === chatId)
      return { phase: 'answering', since: current.attempt.since, waitingFor: 'mic' }
    return { phase: 'idle' }
  }

  /** What this page does itself. */
  get current(): CurrentCall {
    return this.#current
  }

  get attempt(): CallAttempt | undefined {
    return 'attempt' in this.#current ? this.#current.attempt : undefined
  }

  /** The call that this page is in. */
  get session(): CallSession | undefined {
    return 'session' in this.#current ? this.#current.session : undefined
  }

  /** The answer that is under way. The others have not been told of it yet. */
  get answer(): Answer | undefined {
    const { current } = this
    if (current.stage === 'answering') return current.answer
    return current.stage === 'entering' ? current.session.answer : undefined
  }

  /**
   * The call that was cut off and is to be redialled. The user can talk in another chat meanwhile. Our
   * own call in the same chat is a redial.
   */
  get interrupted(): InterruptedCall | undefined {
    return this.#interrupted
  }

  // ── How they change ──

  /** The microphone is being opened: for the answered call, or for a new one. */
  begin(chatId: string, answer?: Answer): CallAttempt {
    const attempt = { chatId, since: Date.now() }
    this.#open(attempt, answer)
    return attempt
  }

  /** The microphone that is being opened is now for another call. */
  redirect(answer?: Answer): void {
    if (this.attempt) this.#open(this.attempt, answer)
  }

  #open(attempt: CallAttempt, answer: Answer | undefined): void {
    this.#current = answer
      ? { stage: 'answering', attempt, answer }
      : { stage: 'starting', attempt }
  }

  enter(session: CallSession): void {
    this.#declinedHere.delete(`${session.chatId} ${session.cid}`)
    this.#current = { stage: 'entering', session }
  }

  /** The others learn of us now. */
  announce(): void {
    this.#advance('entering', 'waiting')
    if (!this.session) return
    this.session.announcedAt = Date.now()
    this.entered.add(this.session.cid)
    this.leftCalls.delete(this.session.cid)
  }

  /** Somebody else has shown up. Returns false if somebody had before. */
  greet(): boolean {
    return this.#advance('waiting', 'greeted')
  }

  connect(): void {
    this.#advance('greeted', 'talking')
  }

  #advance(from: SessionStage, to: SessionStage): boolean {
    const { current } = this
    if (current.stage !== from || !('session' in current)) return false
    this.#current = { stage: to, session: current.session }
    return true
  }

  /** The page gives up what it does. */
  end(): void {
    this.#current = { stage: 'idle' }
  }

  interrupt(call: InterruptedCall): void {
    this.#interrupted = call
  }

  /** Nobody redials the interrupted call any more. Returns it. */
  giveUpInterrupted(): InterruptedCall | undefined {
    const call = this.#interrupted
    this.#interrupted = undefined
    call?.dropNote?.()
    return call
  }

  // ── What follows from a change ──

  /** Tells the screens. Call it only after something that they show has changed. */
  notify(): void {
    this.#updatePhases()
    // Not `version.value++`, which would subscribe an effect that issues a command.
    this.version.value = ++this.#changes
    this.on.stateChanged.emit()
  }

  #updatePhases(): void {
    const { attempt, session, interrupted, observed, phases } = this
    const chats = new Set(observed.keys())
    for (const place of [attempt, session, interrupted]) if (place) chats.add(place.chatId)
    for (const chatId of phases.keys()) if (!chats.has(chatId)) phases.delete(chatId)
    for (const chatId of chats) {
      const { phase } = this.callIn(chatId)
      if (phase === 'idle') phases.delete(chatId)
      else phases.set(chatId, phase)
    }
  }

  // ── The calls of others ──

  /** The calls that this page is not in, by chat. */
  get observed(): ReadonlyMap<string, ObservedCall> {
    return this.#observed
  }

  /** The call that the user is in in another tab of this browser, if any. */
  get inOtherTab(): ObservedCall | undefined {
    return [...this.#observed.values()].find(({ own }) => own === 'tab')
  }

  /** Keeps a call that this page is not in, in place of any other in the chat. */
  observe(call: Omit<ObservedCall, 'seq' | 'lastSeen' | 'callerSeen'>): ObservedCall {
    const now = Date.now()
    const record = { ...call, lastSeen: now, callerSeen: now, seq: ++this.#observedCount }
    if (this.#observed.get(call.chatId)?.cid !== call.cid)
      console.log(`[CallService] Вызов: чат=${call.chatId.slice(-12)} звонок=${call.cid.slice(-6)}`)
    this.unavailable.delete(call.chatId)
    if (call.own) {
      this.#declinedHere.delete(`${call.chatId} ${call.cid}`)
      this.entered.add(call.cid)
      this.leftToOthers.set(call.chatId, call)
    }
    this.#observed.set(call.chatId, record)
    return record
  }

  /** Notes what has become known of an observed call. Returns its new record. */
  updateObserved(
    call: ObservedCall,
    news: Partial<Omit<ObservedCall, 'chatId' | 'cid' | 'seq'>>,
  ): ObservedCall {
    const record = { ...call, ...news }
    this.#observed.set(call.chatId, record)
    return record
  }

  // Any member can use a call's id again in another chat.
  hasDeclined = (chatId: string, cid: string) => this.#declinedHere.has(`${chatId} ${cid}`)
  noteDeclined(chatId: string, cid: string): void {
    this.#declinedHere.add(`${chatId} ${cid}`)
    const cids = [...declinedCalls().filter((each) => each !== cid), cid]
    writeLocalStorage(DECLINED_KEY, JSON.stringify(cids.slice(-MAX_DECLINED)))
  }

  /** Returns whether the chat had a call, and this one if an id is given. */
  forget(chatId: string, reason: string, cid?: string): boolean {
    const call = this.#observed.get(chatId)
    if (!call || (cid && call.cid !== cid)) return false
    this.#observed.delete(chatId)
    console.log(
      `[CallService] Вызов убран: чат=${chatId.slice(-12)} звонок=${call.cid.slice(-6)} причина=${reason}`,
    )
    return true
  }

  nameOf = (chatId: string, did: string): string =>
    this.deps.getParticipantName(chatId, did) || did.slice(-8)
}
