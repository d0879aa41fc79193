import type { PeerCard } from '@/protocol/contact/cards'
import type {
  EncryptionMode,
  InfoBlock,
  InviteMode,
  MessageFormat,
  MessageView,
} from '@/protocol/types'
import type { ClassHint, RetentionRule } from '@/storage/schema'
import type {
  CollectionDescription,
  FolderDirection,
  FolderRules,
  GuardMode,
  InChat,
  Nothing,
  OfFile,
  ProfileSelf,
  QueueMode,
  QueueSource,
  RecordPointer,
} from './commands'

/** Parameters and value of each. */
export interface Views {
  chats: [Nothing, ChatRow[]]
  timeline: [TimelineWindow & { limit: number; win?: number }, TimelineValue]
  members: [InChat, MembersValue]
  periods: [InChat, { chatId: string; periods: PeriodEntry[]; loaded: boolean }]
  files: [InChat & { includeParts?: boolean }, { chatId: string; files: FileEntry[] }]
  sending: [InChat, { chatId: string; sending: SendingEntry[] }]
  /** With a window only the rows of its messages. */
  reactions: [TimelineWindow, { chatId: string; reactions: ReactionEntry[] }]
  receipts: [TimelineWindow, { chatId: string; receipts: ReceiptEntry[] }]
  presence: [InChat, { chatId: string; presence: PresenceEntry[] }]
  collections: [InChat, { chatId: string; collections: CollectionEntry[] }]
  collection: [CollectionPlace, CollectionValue]
  playlists: [Nothing, { playlists: PlaylistEntry[] }]
  profile: [Nothing, ProfileValue]
  connection: [Nothing, ConnectionValue]
  diagnostics: [Nothing, DiagnosticsValue]
  route: [InChat, RouteValue]
  pools: [Nothing, { pools: PoolEntry[] }]
  call: [InChat, CallValue]
  knocks: [Nothing, { knocks: KnockEntry[] }]
  space: [Nothing, SpaceValue]
  blocked: [Nothing, { blocked: BlockedEntry[] }]

  // Only a node serves these.
  activity: [InChat, { chatId: string; busy: { did: string; name: string; kind: string }[] }]
  folders: [Nothing, { folders: FolderEntry[] }]
  keepers: [Nothing, { keepers: { id: string; name?: string; chat?: string }[] }]
  downloads: [Nothing, { downloads: DownloadEntry[] }]
  queue: [Nothing, QueueValue]
}

/** The newest messages, or those around a message or a time. */
export interface TimelineWindow extends InChat {
  limit?: number | undefined
  /** Message id. */
  around?: string | undefined
  /** Microseconds. */
  aroundTs?: number | undefined
}

/** One line of the chat list. */
export interface ChatRow {
  id: string
  /** The same as `id`. */
  chatId: string
  title: string
  /** The same as `title`. */
  name: string
  createdAt?: Date | undefined
  avatar?: string | undefined
  pictureFile?: string
  lastActivity?: Date
  lastMessageId?: string | undefined
  lastMessage?: LastMessage
  lastMessagePreview: string
  lastMessageSenderName?: string | undefined
  unreadCount: number
  /** Milliseconds, 0 without a mute. */
  mutedUntil: number
  isPinned: boolean
  type?: string | undefined
  createdBy?: string | undefined
  metadata?: unknown
  leftAt?: Date
  /** When a left chat is erased. */
  purgeAt?: Date
  isSystem?: boolean | undefined
  isStickerPack: boolean
  encryptionMode?: EncryptionMode | undefined
  inviteMode?: InviteMode | undefined
  /** DID of the other person in a direct chat. */
  peer?: string
  assemblyMissing?: string
  exchange?: 'pool_missing'
  retention?: RetentionRule
  classHint?: ClassHint | undefined
  /** False when the chat promised to have none. */
  readReceipts?: false
  reactions?: false
  /** Whether a left chat can be returned to. */
  returnable?: boolean
  // Only a node says these.
  classKnown?: boolean
  /** Microseconds. */
  readAt?: number
}

/** What the chat list shows of the newest message. */
export interface LastMessage {
  id?: string
  kind?: string
  ts?: number
  authorId?: string
  author?: string
  text?: string
  format?: MessageFormat | undefined
  system?: string
  title?: string
  picture?: string
  targetId?: string
  targetName?: string
  files?: readonly {
    name?: string
    mime?: string
    size?: number
    duration?: number
    waveform?: number
    info?: readonly unknown[]
  }[]
  sticker?: true
  forwarded?: true
  undecrypted?: true
  call?: { event?: string; duration?: number; missed?: boolean }
}

/** Why a timeline shows nothing older. */
export type OlderEdge = 'not-materialized' | 'not-fetched' | 'retention' | 'end'

export interface TimelineRow extends MessageView {
  /** Older than the chat itself. */
  tsUntrusted?: true
}

export interface TimelineValue {
  chatId: string
  /** Oldest first. */
  messages: TimelineRow[]
  hasOlder: boolean
  hasNewer: boolean
  olderEdge?: OlderEdge
  /** As it was asked with. */
  win?: number
  // Only a node says these.
  unreadable?: number
  filling?: true
  filledEvents?: number
  totalEvents?: number
  files?: FileEntry[]
}

export interface MembersValue extends KeyRotationFields {
  chatId: string
  active: MemberEntry[]
  former: MemberEntry[]
  loaded: boolean
}

export interface KeyRotationFields {
  keyRotation?: 'due' | 'pending-admin'
  keyRotationCause?: string
  /** DID. */
  keyRotationCauseTarget?: string
  keyRotationReason?: string
}

export interface MemberEntry {
  /** Whether the own identity may remove them. */
  canRemove?: true
  did: string
  name?: string
  avatarId: string
  hotPublicKey: string
  coldPublicKey?: string | undefined
  mailboxPublicKey?: string | undefined
  avatarImage?: string | undefined
  avatarImageFile?: string | undefined
  language?: string | undefined
  mutedUntil?: number | undefined
  inviterDid?: string | undefined
  joinedAt: Date
  isCreator: boolean
  roles?: readonly string[]
  leftAt?: Date | undefined
  leftReason?: 'left' | 'removed' | undefined
  removedBy?: string | undefined
}

/** One stay of a member. */
export interface PeriodEntry {
  did: string
  name: string
  from: Date
  to?: Date
  invitedBy?: string
  leftReason?: 'left' | 'removed'
  removedBy?: string
  isCreator: boolean
}

export interface FileEntry {
  id: string
  chatId: string
  name: string
  mime: string
  size: number
  state: 'complete' | 'partial' | 'announced'
  chunksHave: number
  chunksTotal: number
  hash?: string
  downloading?: true
  /** Why its download waits. */
  stalled?: string | undefined
  /** Why it was not fetched by itself. */
  autoSkip?: 'age' | 'size'
  error?: string | undefined
  deleted: boolean
  author?: { id: string }
  holders?: FileHolder[]
  role?: string | undefined
  partOf?: string | undefined
  info?: readonly InfoBlock[]
  title?: string
  artist?: string
  /** Seconds. */
  duration?: number
  width?: number
  height?: number
  waveform?: readonly number[]
  coverId?: string
  thumbId?: string
  createdAt: Date
}

export interface FileHolder {
  id: string
  device?: string
  claimed: number
}

export interface SendingEntry {
  id: string
  chatId: string
  name: string
  size: number
  phase: string
  bytesSealed: number
  error?: string | undefined
}

export interface ReactionEntry {
  messageId: string
  emoji: string
  senderDid: string
  senderName: string
  createdAt: Date
}

export interface ReceiptEntry {
  messageId: string
  senderDid: string
  senderName: string
  readAt: Date
}

export interface PresenceEntry {
  /** DID. */
  id: string
  state: 'here' | 'away' | 'unknown'
  via?: 'chat' | 'relay'
  /** Milliseconds. */
  lastHeard?: number
}

export interface Named {
  id: string
  name: string
}

export interface CollectionEntry {
  owner: Named
  name: string
  exists: boolean
  mayWrite: boolean
  title?: string
  description?: CollectionDescription
}

export interface CollectionPlace extends InChat {
  /** DID. */
  owner: string
  name: string
}

export interface CollectionValue {
  chatId: string
  owner: string
  name: string
  values: CollectionRecord[]
}

export interface CollectionRecord {
  key: string
  pointer?: RecordPointer | undefined
  state: unknown
  /** Microseconds. */
  ts: number
  author: Named
}

export interface PlaylistEntry {
  chat: string
  chatTitle: string
  owner: Named
  name: string
  title: string
  tracks: number
  /** Microseconds. */
  updatedAt: number
  mayWrite: boolean
  /** It lies in the account's own storage. */
  personal?: true
  /** File id. */
  firstTrack?: string
  cover?: string
}

export interface ProfileValue {
  self: ProfileSelf | null
  syncEnabled: boolean
  storageChat?: string
  card?: PeerCard
  /** Only from a node. */
  importIncomplete?: true
}

export type RelayState = 'online' | 'connecting' | 'failed' | 'offline'

export interface ConnectionValue {
  online: boolean
  relays: { url: string; state: RelayState; pools: string[]; refused?: string[]; error?: string }[]
  guard?: GuardValue
  // Only a node says these.
  health?: 'ok' | 'busy'
  node?: { version: string }
}

/** Who receives for this device. */
export interface GuardValue {
  state: 'guarded' | 'direct' | 'offline'
  reason?: 'silent' | 'none' | 'chosen'
  keeper?: string
  answered?: number
  background?: Exclude<GuardMode, 'off'>
  duty?: { vault: string; forwarded: number; pushed: number; asked?: number }
}

interface QueueDepth {
  queued: number
  peak: number
}

export interface DiagnosticsValue {
  receive: {
    queued?: number
    blob?: QueueDepth
    lanes?: (InChat & { queued: number })[]
    calls?: QueueDepth
    ephemeral?: QueueDepth
    files?: QueueDepth
    misc?: { queued: number }
    load?: { share: number; overloaded: boolean }
  }
  history: { inFlight?: number; deferred?: number }
  guard?: { silenced: number }
  wakeups?: {
    name: string
    period: number
    total: number
    minute: number
    reason?: string
    last?: number
  }[]
  chores?: {
    wipeFailed?: number
    retireFailed?: number
    lastWipeError?: string
    lastWipeAt?: number
  }
}

export interface RouteValue extends InChat {
  /** Addresses of relays, as in `pending`. */
  serving: string[]
  pending: string[]
  /** Why there is none. */
  reason?: 'no-server' | 'no-pool'
}

export interface PoolEntry {
  id: string
  slug: string
  name: string
  serverUrl: string
  kind: 'vault' | 'regular'
  icon?: string
  color?: string
  origin?: 'config' | 'user'
  createdAt?: Date
}

export type CallPhase = 'idle' | 'ringing-out' | 'ringing-in' | 'answering' | 'active' | 'elsewhere'

export interface CallValue {
  chatId: string
  phase: CallPhase
  /** Milliseconds. */
  startedAt?: number | undefined
  joinable: boolean
  live?: boolean | undefined
  callerDid?: string | undefined
  callerName?: string | undefined
  answering?: { since: number; waitingFor: 'mic' | 'mesh' } | undefined
  muted: boolean
  listenOnly?: true
  participants: {
    did: string
    state: string
    self: boolean
    muted?: true
    listenOnly?: true
  }[]
  unavailable?: string | undefined
}

export interface KnockEntry {
  id: string
  from: Named
  text?: string
  chatName?: string
  refusal?: string
  /** ISO time. */
  at: string
}

export interface SpaceValue {
  usedBytes: number
  /** Nothing is counted here. */
  unknown?: true
  sharedBytes?: number
  files?: number
  categories?: Record<'photos' | 'videos' | 'audio' | 'files', number>
  chats?: (InChat & { bytes: number; sharedBytes: number })[]
  // Only a node says these.
  budgetBytes?: number
  chunks?: number
  freeBytes?: number
  recoverableBytes?: number
  onlyHereBytes?: number
}

/** Microseconds, and who or what is blocked. */
export interface BlockedEntry {
  ts: number
  chat?: string
  did?: string
}

export interface FolderEntry extends InChat {
  id: string
  path: string
  label: string
  enabled: boolean
  direction: FolderDirection
  serveMode: string
  state: string
  createdAt: number
  totals: Record<'uploaded' | 'downloaded' | 'failed' | 'blocked' | 'skipped', number>
  recentRejections: { name: string; reason: string; side: string; at: number }[]
  lastRunAt?: number
  serveRefusal?: string
  rulesToChat?: FolderRules
  rulesToFolder?: FolderRules
}

export interface DownloadEntry extends OfFile {
  name: string
  size: number
  attempts: number
  chunksHave: number
  chunksTotal: number
  kind: string
  state: string
  reason?: string
  /** Milliseconds. */
  retryAt?: number
}

interface QueueEntry extends OfFile {
  name: string
  mime: string
  ready: boolean
}

export interface QueueValue {
  state: 'playing' | 'idle'
  upcoming: QueueEntry[]
  source?: QueueSource
  mode?: QueueMode
  current?: QueueEntry
}
