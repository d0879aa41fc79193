import type { ProtocolEvent, StreamType, TransportEnvelope } from '../protocol/types'
import type { RawEventRow } from '../storage/schema'
import type { ChunkHashCache } from './chunks'
import type {
  AnnounceDrillDown,
  ChunkRequest,
  ChunkResponse,
  ChunkState,
  ChunkStateAnnounce,
  PartitionLists,
  RefusalReason,
  StateDigests,
  SyncFrame,
  WireChunk,
} from './frames'
import type { AskGuard, CoolTeller, HistoryMark, RefusalMemory, ServeGuard } from './guards'
import type { LostEventLedger } from './lost'
import type { ParticipationState } from './participation'
import type { SyncStorage } from './storage'

export const REANNOUNCE_DEBOUNCE_MS = 10_000
/** Tokens a second. */
export const RECONCILE_RATE = 2
export const RECONCILE_BURST = 8
/** A request that the budget refused is tried again after this time. */
export const RECONCILE_RETRY_MS = 30_000
/** More envelopes than this wait in the receive path: history has to wait. */
export const RECEIVE_LOAD_MARK = 256
export const OPEN_REQUEST_TTL_MS = 30_000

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
  isOwnDid?(did: string): boolean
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
  did: string
  deviceId: string
  chatId: string
  chunkState: ChunkState
  /** Its days by hours: planning reads no others. */
  drillDown: AnnounceDrillDown[]
  /** Milliseconds, as is the time of receipt. */
  latestTs: number
  receivedAt: number
}

export interface PendingRequest {
  chatId: string
  rid: string
  /** Whose state it was planned from. Any member may answer. */
  targetDid: string
  requestedAt: number
  timeout: ReturnType<typeof setTimeout>
  chunksRequested: readonly string[]
  /** Answers to these are merged with what is held. */
  conflictsRequested: readonly string[]
}

/** A member's announce whose questions have to wait. */
export interface DeferredAnnounce {
  announce: ChunkStateAnnounce
  since: number
}

/** What the four halves of history sync work with: announcing, serving, requests and intake. */
export interface SyncContext extends SyncCrossings {
  readonly options: SyncOptions
  readonly storage: SyncStorage
  readonly chunkHashCache: ChunkHashCache
  readonly stateSync: StateSyncProvider | undefined

  readonly askGuard: AskGuard
  readonly serveGuard: ServeGuard
  readonly refusals: RefusalMemory
  readonly coolTeller: CoolTeller
  readonly lostLedger: LostEventLedger

  /** By peer key. */
  readonly peerStates: Map<string, PeerState>
  /** By request id. */
  readonly pendingRequests: Map<string, PendingRequest>
  /** By chat: the last request for all that is new. */
  readonly sinceRequests: Map<string, string>
  /** Chats in which somebody was refused history: a new seat may change that. */
  readonly gateRefusals: Set<string>
  /** By peer key: a print of the announce that was answered last. */
  readonly answeredAnnounces: Map<string, string>
  readonly deferredAsks: Map<string, DeferredAnnounce>
}

/** Where one half needs another: bound by the coordinator. */
export interface SyncCrossings {
  // ── The coordinator ──
  participation(chatId: string): Promise<ParticipationState | 'gone'>
  takesPart(chatId: string): Promise<boolean>
  /** Whether this very device sent it. */
  isSelfEnvelope(frame: SyncFrame): boolean
  /** The head of a new frame: who sends it, and from which device. */
  headFor(chatId: string): Promise<Pick<SyncFrame, 'S' | 'D'>>
  sendSync(frame: SyncFrame, chatId: string): Promise<void>
  historyMark(chatId: string): Promise<HistoryMark>

  // ── Announcing ──
  broadcastAnnounce(chatId: string): Promise<void>
  initiateSync(
    chatId: string,
    streams?: readonly StreamType[],
    options?: { byHand?: boolean },
  ): Promise<void>

  // ── Serving ──
  mayServeHistory(chatId: string, frame: SyncFrame): Promise<boolean>
  buildLocalChunkState(chatId: string): Promise<ChunkState>
  buildDrillDown(chatId: string): Promise<AnnounceDrillDown[]>
  /** Milliseconds; 0 when there is none. */
  getLatestEventTimestamp(chatId: string): Promise<number>
  getChunkData(chatId: string, keyOrId: string): Promise<WireChunk | null>
  serveState(chatId: string, request: Pick<ChunkRequest, 'rid' | 'sneed' | 'sids'>): Promise<void>
  refuse(
    chatId: string,
    request: ChunkRequest,
    reason: RefusalReason,
    pauseMs?: number,
  ): Promise<void>
  sendDirectCRSWithDrillDown(
    chatId: string,
    peerDid: string,
    drillDown: readonly AnnounceDrillDown[],
  ): Promise<void>

  // ── Requests ──
  requestFromPeer(chatId: string, peer: PeerState, streams?: readonly StreamType[]): Promise<void>
  requestSinceLastReceived(chatId: string, since: number): Promise<void>
  /** Tells whoever waits for the chat's answers that some events came. */
  resolvePendingSync(chatId: string, events: number): void

  // ── Intake ──
  handleChunkResponse(chatId: string, response: ChunkResponse): Promise<void>
}
