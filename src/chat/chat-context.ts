import type { CollectionService } from '@/collections/service/collection-service'
import type { ValueLatch } from '@/base/latch'
import type { MediaPreloader } from '@/files/auto/media-preloader'
import type { FileService } from '@/files/service/file-service'
import type { SendingRows } from '@/files/service/send/sending-rows'
import type { SpaceViewSource } from '@/files/space/types'
import type { ColdKeyAccess, HotKeyAccess } from '@/keys/identity/key-access'
import type { AvatarKeyCache } from '@/keys/identity/avatar-key-cache'
import type { ChatKeyManager } from '@/keys/epochs/chat-key-manager'
import type { EnvelopeEncryptionService } from '@/keys/envelopes/envelope-encryption'
import type { HotKeyPending } from '@/keys/identity/hot-key-pending'
import type { KeyStore } from '@/keys/sealed/key-store'
import type { PermissionChecker } from '@/protocol/trust/permissions'
import type { EncryptionMode, TransportEnvelope } from '@/protocol/types'
import type { SignatureVerifier } from '@/protocol/trust/verifier'
import type { WebSocketAdapter } from '@/relay/adapter'
import type { StickerPackService } from '@/stickers/service/sticker-pack-service'
import type { ChatDatabase } from '@/storage/database'
import type { Outbox } from '@/storage/outbox'
import type { RawEventRow } from '@/storage/schema'
import type { ChatLocks } from './locks'
import type { MembershipChanges } from './membership/membership-changed'
import type { MembershipVerdict } from './membership/membership-context'
import type { MembershipSources } from './membership/membership-sources'
import type { KeyRotationSettler } from './rotation/debt'
import type { MembershipProcessor } from './membership/processor'
import type { OwnIdentities } from './own-identities'
import type { ChatPorts } from './ports'
import type { EnvelopeDispatcher, ReceiveIntake } from './receive/lanes'
import type { Quarantine } from './receive/quarantine'
import type { SeatWait } from './receive/seat-wait'
import type { ReactionService } from './signals/reactions'
import type { ReadReceiptService } from './signals/receipts'
import type { ChatSpace } from './space/space'
import type { ChatLifecycleManager } from './start/chat-lifecycle-manager'
import type { ChatServiceStartup } from './start/chat-service-startup'
import type { SyncHooks } from './start/sync-hooks'
import type { HistorySync } from './start/sync-requests'
import type { ChatState } from './chat-state'

/** The key services of one client. */
export interface ClientKeys {
  readonly chatKeys: ChatKeyManager
  readonly envelopes: EnvelopeEncryptionService
  /** Read this on every use and don't cache it: the key holder can be replaced. */
  readonly hotKeys: HotKeyAccess
  readonly coldKeys: ColdKeyAccess
  /** The public keys of the user's identities. */
  readonly avatarKeys: AvatarKeyCache
  readonly hotKeyPending: HotKeyPending
  readonly keyStore: KeyStore
  /** The rights and keys of a chat's members. `envelopes` finds the senders' keys here. */
  readonly sources: MembershipSources
}

/** A locally created event that is saved in the log and ready to send. */
export interface LoggedOwnEvent {
  rawEvent: RawEventRow
  transport: TransportEnvelope
}

/**
 * Applies a locally created event on this device. Runs under the same chat lock as the write to the
 * log.
 */
export type ApplyOwnEvent = (own: LoggedOwnEvent) => Promise<MembershipVerdict>

/**
 * Wraps the log write of a locally created event, so that its local effects are saved in the same
 * transaction.
 */
export type OwnEventTransaction = <Logged>(log: () => Promise<Logged>) => Promise<Logged>

/** The chat ids of each pool that became ready, by pool id. */
export type PoolChats = Map<string, readonly string[]>

/**
 * The state and dependencies shared by the chat service's functions. Implemented by `ChatService`.
 */
export interface ChatContext {
  // ── The user's identities and the current chat ──
  readonly identities: OwnIdentities
  currentChatId: string

  // ── Services of this client ──
  readonly db: ChatDatabase
  readonly state: ChatState
  readonly wsAdapter: WebSocketAdapter
  readonly keys: ClientKeys
  readonly ports: ChatPorts
  readonly outbox: Outbox
  readonly collections: CollectionService
  readonly reactionService: ReactionService
  readonly readReceiptService: ReadReceiptService
  readonly membership: MembershipProcessor
  readonly membershipChanges: MembershipChanges
  readonly permissions: PermissionChecker
  readonly verifier: SignatureVerifier
  readonly locks: ChatLocks
  /** Rotates a chat's key if that is due. Calls for the same chat share one run. */
  readonly settleKeyRotation: KeyRotationSettler

  // ── Receiving ──
  readonly quarantine: Quarantine
  readonly seatWaits: SeatWait
  readonly blobQueue: EnvelopeDispatcher
  readonly syncQueue: EnvelopeDispatcher
  readonly receiveIntake: ReceiveIntake
  readonly backlogSweeping: Set<string>
  readonly backlogRerun: Set<string>
  /** Applies the pending events in a chat's log, after any sweep that is already running. */
  readonly finishBacklog: (chatId: string) => Promise<void>

  // ── Sending ──
  readonly chatEncryptionMode: Map<string, EncryptionMode>
  /** The state of each chat at the time one of its messages could not be sent. */
  readonly blockedChats: Map<string, string>

  // ── Files ──
  /** Null until the services have started. */
  readonly fileService: FileService | null
  readonly fileServiceReady: ValueLatch<FileService>
  readonly mediaPreloaderReady: ValueLatch<MediaPreloader>
  readonly sendingRows: SendingRows
  /** Null until the services have started. Until then, packs' manifests wait in the log. */
  readonly stickers: StickerPackService | null
  readonly stickersReady: ValueLatch<StickerPackService>
  readonly spaceReady: ValueLatch<ChatSpace>
  /** The same storage as the settings show it. */
  readonly spaceViewReady: ValueLatch<SpaceViewSource>

  // ── History sync with other members ──
  /** Null until the services have started. */
  syncCoordinator: HistorySync | null
  /** Set together with `syncCoordinator`. */
  sync: SyncHooks | null
  readonly opening: ChatLifecycleManager

  // ── Start-up ──
  readonly lifetime: ChatServiceStartup
  readonly servicesUp: boolean
  /** Whether the services have been started for the identity that is selected now. */
  readonly servesCurrentIdentity: boolean
  readonly poolsReadyBeforeServices: PoolChats
}
