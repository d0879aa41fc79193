import { unref } from 'vue'
import { logError } from '@/base/errors'
import type { CallEventArrival } from '@/chat/ports'
import { buildCallQueryEnvelope } from '@/protocol/events/builders'
import { readCallEvent } from '@/protocol/events/calls'
import type { ProtocolEvent } from '@/protocol/types'
import type { CallDeps } from './call-deps'
import { CALL_TICK_MS, QUERY_THROTTLE_MS, UNFINISHED_CALL_LOOK_MS } from './call-timing'
import { buildCallOverview, buildCallView } from './call-view'
import { followAsReader, reviveCallOfOthers } from './company'
import { acceptCall, startCall } from './entering'
import { handleCallEvent } from './incoming/events'
import { handleTabMessage } from './incoming/tabs'
import { decline, dropAnswer, hangUp, stopRestoring } from './leaving'
import { setMuted } from './participants'
import { CallState } from './state'
import type { CallMedia, CallService, JoinOptions } from './types'
import { endUnansweredCall, endUnfinishedCall, notedCalls } from './unfinished-call'
import { callTick, dropCalls } from './upkeep'

/** Runs the calls of this device in the page. */
export class PageCallService implements CallService {
  readonly #state: CallState
  readonly #stops: (() => void)[]
  /** When each chat's members were last asked for a call. */
  readonly #queriedAt = new Map<string, number>()

  constructor(private readonly deps: CallDeps) {
    const state = new CallState(deps)
    this.#state = state
    // After a reload, the call that the user was in does not ring like a new one.
    for (const cid of notedCalls()) state.entered.add(cid)
    const endUnfinished = (hasHistory: boolean) =>
      endUnfinishedCall(state, hasHistory).catch(logError('[CallService] Unfinished call:'))
    void endUnfinished(false)
    const tick = setInterval(() => callTick(state), CALL_TICK_MS)
    const look = setInterval(() => void endUnfinished(true), UNFINISHED_CALL_LOOK_MS)
    this.#stops = [
      () => clearInterval(tick),
      () => clearInterval(look),
      deps.tabs.subscribe((message) => handleTabMessage(state, message)),
    ]
  }

  /** Ends everything at once. The service cannot be used afterwards. */
  reset(): void {
    for (const stop of this.#stops) stop()
    dropAnswer(this.#state)
    this.#state.giveUpInterrupted()
    for (const chatId of this.#state.observed.keys()) this.#state.forget(chatId, 'reset')
    this.#state.notify()
  }

  // ── What the screens read ──

  get version(): number {
    return this.#state.version.value
  }

  get localStream(): MediaStream | null {
    return this.#tracked.session?.microphone?.stream ?? null
  }

  readonly viewFor = (chatId: string) => buildCallView(this.#tracked, chatId)
  readonly overview = () => buildCallOverview(this.#tracked)
  readonly phaseOf = (chatId: string) => this.#state.phases.get(chatId) ?? 'idle'
  readonly observedCall = (chatId: string) => this.#tracked.observed.get(chatId) ?? null

  /** Reading the state through this makes the reader run again after every change. */
  get #tracked(): CallState {
    unref(this.#state.version)
    return this.#state
  }

  // ── What the user does ──

  async call(chatId: string, media: CallMedia = 'audio'): Promise<void> {
    const state = this.#state
    // A second press while the microphone is being opened.
    if (state.attempt?.chatId === chatId) return
    const { phase, actions } = buildCallView(state, chatId)
    const call = state.session
      ? undefined
      : (state.observed.get(chatId) ?? reviveCallOfOthers(state, chatId))
    if (phase === 'reconnecting') {
      state.interrupted!.needsUser = false
      state.interrupted!.lastAttemptAt = 0
    }
    // An offer without a heartbeat may come from somebody who is not there. And the user's other device may be
    // alone in a call that was cut off, or between two attempts to restore it.
    else if (call && call.live !== false && !(call.own && !actions.canAnswer))
      await acceptCall(state, chatId, { orNew: true })
    else if (call || actions.canCall) await startCall(state, chatId, media)
  }

  readonly startCall = (chatId: string, media: CallMedia = 'audio', options?: JoinOptions) =>
    startCall(this.#state, chatId, media, options)

  readonly acceptCall = (chatId: string, options?: JoinOptions) =>
    acceptCall(this.#state, chatId, options)

  readonly declineCall = (chatId: string, reason = 'declined') =>
    decline(this.#state, chatId, reason)

  readonly leaveCall = () => hangUp(this.#state)

  readonly stopReconnecting = () => stopRestoring(this.#state)

  readonly setMuted = (on: boolean) => setMuted(this.#state, on)

  /** Ends what runs in a chat that the user has left or erased. */
  readonly forgetChat = (chatId: string) => dropCalls(this.#state, (lost) => lost === chatId)

  /** Called while the page is being closed. */
  readonly leavePage = () => {
    endUnansweredCall(this.#state)
    const { session, current } = this.#state
    // If the page is closed and not reloaded, the browser does not tell the others.
    session?.mesh?.close()
    // The user may go on in another tab, which would otherwise believe for long that we are still here.
    if (session && current.stage === 'talking')
      this.deps.tabs.announce({ kind: 'idle', chatId: session.chatId, cid: session.cid })
  }

  // ── What other members do ──

  /** Handles a call event whose sender has been verified. */
  handleEvent(chatId: string, event: ProtocolEvent, arrival: CallEventArrival): void {
    const read = readCallEvent(event)
    if (!read) return console.warn('[CallService] Malformed call event:', event.T)
    handleCallEvent(this.#state, chatId, read, arrival)
    // A tab without a connection misses that somebody hangs up, and no history brings it what is stored already.
    if (arrival.arrival === 'history' || read.kind === 'exit' || read.kind === 'end') {
      const late = { ...arrival, arrival: 'history' } as const
      this.deps.tabs.announce({ kind: 'synced', chatId, event: read, arrival: late })
    }
  }

  /** Handles the announcement of a call to which the user is not called, because they may not speak in the channel. */
  handleAsReader(chatId: string, event: ProtocolEvent): void {
    const read = readCallEvent(event)
    if (read) followAsReader(this.#state, chatId, read)
  }

  /** Asks a chat's members whether a call is running. */
  queryCall(chatId: string): void {
    const now = Date.now()
    const askedAt = this.#queriedAt.get(chatId) ?? -Infinity
    if (this.#state.session || now - askedAt < QUERY_THROTTLE_MS) return
    this.#queriedAt.set(chatId, now)
    // Otherwise, the others' answers would invite the user into a call that they are in.
    this.deps.tabs.announce({ kind: 'query', chatId })
    this.deps.sendEnvelope(
      buildCallQueryEnvelope(this.deps.getDidIn(chatId), this.deps.getDeviceId()),
      chatId,
    )
  }

  // ── Events ──

  readonly onStateChanged: CallService['onStateChanged'] = (it) =>
    this.#state.on.stateChanged.add(it)
  readonly onIncoming: CallService['onIncoming'] = (it) => this.#state.on.incoming.add(it)
  readonly onDeclined: CallService['onDeclined'] = (it) => this.#state.on.declined.add(it)
  readonly onUnanswered: CallService['onUnanswered'] = (it) => this.#state.on.unanswered.add(it)
  readonly onReconnecting: CallService['onReconnecting'] = (it) =>
    this.#state.on.reconnecting.add(it)
  readonly onPeerReturned: CallService['onPeerReturned'] = (it) =>
    this.#state.on.peerReturned.add(it)
  readonly onFull: CallService['onFull'] = (it) => this.#state.on.full.add(it)
  readonly onMicrophoneLost: CallService['onMicrophoneLost'] = (it) =>
    this.#state.on.microphoneLost.add(it)
  readonly onUnreached: CallService['onUnreached'] = (it) => this.#state.on.unreached.add(it)
}
