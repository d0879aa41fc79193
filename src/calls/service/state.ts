import { shallowReactive, shallowRef } from 'vue'
import { Listeners } from '@/base/listeners'
import type { CallDeps } from './call-deps'
import type { CallSession, InterruptedCall, LeftCall } from './session'
import type { CallPhase, ObservedCall } from './types'

/** A start or an answer that waits for the microphone. There is at most one. */
export interface CallAttempt {
  readonly chatId: string
  readonly since: number
  /**
   * The call to enter. A start has none yet. It changes if another call wins in the meantime, and goes
   * away if the call is over and a new one is to take its place.
   */
  call?: ObservedCall | undefined
}

/** What the modules of the call service share. */
export class CallState {
  attempt: CallAttempt | undefined
  session: CallSession | undefined
  interrupted: InterruptedCall | undefined
  leftCall: LeftCall | undefined
  /**
   * The id of the running call that the user has joined by pressing "Call". If it turns out to be over,
   * a new one takes its place.
   */
  replaceableCid: string | undefined
  /** The calls that this page is not in, by chat. */
  readonly observed = new Map<string, ObservedCall>()
  /** Why the last answer in a chat failed. */
  readonly unavailable = new Map<string, 'no-mic' | 'no-media'>()
  readonly #declinedHere = new Set<string>()
  /** The calls in which the user took part, on any device. They can be joined again, but do not ring. */
  readonly entered = new Set<string>()
  /** The members who declined our call, by call id. */
  readonly declinedBy = new Map<string, Set<string>>()
  /** The spots to which a connection has worked, in any call. */
  readonly connectedTo = new Set<string>()
  /** When participants vanished without leaving, by spot. */
  readonly departed = new Map<string, number>()
  readonly queriedAt = new Map<string, number>()

  readonly on = {
    stateChanged: new Listeners<[]>('[CallService] Слушатель состояния упал:'),
    incoming: new Listeners<[ObservedCall]>('[CallService] Incoming call:'),
    declined: new Listeners<[chatId: string, reason: string]>('[CallService] Declined call:'),
    unanswered: new Listeners<[chatId: string]>('[CallService] Unanswered call:'),
    reconnecting: new Listeners<[chatId: string]>('[CallService] Redial:'),
    peerReturned: new Listeners<[chatId: string, did: string]>('[CallService] Returned peer:'),
    full: new Listeners<[chatId: string]>('[CallService] Full call:'),
  }

  readonly version = shallowRef(0)
  /** The chats that are not idle. */
  readonly phases = shallowReactive(new Map<string, CallPhase>())
  #changes = 0
  #observedCount = 0

  constructor(readonly deps: CallDeps) {}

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
      const phase = this.phaseOf(chatId)
      if (phase === 'idle') phases.delete(chatId)
      else phases.set(chatId, phase)
    }
  }

  phaseOf(chatId: string): CallPhase {
    const { attempt, session, interrupted } = this
    if (attempt?.call && attempt.chatId === chatId) return 'answering'
    if (session?.chatId === chatId) {
      if (session.isEntering && !session.isInitiator) return 'answering'
      const hasCompany = session.hadCompany || !session.isInitiator
      return hasCompany && session.participants.size > 1 ? 'active' : 'ringing_out'
    }
    const observed = this.observed.get(chatId)
    if (observed) return observed.own ? 'elsewhere' : 'ringing_in'
    return interrupted?.chatId === chatId ? 'reconnecting' : 'idle'
  }

  /** Keeps a call that this page is not in, in place of any other in the chat. */
  observe(call: Omit<ObservedCall, 'seq' | 'lastSeen'>): ObservedCall {
    const record = { ...call, lastSeen: Date.now(), seq: ++this.#observedCount }
    if (this.observed.get(call.chatId)?.cid !== call.cid)
      console.log(`[CallService] Вызов: чат=${call.chatId.slice(-12)} звонок=${call.cid.slice(-6)}`)
    this.unavailable.delete(call.chatId)
    if (call.own) this.entered.add(call.cid)
    this.observed.set(call.chatId, record)
    return record
  }

  // Any member can use a call's id again in another chat.
  hasDeclined = (chatId: string, cid: string) => this.#declinedHere.has(`${chatId} ${cid}`)
  noteDeclined = (chatId: string, cid: string) => this.#declinedHere.add(`${chatId} ${cid}`)

  /** Returns whether the chat had a call, and this one if an id is given. */
  forget(chatId: string, reason: string, cid?: string): boolean {
    const call = this.observed.get(chatId)
    if (!call || (cid && call.cid !== cid)) return false
    this.observed.delete(chatId)
    console.log(
      `[CallService] Вызов убран: чат=${chatId.slice(-12)} звонок=${call.cid.slice(-6)} причина=${reason}`,
    )
    return true
  }

  nameOf = (chatId: string, did: string): string =>
    this.deps.getParticipantName(chatId, did) || did.slice(-8)
}
