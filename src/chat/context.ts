import type { ColdKeyAccess, HotKeyAccess } from '@/keys/identity/access'
import type { AvatarKeyCache } from '@/keys/identity/avatar-key-cache'
import type { ChatKeyManager } from '@/keys/epochs/chat-key-manager'
import type { EnvelopeEncryptionService } from '@/keys/envelopes/envelope-encryption'
import type { HotKeyPending } from '@/keys/identity/hot-key-pending'
import type { KeyStore } from '@/keys/sealed/key-store'
import type { PermissionChecker } from '@/protocol/trust/permissions'
import type {
  EncryptionMode,
  MessageView,
  ProtocolEvent,
  TransportEnvelope,
} from '@/protocol/types'
import type { SignatureVerifier } from '@/protocol/trust/verifier'
import type { WebSocketAdapter } from '@/relay/adapter'
import type { ChatDatabase } from '@/storage/database'
import type { Outbox } from '@/storage/outbox'
import type { RawEventRow } from '@/storage/schema'
import type { ChunkManager } from '@/sync/chunking'
import type { ParticipationState } from '@/sync/participation'
import type { ChatLocks } from './locks'
import type { MembershipVerdict } from './membership/context'
import type { RotationState } from './rotation/debt'
import type { MembershipProcessor } from './membership/processor'
import type { ChatPorts } from './ports'
import type { EnvelopeDispatcher, ReceiveIntake } from './receive/lanes'
import type { Arrival } from './receive/outcomes'
import type { Quarantine } from './receive/quarantine'
import type { SeatWait } from './receive/waits'
import type { ReactionService } from './signals/reactions'
import type { ReadReceiptService } from './signals/receipts'
import type { ChatLifecycleManager } from './start/opening'
import type { HistorySync } from './start/sync-requests'
import type { ChatState } from './state'

/** What works with the keys of one client. */
export interface ClientKeys {
  readonly chatKeys: ChatKeyManager
  readonly envelopes: EnvelopeEncryptionService
  /** Looked up at every use: the holder of the keys may change. */
  readonly hotKeys: HotKeyAccess
  readonly coldKeys: ColdKeyAccess
  /** The public keys of the own identities. */
  readonly avatarKeys: AvatarKeyCache
  readonly hotKeyPending: HotKeyPending
  readonly keyStore: KeyStore
}

/** An own event, logged and ready to travel. */
export interface OwnLogged {
  rawEvent: RawEventRow
  transport: TransportEnvelope
}

/** What an own event does on this device. It runs under the chat's lock, in the turn of its log row. */
export type OwnStep = (own: OwnLogged) => Promise<MembershipVerdict>

/** Logs an own event in one write with what it changes here, so that nothing is left to apply. */
export type OwnWrite = <Logged>(log: () => Promise<Logged>) => Promise<Logged>

export interface BacklogOptions {
  /** Asks for one more sweep after the one that runs. */
  whenBusy?: 'rerun'
}

/** A pool that became ready, with the chats that it carries. */
export type PoolChats = Map<string, readonly string[]>

/** What the functions of the chat service work with. Each chat service is one. */
export interface ChatContext extends ChatCrossings {
  // ── Who speaks, and where ──
  currentAvatarId: string
  currentUserName: string
  currentChatId: string
  /** By avatar id; an empty text for an identity without one. */
  readonly avatarDidCache: Map<string, string>

  // ── What belongs to this client ──
  readonly db: ChatDatabase
  readonly state: ChatState
  readonly wsAdapter: WebSocketAdapter
  readonly keys: ClientKeys
  readonly ports: ChatPorts
  readonly outbox: Outbox
  readonly reactionService: ReactionService
  readonly readReceiptService: ReadReceiptService
  readonly membership: MembershipProcessor
  readonly permissions: PermissionChecker
  readonly verifier: SignatureVerifier
  readonly locks: ChatLocks

  // ── Receiving ──
  readonly quarantine: Quarantine
  readonly seatWaits: SeatWait
  readonly blobQueue: EnvelopeDispatcher
  readonly syncQueue: EnvelopeDispatcher
  readonly receiveIntake: ReceiveIntake
  readonly backlogSweeping: Set<string>
  readonly backlogRerun: Set<string>

  // ── Sending ──
  readonly chatEncryptionMode: Map<string, EncryptionMode>
  /** What each chat looked like when a message of it could not be sent. */
  readonly blockedChats: Map<string, string>

  // ── People who are blocked ──
  readonly blockedPeople: Set<string>
  /** Whose block list it is. The own identity never counts as blocked. */
  ownDidForBlocks: string

  // ── History from the other members ──
  /** Null until the services have started. */
  syncCoordinator: HistorySync | null
  readonly chunkManager: ChunkManager
  readonly opening: ChatLifecycleManager

  // ── The start ──
  readonly servicesUp: boolean
  readonly poolsReadyBeforeServices: PoolChats
}

/** Where a room needs one that stands above it: bound by the service. */
export interface ChatCrossings {
  ingestTransport(transport: TransportEnvelope, arrival: Arrival): Promise<void>
  /** Applies what waits in the log, and says how many events there were. */
  materializeBacklog(chatId: string, options?: BacklogOptions): Promise<number>
  handleSyncedEvents(chatId: string, rows: readonly RawEventRow[]): Promise<void>
  verifyGenesis(event: ProtocolEvent, chatId: string): Promise<boolean>

  /** "gone": the chat was erased just now. */
  evaluateParticipation(chatId: string): Promise<ParticipationState | 'gone'>
  announceChatMembership(chatId: string): Promise<void>
  rotateChatKey(chatId: string, reason: string): Promise<void>
  settleKeyRotation(chatId: string): Promise<RotationState>
  settleKeyRotationLater(chatId: string): void

  /** Nothing while a key, a right or a part of the chat is missing. */
  buildTransportAndRawEvent(message: MessageView, write?: OwnWrite): Promise<OwnLogged | undefined>
  trySendMessage(message: MessageView): Promise<boolean>

  initializeServices(avatarId: string): Promise<void>
  ensureServicesReady(): Promise<void>
  catchUpPool(poolId: string, chatIds: readonly string[]): void
}
