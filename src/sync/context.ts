import type { ProtocolEvent, StreamType, TransportEnvelope } from '@/protocol/types'
import type { RawEventRow } from '@/storage/schema'
import type { ChunkHashCache } from './chunks'
import type { DaysContext } from './days'
import type {
  AnnounceDrillDown,
  ChunkRequest,
  ChunkState,
  ChunkStateAnnounce,
  PartitionLists,
  StateDigests,
  SyncFrame,
} from './frames'
import type { AskGuard, CoolTeller, HistoryMark, RefusalMemory, ServeGuard } from './guards'
import type { LostEventLedger } from './lost'
import type { AnnounceBackoff, ChatTimers, ReconcileBudget } from './pacing'
import type { ParticipationState } from './participation'
import type { StateComparison } from './planning'
import type { SyncSessions } from './sessions'
import type { SyncStorage } from './storage'
import type { SyncWaits } from './waits'

export const REANNOUNCE_DEBOUNCE_MS = 10_000
/** Tokens a second. */
export const RECONCILE_RATE = 2
export const RECONCILE_BURST = 8
/** A request that the budget refused is tried again after this time. */
export const RECONCILE_RETRY_MS = 30_000
/** More envelopes than this wait in the receive path: history has to wait. */
export const RECEIVE_LOAD_MARK = 256

export interface SyncProgress {
  chatId: string
  phase: 'announce' | 'request' | 'complete'
  /** Percent. */
  progress: number
}

/** What history sync asks of the chats and relays around it. All but the storage has a harmless default. */
export interface SyncOptions {
  storage: SyncStorage
  /** The identity on screen. */
  currentAvatarDid?: string
  /** This device. */
  instanceId?: string
  /** As whom this device takes part in a chat; the identity on screen when left out. */
  didOf?(chatId: string): Promise<string>
  isOwnDid?(did: string): Promise<boolean>
  /** Signs, seals and sends. Its own failures end there. */
  sendEnvelope?(frame: SyncFrame, chatId: string): Promise<void>
  /** Applies events that the log has taken in. */
  onSyncEventsReceived?(chatId: string, rows: readonly RawEventRow[]): Promise<void>
  onSyncProgress?(progress: SyncProgress): void
  genesisVerifier?(
    genesis: ProtocolEvent,
    chatId: string,
  ): Promise<{ valid: boolean; creatorDid?: string; error?: string }>
  isPersonBlocked?(did: string, chatId: string): Promise<boolean>
  /** Up to when (ms) a chat's history is no longer kept; 0 keeps all. */
  horizonMs?(chatId: string): number
  /** Hears the earliest day of messages that members are asked for, or null. */
  onMissingHistory?(chatId: string, day: string | null): void

  /** Envelopes that wait in the receive path. */
  receiveLoad?(): number
  /** Bytes that relays still hold for this client. */
  relayBacklog?(): number
  relayReceiving?(): boolean
  /** Asks for a call of `retryDeferredAsks` once the relays are quiet. */
  wakeWhenQuiet?(): void

  reconcileRatePerSecond?: number
  reconcileBurst?: number
  chunkHashCache?: ChunkHashCache
}

/** The collections of chats, whose records travel beside the log. */
export interface StateSyncProvider {
  announce(chatId: string): Promise<StateDigests>
  partitions(chatId: string, keys: readonly string[]): Promise<PartitionLists>
  envelopes(chatId: string, ids: readonly string[]): Promise<TransportEnvelope[]>
  receive(chatId: string, envelopes: readonly TransportEnvelope[]): Promise<void>
}

/** What a member's device announced last. */
export interface PeerState {
  /** Names the chat, the person and the device. */
  key: string
  did: string
  chunkState: ChunkState
  /** Its days by hours: planning reads no others. */
  drillDown: AnnounceDrillDown[]
  /** Milliseconds, as are the times below. */
  latestTs: number
  receivedAt: number
  /** A print of the announce that was answered with events. */
  answered?: { print: string; at: number } | undefined
}

export interface PendingRequest {
  chatId: string
  /** The key of the peer whose state it was planned from. Any member may answer. */
  peer: string
  timeout: ReturnType<typeof setTimeout>
  /** Answers to these days are merged with what is held. */
  conflicts: readonly string[]
}

/** A member's announce whose questions have to wait. */
export interface DeferredAnnounce {
  announce: ChunkStateAnnounce
  since: number
}

/** What the four halves of history sync work with: announcing, serving, requests and intake. */
export interface SyncContext extends SyncCrossings, DaysContext {
  readonly options: SyncOptions
  readonly stateSync: StateSyncProvider | undefined

  readonly askGuard: AskGuard
  readonly serveGuard: ServeGuard
  readonly refusals: RefusalMemory
  readonly coolTeller: CoolTeller
  readonly lostLedger: LostEventLedger
  readonly sessions: SyncSessions
  readonly backoff: AnnounceBackoff
  readonly reconciling: ReconcileBudget

  /** By chat, then by peer key. */
  readonly peers: Map<string, Map<string, PeerState>>
  /** Chats in which somebody was refused history: a new seat may change that. */
  readonly gateRefusals: Set<string>

  /** By chat: the running cycle. */
  readonly cycles: Map<string, Promise<void>>
  /** Syncs that begin when the pause is over that a member asked for. */
  readonly heldSyncs: ChatTimers
  /** By chat: when (ms) it was announced for the sake of a peer, and of new members. */
  readonly lastReannounce: Map<string, number>
  readonly lastMembershipReannounce: Map<string, number>
  readonly reannounces: ChatTimers

  /** Chats that a member's announce has led to questions about. */
  readonly askedChats: Set<string>
  readonly deferredAsks: Map<string, DeferredAnnounce>
  readonly deferrals: ChatTimers

  /** By request id. */
  readonly pendingRequests: Map<string, PendingRequest>
  /** By chat: who has more than was asked for. */
  readonly followUps: Map<string, string>
  /** By chat: the last request for all that is new, and since when (ms). */
  readonly sinceRequests: Map<string, { rid: string; since: number }>
  /** By chat: listed events that were asked for, and until when (ms) nobody asks again. */
  readonly listedAsks: Map<string, { ids: Set<string>; until: number }>
  readonly waits: SyncWaits
}

/** Where one half needs another: bound by the coordinator. */
export interface SyncCrossings {
  // ── The coordinator ──
  participation(chatId: string): Promise<ParticipationState | 'gone'>
  takesPart(chatId: string): Promise<boolean>
  /** Whether this very device sent it. */
  isSelfEnvelope(frame: SyncFrame): Promise<boolean>
  /** The head of a new frame: who sends it, and from which device. */
  headFor(chatId: string): Promise<Pick<SyncFrame, 'S' | 'D'>>
  sendSync(frame: SyncFrame, chatId: string): Promise<void>
  historyMark(chatId: string): Promise<HistoryMark>
  busyReceiving(): boolean
  reportProgress(progress: SyncProgress): void

  // ── Serving ──
  /** Notes the chat when it refuses. */
  mayServeHistory(chatId: string, frame: SyncFrame): Promise<boolean>
  serveState(
    chatId: string,
    request: Pick<ChunkRequest, 'rid' | 'mt' | 'sneed' | 'sids'>,
  ): Promise<void>
  sendDirectCRSWithDrillDown(
    chatId: string,
    peer: Pick<PeerState, 'key' | 'did'>,
    drillDown: readonly AnnounceDrillDown[],
  ): Promise<void>

  // ── Requests ──
  /** Says whether there was anything to ask for. */
  sendPlans(chatId: string, peer: PeerState, facts: SyncFacts): Promise<boolean>
  requestFromPeer(chatId: string, peer: PeerState, streams?: readonly StreamType[]): Promise<void>
  askForRest(chatId: string): Promise<void>
  /** @param since milliseconds */
  requestSinceLastReceived(chatId: string, since: number): Promise<void>
}

/** What this device holds beside a peer. */
export interface SyncFacts {
  local: ChunkState
  /** Milliseconds; 0 when there is none. */
  localLatest: number
  comparison: StateComparison
}
