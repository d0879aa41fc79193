/*
 * Holds the state that history sync shares across chats and hands it to the functions that do the
 * work. Those functions live in other modules and take the coordinator as their first argument, so
 * they meet through its maps, guards and timers rather than by calling each other's instances.
 * Incoming frames enter through handleSyncEnvelope, which passes them on by type; outgoing ones
 * leave through sendSync, which completes requests and splits responses. Much of the state is kept
 * by chat, so whatever is added here also needs a place in cleanup and cleanupChat.
 */
import { RecentMap } from '@/base/recent-map'
import { steadyNow } from '@/base/steady-now'
import { frameClass } from '@/protocol/events/envelope'
import type { ProtocolEvent, TransportEnvelope } from '@/protocol/types'
import * as announcing from './exchange/announcing'
import * as comparing from './exchange/comparing'
import * as cycles from './exchange/cycles'
import { ChunkHashCache } from './chunks/chunks'
import {
  type DeferredAnnounce,
  type GatedRequest,
  type PeerState,
  type PendingRequest,
  type PlannedAnnounce,
  type Question,
  RECEIVE_LOAD_MARK,
  RECONCILE_BURST,
  RECONCILE_RATE,
  type NewerEventsRequest,
  type StateSyncProvider,
  type SyncContext,
  type SyncCoordinatorDeps,
  type SyncProgress,
} from './sync-context'
import { readSyncFrame } from './wire/frame-reader'
import { MAX_SYNC_FRAME_BYTES, type SyncFrame } from './wire/frames'
import {
  AskGuard,
  CoolTeller,
  type HistoryMark,
  KEPT_PEERS,
  RefusalMemory,
  ServedTotals,
  ServeGuard,
} from './exchange/guards'
import { DayLedger } from './exchange/day-ledger'
import { HistoryFlow } from './exchange/history-flow'
import { handleChunkResponse } from './exchange/intake'
import { type LostEnvelope, LostEventLedger } from './exchange/lost-event-ledger'
import { AnnounceBackoff, ChatTimers, ReconcileBudget } from './exchange/pacing'
import type { ParticipationState } from './participation'
import { sinceWithHorizon } from './exchange/planning'
import * as older from './exchange/older-history'
import * as requests from './exchange/requests'
import * as access from './exchange/history-access'
import * as pushing from './exchange/pushing'
import { countResponseEvents } from './exchange/responses'
import * as serving from './exchange/serving'
import { SyncSessions } from './exchange/sessions'
import { AnswerTurns, turnKey } from './exchange/turns'
import { splitResponseFrames } from './wire/split-response'
import { type SyncWaitResult, SyncWaits } from './exchange/sync-waits'

/** Synchronizes chat history between the devices of a chat's members. */
export class SyncCoordinator implements SyncContext {
  /**
   * Undefined until setStateSync is called, so users of it have to allow for its absence.
   */
  stateSync: StateSyncProvider | undefined
  readonly storage
  readonly chunkHashCache

  readonly comparedAt = new Map<string, number>()
  readonly askGuard = new AskGuard()
  readonly serveGuard = new ServeGuard()
  readonly served = new ServedTotals()
  readonly refusals = new RefusalMemory()
  readonly coolTeller = new CoolTeller()
  readonly lostLedger = new LostEventLedger()
  readonly sessions = new SyncSessions()
  readonly flow = new HistoryFlow()
  readonly backoff = new AnnounceBackoff()
  readonly turns = new AnswerTurns()
  readonly ledger = new DayLedger()
  readonly reconciling: ReconcileBudget

  /**
   * By chat, then by peer key. cleanupChat hands the inner keys to the ask guard, so they have to
   * be the keys that the guard knows.
   */
  readonly peers = new Map<string, Map<string, PeerState>>()
  readonly gateRefusals = new Set<string>()
  readonly cycles = new Map<string, Promise<void>>()
  /**
   * By chat. The askedAt of a question is what hasHeardNobody measures from.
   */
  readonly questions = new Map<string, Question>()
  readonly company = new Set<string>()
  readonly heldSyncs = new ChatTimers('[SyncCoordinator] Sync after a pause failed for')
  readonly askTimers = new ChatTimers('[SyncCoordinator] Request not repeated in')
  readonly announceWaits = new ChatTimers('[SyncCoordinator] A late announce failed for')
  readonly plannedAnnounces = new Map<string, PlannedAnnounce>()
  readonly announceTimers = new ChatTimers('[SyncCoordinator] A planned announce failed for')
  readonly allDaysTimers = new ChatTimers('[SyncCoordinator] All days not asked for in')
  readonly allCompared = new Set<string>()
  readonly changeTimers = new ChatTimers('[SyncCoordinator] Changes not announced in')
  readonly comparedLast = new Map<string, number>()
  readonly lastMembershipReannounce = new Map<string, number>()
  readonly reannounces = new ChatTimers('[SyncCoordinator] Announcing anew failed for')
  readonly acquaintances = new RecentMap<string, number>(KEPT_PEERS)
  readonly gatedRequests = new RecentMap<string, GatedRequest>(serving.KEPT_GATED)
  readonly lastRequests = new RecentMap<string, number>(KEPT_PEERS)
  readonly askedChats = new Set<string>()
  /**
   * Keyed by peer, not by chat, which is why cleanupChat has to look at the chatId in each value.
   */
  readonly deferredAsks = new Map<string, DeferredAnnounce>()
  readonly deferrals = new ChatTimers('[SyncCoordinator] Questions that waited failed for')
  /**
   * By request id. Each entry owns a running timeout that must be cleared when the entry is
   * dropped, as #dropRequests does.
   */
  readonly pendingRequests = new Map<string, PendingRequest>()
  readonly followUps = new Map<string, string>()
  readonly sinceRequests = new Map<string, NewerEventsRequest>()
  readonly listedAsks = new Map<string, { ids: Set<string>; until: number }>()
  readonly listedTimeouts = new ChatTimers('[SyncCoordinator] The rest is not asked for in')
  readonly fruitlessTimers = new ChatTimers('[SyncCoordinator] Days not asked for again in')
  /**
   * The arrow function puts off the lookup: getPendingRequestsForChat is a field assigned further
   * down and is still undefined while this line runs.
   */
  readonly waits = new SyncWaits((chatId) => this.getPendingRequestsForChat(chatId).length > 0)

  /**
   * Both clean-ups go through this list, so a new ChatTimers field has to be added here or its
   * timers outlive them. Fields are initialized in the order they are written, so the list must
   * also stay below the timers it names.
   */
  readonly #timers = [
    this.allDaysTimers,
    this.reannounces,
    this.announceTimers,
    this.announceWaits,
    this.askTimers,
    this.changeTimers,
    this.deferrals,
    this.fruitlessTimers,
    this.heldSyncs,
    this.listedTimeouts,
  ]
  #onProgress: ((progress: SyncProgress) => void) | undefined

  constructor(readonly options: SyncCoordinatorDeps) {
    // A rate or burst that is left out becomes 0, and the checks below replace anything not above
    // 0 with the default. A budget therefore cannot be switched off by passing 0.
    const { reconcileRatePerSecond: rate = 0, reconcileBurst: burst = 0 } = options
    this.storage = options.storage
    // A cache that is passed in may be shared with others, and cleanupChat drops just the one chat
    // from it.
    this.chunkHashCache = options.chunkHashCache ?? new ChunkHashCache()
    // Looks the listener up at each report. setProgressCallback replaces this function as a whole,
    // after which the listener in the options hears nothing more.
    this.#onProgress = (progress) => options.onSyncProgress?.(progress)
    this.reconciling = new ReconcileBudget(
      rate > 0 ? rate : RECONCILE_RATE,
      burst > 0 ? burst : RECONCILE_BURST,
    )
  }

  // ── Cycles and announces ──
  readonly initiateSync = this.#method(cycles.initiateSync)
  readonly broadcastAnnounce = this.#method(announcing.broadcastAnnounce)
  readonly noteChangedDays = this.#method(announcing.noteChangedDays)
  readonly retryDeferredAsks = this.#method(comparing.retryDeferredAsks)

  // ── Serving ──
  readonly historyClaim = this.#method(access.historyClaim)
  readonly mayServeHistory = this.#method(access.mayServeHistory)
  readonly serveState = this.#method(serving.serveState)
  readonly sendDirectCRSWithDrillDown = this.#method(pushing.sendDirectCRSWithDrillDown)

  // ── Requests ──
  readonly sendPlans = this.#method(requests.sendPlans)
  readonly requestFromPeer = this.#method(requests.requestFromPeer)
  readonly requestRemaining = this.#method(requests.requestRemaining)
  readonly requestSinceLastReceived = this.#method(requests.requestSinceLastReceived)

  /** Call when a chat's members have changed: somebody may now be entitled to its history. */
  async notifyMembershipChanged(chatId: string): Promise<void> {
    // Requests that were held back are answered first, and the announce waits for that. If
    // answering fails, the announce is not made.
    await serving.answerGated(this, chatId)
    await announcing.notifyMembershipChanged(this, chatId)
  }

  /**
   * Handles a sync announce, request or response. Ignores other events.
   *
   * @param keyId the chat key under which a request came
   */
  async handleSyncEnvelope(chatId: string, event: ProtocolEvent, keyId?: string): Promise<void> {
    const frame = readSyncFrame(event, chatId)
    // Our own frames end here, before they are noted below; otherwise the echo of our own announce
    // would count as hearing from somebody.
    if (!frame || (await this.isSelfEnvelope(frame))) return
    cycles.noteHeard(this, chatId, frame)
    older.noteVoice(this, chatId, frame)
    if (frame.T === 'CSA') await comparing.handleChunkStateAnnounce(this, chatId, frame)
    // The key id joins the frame only when there is one, so the handler sees no keyId field
    // otherwise.
    if (frame.T === 'CRQ')
      await serving.handleChunkRequest(this, chatId, { ...frame, ...(keyId && { keyId }) })
    // The handling runs inside the flow's during, which is told beforehand how many events the
    // response carries.
    if (frame.T === 'CRS')
      await this.flow.during(chatId, countResponseEvents(frame), () =>
        handleChunkResponse(this, chatId, frame),
      )
    // Runs after the handler has finished, whatever the frame's type, since each may have changed
    // what is still outstanding. A handler that throws skips it.
    await older.noteIfComplete(this, chatId)
  }

  hasHeardNobody(chatId: string, forMs: number): boolean {
    // Without a question askedAt is Infinity, the difference is -Infinity and the answer is false:
    // silence counts only once we have asked. Asked at 1000 with forMs 5000, it turns true at
    // 6000, unless the chat is in company by then. askedAt must come from steadyNow too, or the
    // difference means nothing.
    const { askedAt = Infinity } = this.questions.get(chatId) ?? {}
    return !this.company.has(chatId) && steadyNow() - askedAt >= forMs
  }

  /** Call for each sync frame that no key of ours decrypts. */
  noteUnreadable = (chatId: string): void => cycles.noteHeard(this, chatId)

  /** Call for each sync response that is meant for another session, so that we need not answer too. */
  noteOthersResponse = (transport: TransportEnvelope): void => {
    // Works from the transport alone, because the content is sealed for another session. Frames of
    // other classes are passed over.
    if (frameClass(transport) === 'r')
      this.turns.notePassed(turnKey(transport.c, transport.rt), transport.e.length)
  }

  /** Waits until a chat's pending requests are answered or abandoned, for at most `timeoutMs`. */
  waitForSync = (chatId: string, timeoutMs = 5000): Promise<SyncWaitResult> =>
    this.waits.wait(chatId, timeoutMs)

  getPendingRequestsForChat = (chatId: string): string[] =>
    [...this.pendingRequests].flatMap(([rid, request]) => (request.chatId === chatId ? rid : []))

  /**
   * Wider than what waitForSync looks at: events asked for by list count here, while the waits are
   * given just the pending requests.
   */
  hasUnansweredRequests = (chatId: string): boolean =>
    this.getPendingRequestsForChat(chatId).length > 0 || this.flow.hasListedAsks(chatId)

  /**
   * Stops waiting for the responses to our requests in a chat, so that the same may be requested again. Call this once a
   * lost connection is back.
   */
  forgetRequests(chatId: string): void {
    // The order to forget covers requests, listed events and the ledger's record of what was
    // asked. Any of them left behind could keep the same days from being asked for again. What is
    // known of the peers stays, unlike in cleanupChat.
    this.#dropRequests(chatId)
    this.flow.forgetListedAsks(chatId)
    this.listedAsks.delete(chatId)
    this.ledger.forgetAsked(chatId)
    // Until the rest has been requested again, the history is neither complete nor on its way.
    this.allCompared.delete(chatId)
    this.options.onMissingHistory?.(chatId, null)
  }

  /**
   * Records envelopes that a relay evicted. Anything newer than `floorMicros` may be missing too.
   */
  noteLost = (chatId: string, lost: readonly LostEnvelope[], floorMicros?: number): void =>
    this.lostLedger.note(chatId, lost, floorMicros)

  // ── Participation and identity ──

  setStateSync(provider: StateSyncProvider): void {
    this.stateSync = provider
  }

  participation = (chatId: string): Promise<ParticipationState | 'gone'> =>
    this.storage.getChatParticipation(chatId)

  /**
   * A member who is leaving still takes part. Any other state, 'gone' among them, does not.
   */
  takesPart = async (chatId: string): Promise<boolean> =>
    ['member', 'leaving'].includes(await this.participation(chatId))

  async isSelfEnvelope({ S: did, D: device }: SyncFrame): Promise<boolean> {
    const { options } = this
    // With an instance id, a frame from another device of the same person is not our own and gets
    // handled, which is how one person's devices sync with each other. Without an instance id the
    // DID alone decides, so frames from all of that person's devices are ignored.
    if (options.instanceId && device !== options.instanceId) return false
    // isOwnDid is asked only when the sender is not the current identity, which spares the lookup
    // in the common case. Without it, the current identity is the sole one that counts as ours.
    return did === options.currentDid?.() || ((await options.isOwnDid?.(did)) ?? false)
  }

  async frameHeader(chatId: string): Promise<Pick<SyncFrame, 'S' | 'D'>> {
    const { options } = this
    // Uses || rather than ??, so a blank answer from didOf also falls back to the current
    // identity.
    const did = (await options.didOf?.(chatId)) || (options.currentDid?.() ?? '')
    return { S: did, D: options.instanceId ?? '' }
  }

  // ── Progress and load ──

  setProgressCallback(listener: (progress: SyncProgress) => void): void {
    this.#onProgress = listener
  }

  reportProgress = (progress: SyncProgress): void => this.#onProgress?.(progress)
  /**
   * Without receiveLoad the load counts as 0. A load exactly at the mark is not yet busy.
   */
  busyReceiving = (): boolean => (this.options.receiveLoad?.() ?? 0) > RECEIVE_LOAD_MARK
  retentionCutoff = (chatId: string): number => this.options.horizonMs?.(chatId) ?? 0

  async historyMark(chatId: string): Promise<HistoryMark> {
    const [events, latest] = await Promise.all([
      this.storage.countEvents(chatId),
      this.storage.getLatestEventTimestamp(chatId),
    ])
    // A chat without events has no latest timestamp and gets 0, so the mark can be compared as a
    // number.
    return { events, latest: latest ?? 0 }
  }

  get reconcileDeferred(): number {
    return this.reconciling.refused
  }

  /**
   * How many announces wait right now, not how many were ever put off.
   */
  get deferredAskCount(): number {
    return this.deferredAsks.size
  }

  // ── Sending ──

  sessionTag = (chatId: string): string => this.sessions.getTag(chatId)
  hasOpenRequest = (chatId: string): boolean => this.sessions.hasOpenRequest(chatId)
  /**
   * cleanup keeps the tags on purpose, so dropping them takes this separate call.
   */
  forgetSessionTags = (): void => this.sessions.forget()

  async sendSync(frame: SyncFrame, chatId: string): Promise<void> {
    // Without sendEnvelope this sends nothing and still resolves, so a caller cannot tell from the
    // result that a frame went out.
    const send = async (each: SyncFrame) => this.options.sendEnvelope?.(each, chatId)
    if (frame.T === 'CSA') return send(frame)
    if (frame.T === 'CRQ') {
      const { since } = frame
      // Noted before sending, so that even the quickest answer finds the request on record.
      this.sessions.noteRequest(chatId)
      return send({
        ...frame,
        mt: this.sessionTag(chatId),
        ...(since !== undefined && {
          since: sinceWithHorizon(since, this.retentionCutoff(chatId)),
        }),
      })
    }
    // What is left is a response. It is cut into frames within the size limit, and the callback
    // reports an event that is too large for a frame by itself.
    const parts = splitResponseFrames(frame, MAX_SYNC_FRAME_BYTES, (id, size) => {
      const limit = MAX_SYNC_FRAME_BYTES
      console.error(`[SyncCoordinator] Event ${id} exceeds a frame: ${size} of ${limit} characters`)
    })
    if (parts.length > 1) console.log(`[SyncCoordinator] Answer cut into ${parts.length} frames`)
    // One after another, so the parts go out in order; a part that fails keeps the later ones from
    // being sent.
    for (const part of parts) await send(part)
  }

  // ── Clean-up ──

  /**
   * Cancels all requests, timers and waits. The ask and serve guards and the session tags are kept.
   */
  cleanup(): void {
    // The timeouts of requests are not among #timers and have to be cleared by chat. The Set
    // visits a chat once, however many requests it has.
    for (const chatId of new Set([...this.pendingRequests.values()].map((each) => each.chatId)))
      this.#dropRequests(chatId)
    for (const timers of this.#timers) timers.clear()
    this.turns.clear()
    this.ledger.forget()
    this.questions.clear()
    this.allCompared.clear()
    this.company.clear()
    this.plannedAnnounces.clear()
    this.deferredAsks.clear()
    this.followUps.clear()
    this.backoff.forget()
    this.peers.clear()
    this.cycles.clear()
    this.gateRefusals.clear()
    this.gatedRequests.clear()
    this.refusals.clear()
    // Comes last, when no request is pending any more, so those who wait are released into a state
    // that is already cleared.
    this.waits.end()
  }

  /** Drops the sync state of a chat that is being removed from this device. */
  cleanupChat(chatId: string): void {
    this.#dropRequests(chatId)
    for (const timers of this.#timers) timers.clear(chatId)
    for (const [peer, deferred] of this.deferredAsks)
      if (deferred.chatId === chatId) this.deferredAsks.delete(peer)
    // Has to come before the loop below, which deletes the chat's peers and with them the keys
    // needed here.
    for (const peer of this.peers.get(chatId)?.keys() ?? []) this.askGuard.forget(peer)
    // Each of these is a Map or Set keyed by chat id, so one delete fits them all. State with
    // other keys is handled separately above.
    for (const state of [
      this.comparedAt,
      this.peers,
      this.cycles,
      this.gateRefusals,
      this.questions,
      this.allCompared,
      this.company,
      this.plannedAnnounces,
      this.comparedLast,
      this.lastMembershipReannounce,
      this.listedAsks,
      this.followUps,
      this.sinceRequests,
    ])
      state.delete(chatId)
    this.backoff.forget(chatId)
    this.ledger.forget(chatId)
    this.refusals.clear(chatId)
    this.chunkHashCache.invalidateChat(chatId)
    this.waits.end(chatId)
  }

  #dropRequests(chatId: string): void {
    // A Map allows deleting the current entry while it is iterated. The timeout is cleared first,
    // or it would later fire for a request that is no longer known.
    for (const [rid, request] of this.pendingRequests) {
      if (request.chatId !== chatId) continue
      clearTimeout(request.timeout)
      this.pendingRequests.delete(rid)
    }
  }

  /** Binds a function's first parameter to this coordinator. */
  #method<Args extends unknown[], Result>(
    work: (context: SyncContext, ...args: Args) => Result,
  ): (...args: Args) => Result {
    // Private methods exist before fields are initialized, so the fields above can already call
    // this one. The result is a plain function that can be handed on without losing its
    // coordinator.
    return (...args) => work(this, ...args)
  }
}
