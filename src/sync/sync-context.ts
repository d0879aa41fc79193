import type { ProtocolEvent, StreamType, TransportEnvelope } from '@/protocol/types'
import type { ChunkCacheRow, RawEventRow } from '@/storage/schema'
import type { ChunkHashCache } from './chunks/chunks'
import type { DayDigestDeps } from './chunks/day-digests'
import type {
  AnnounceDrillDown,
  ChunkRequest,
  ChunkState,
  ChunkStateAnnounce,
  PartitionLists,
  StateDigests,
  SyncFrame,
} from './wire/frames'
import type {
  AskGuard,
  CoolTeller,
  HistoryMark,
  RefusalMemory,
  ServedTotals,
  ServeGuard,
} from './exchange/guards'
import type { DayLedger } from './exchange/day-ledger'
import type { AnswerTurns } from './exchange/turns'
import type { HistoryFlow } from './exchange/history-flow'
import type { LostEventLedger } from './exchange/lost-event-ledger'
import type { AnnounceBackoff, ChatTimers, ReconcileBudget } from './exchange/pacing'
import type { ParticipationState } from './participation'
import type { StateComparison } from './exchange/planning'
import type { SyncSessions } from './exchange/sessions'
import type { SyncStorage } from './storage/sync-storage'
import type { SyncWaits } from './exchange/sync-waits'

export const REANNOUNCE_DEBOUNCE_MS = 10_000
/** How many announces per second may trigger requests, once the burst is used up. */
export const RECONCILE_RATE = 2
export const RECONCILE_BURST = 8
/** The delay before retrying a request that was deferred by the rate limit or by load. */
export const RECONCILE_RETRY_MS = 30_000
/** History sync is deferred while more envelopes than this are queued for receiving. */
export const RECEIVE_LOAD_MARK = 256

export interface SyncProgress {
  chatId: string
  phase: 'announce' | 'request' | 'complete'
  /** From 0 to 100. */
  progress: number
}

/** The sync coordinator's dependencies and settings. Only `storage` is required. */
export interface SyncCoordinatorDeps {
  storage: SyncStorage
  /** Returns the DID of the current identity. */
  currentDid?(): string
  /** This device's id. */
  instanceId?: string
  /** Returns the DID that we use in a chat. Defaults to the current identity's. */
  didOf?(chatId: string): Promise<string>
  isOwnDid?(did: string): Promise<boolean>
  /** Returns the DIDs of a chat's members. They take turns in answering. */
  memberDids?(chatId: string): Promise<readonly string[]>
  /** Signs, encrypts and sends a frame. Must handle its own errors. */
  sendEnvelope?(frame: SyncFrame, chatId: string): Promise<void>
  /** Called with newly logged events, to apply them. */
  onSyncEventsReceived?(chatId: string, rows: readonly RawEventRow[]): Promise<void>
  onSyncProgress?(progress: SyncProgress): void
  genesisVerifier?(
    genesis: ProtocolEvent,
    chatId: string,
  ): Promise<{ valid: boolean; creatorDid?: string; error?: string }>
  /** Returns a member's logged membership events of the given types. */
  eventsOf?(chatId: string, did: string, types: readonly string[]): Promise<RawEventRow[]>
  isPersonBlocked?(did: string, chatId: string): Promise<boolean>
  /** Returns when somebody without a seat has joined, if the members have yet to let them in. */
  waitsToJoinSince?(chatId: string, did: string): Promise<Date | undefined>
  /**
   * Returns the time (epoch ms) before which a chat's history is not kept, or 0 if all of it is.
   */
  horizonMs?(chatId: string): number
  /** Called with the earliest day of messages still being requested, or null if none is. */
  onMissingHistory?(chatId: string, day: string | null): void

  /** Returns the number of envelopes queued for receiving. */
  receiveLoad?(): number
  /** Returns the number of bytes that the chat's relays have yet to deliver to this client. */
  relayBacklog?(chatId: string): number
  /** Requests a call to `retryDeferredAsks` once the relays have drained their backlog. */
  wakeWhenQuiet?(): void

  reconcileRatePerSecond?: number
  reconcileBurst?: number
  chunkHashCache?: ChunkHashCache
}

/**
 * Gives sync access to a chat's collections, whose records are synced separately from the event
 * log.
 */
export interface StateSyncProvider {
  announce(chatId: string): Promise<StateDigests>
  partitions(chatId: string, keys: readonly string[]): Promise<PartitionLists>
  envelopes(chatId: string, ids: readonly string[]): Promise<TransportEnvelope[]>
  /**
   * Chooses which of the `missing` records (those that only the peer has) to fetch. Called after
   * each comparison with a peer that has records, even if nothing is missing. If not implemented, all are fetched.
   */
  wanted?(chatId: string, missing: readonly string[]): Promise<string[]>
  receive(chatId: string, envelopes: readonly TransportEnvelope[]): Promise<void>
}

/** The state that a peer's device last announced. */
export interface PeerState {
  /** Identifies the chat, the member and the device. See `peerKey`. */
  key: string
  did: string
  /** Whether the peer describes every day of its history in detail, and expects the same of us. */
  isOlderClient: boolean
  /** The days that the peer has announced. There may be others, except for an older client. */
  chunkState: ChunkState
  /** The announced per-hour digests. Id lists are dropped, because planning does not use them. */
  drillDown: AnnounceDrillDown[]
  /** The time of the peer's newest event. This and the times below are epoch milliseconds. */
  latestTs: number
  receivedAt: number
  /** The fingerprint of the last announce that we responded to with events, and when. */
  answered?: { print: string; at: number } | undefined
}

export interface PendingRequest {
  chatId: string
  /** The key of the peer whose announce led to the request. Any member may respond. */
  peer: string
  did: string
  timeout: ReturnType<typeof setTimeout>
  /** Days on which we and the peer differ. Their chunks are merged with our events. */
  conflicts: readonly string[]
  /** The earliest day of messages that we have requested, or null. */
  missingDay: string | null
}

export interface NewerEventsRequest {
  rid: string
  /** Epoch milliseconds. */
  since: number
  /** Set if a member has meanwhile pushed the events that our announce lacked. */
  isOvertaken?: boolean
}

/** What became of our last request for what is new in a chat. */
export interface Question {
  /** Epoch milliseconds. */
  askedAt: number
  isAnswered: boolean
  /** Whether we have compared our recent days with another member's since then. */
  isCompared: boolean
  /** How often we have asked without an answer. */
  attempts: number
  /** The keys of the peers that we have heard since then. */
  heard: Set<string>
}

export interface GatedRequest {
  chatId: string
  request: ChunkRequest
  /** Epoch milliseconds. */
  at: number
}

/** The announce that a chat is waiting for. */
export interface PlannedAnnounce {
  days: Set<string>
  first?: string | undefined
  withMembership: boolean
  since: number
  /** For whom the days are announced, as named by `limitKeyOf`. */
  askers: Set<string>
  /** Whether it has waited for the answers to our requests. */
  hasWaited: boolean
  /** Until when (epoch ms) it waits while envelopes are queued for receiving. */
  queueWaitEnds: number
}

/** An announce whose requests have been deferred, and since when. */
export interface DeferredAnnounce {
  chatId: string
  announce: ChunkStateAnnounce
  since: number
}

/** The state shared by the four parts of history sync: announcing, serving, requests and intake. */
export interface SyncContext extends SyncOperations, DayDigestDeps {
  readonly options: SyncCoordinatorDeps
  readonly stateSync: StateSyncProvider | undefined

  readonly askGuard: AskGuard
  readonly serveGuard: ServeGuard
  readonly served: ServedTotals
  readonly refusals: RefusalMemory
  readonly coolTeller: CoolTeller
  readonly lostLedger: LostEventLedger
  readonly sessions: SyncSessions
  readonly flow: HistoryFlow
  readonly backoff: AnnounceBackoff
  readonly turns: AnswerTurns
  readonly ledger: DayLedger
  readonly reconciling: ReconcileBudget

  /** Announced peer states, by chat id and then by peer key. */
  readonly peers: Map<string, Map<string, PeerState>>
  /** Chats in which we refused someone history. A membership change may entitle them to it. */
  readonly gateRefusals: Set<string>

  /** The sync cycle that has yet to request what is new, by chat id. */
  readonly cycles: Map<string, Promise<void>>
  /** What became of the last such request, by chat id. */
  readonly questions: Map<string, Question>
  /** The chats in which we have heard another device. */
  readonly company: Set<string>
  /** Timers for syncs that wait until no more history arrives. */
  readonly heldSyncs: ChatTimers
  /** Timers to repeat a request for what is new that got no answer. */
  readonly askTimers: ChatTimers
  /** Timers to announce ourselves if a member who has answered does not. */
  readonly announceWaits: ChatTimers
  /** Timers to ask for all days of a chat whose history is incomplete. */
  readonly allDaysTimers: ChatTimers
  /** The chats in which a member who has the whole history has named all its days. */
  readonly allCompared: Set<string>

  readonly plannedAnnounces: Map<string, PlannedAnnounce>
  readonly announceTimers: ChatTimers
  /** Timers to announce the days that have changed. */
  readonly changeTimers: ChatTimers
  /** When (epoch ms) each chat's changes were last announced. */
  readonly comparedLast: Map<string, number>
  /** When (epoch ms) each chat was last announced after a membership change. */
  readonly lastMembershipReannounce: Map<string, number>
  readonly reannounces: ChatTimers
  /** When (epoch ms) we last answered each peer that had been away, by peer key. */
  readonly acquaintances: Map<string, number>
  /** Requests that have not passed the history gate. A membership change may entitle their senders. */
  readonly gatedRequests: Map<string, GatedRequest>
  /** When (epoch ms) each request was last received, by fingerprint. */
  readonly lastRequests: Map<string, number>

  /** Chats in which an announce has already led to requests. */
  readonly askedChats: Set<string>
  /** By peer key: each peer may have announced events that the others lack. */
  readonly deferredAsks: Map<string, DeferredAnnounce>
  readonly deferrals: ChatTimers

  /** Requests awaiting a response, by request id. */
  readonly pendingRequests: Map<string, PendingRequest>
  /** The DID of a peer with more history to request, by chat id. */
  readonly followUps: Map<string, string>
  /** The latest request for events since a time, by chat id. */
  readonly sinceRequests: Map<string, NewerEventsRequest>
  /**
   * Event ids requested from a peer's id list, and until when (epoch ms) not to repeat them, by
   * chat id.
   */
  readonly listedAsks: Map<string, { ids: Set<string>; until: number }>
  /** Timers that resume a sync whose requests for listed ids got no response. */
  readonly listedTimeouts: ChatTimers
  readonly fruitlessTimers: ChatTimers
  readonly waits: SyncWaits
}

/** The operations that the parts of history sync call on each other. The coordinator binds them. */
export interface SyncOperations {
  // ── The coordinator ──
  participation(chatId: string): Promise<ParticipationState | 'gone'>
  takesPart(chatId: string): Promise<boolean>
  /** Whether this device sent the frame. */
  isSelfEnvelope(frame: SyncFrame): Promise<boolean>
  /** Returns the sender DID and device id for a new frame in a chat. */
  frameHeader(chatId: string): Promise<Pick<SyncFrame, 'S' | 'D'>>
  sendSync(frame: SyncFrame, chatId: string): Promise<void>
  historyMark(chatId: string): Promise<HistoryMark>
  /** Whether a request for days, hours or listed ids still awaits its response. */
  hasUnansweredRequests(chatId: string): boolean
  busyReceiving(): boolean
  reportProgress(progress: SyncProgress): void

  // ── Serving ──
  /** Whether the frame's sender may receive history. A refusal is recorded in `gateRefusals`. */
  mayServeHistory(chatId: string, frame: SyncFrame): Promise<boolean>
  serveState(
    chatId: string,
    request: Pick<ChunkRequest, 'rid' | 'mt' | 'sneed' | 'sids'>,
  ): Promise<void>
  sendDirectCRSWithDrillDown(
    chatId: string,
    peer: Pick<PeerState, 'key' | 'did' | 'chunkState'>,
    drillDown: readonly AnnounceDrillDown[],
  ): Promise<void>

  // ── Requests ──
  /** Plans and sends requests to a peer. Returns false if there was nothing to request. */
  sendPlans(chatId: string, peer: PeerState, facts: PeerComparison): Promise<boolean>
  requestFromPeer(chatId: string, peer: PeerState, streams?: readonly StreamType[]): Promise<void>
  requestRemaining(chatId: string): Promise<void>
  /** Requests all events after `since` (epoch ms). */
  requestSinceLastReceived(chatId: string, since: number): Promise<void>
}

/** Our state of a chat and how it compares with a peer's. */
export interface PeerComparison {
  days: readonly ChunkCacheRow[]
  local: ChunkState
  /** The time of our newest event in epoch milliseconds, or 0 if there is none. */
  localLatest: number
  comparison: StateComparison
}
