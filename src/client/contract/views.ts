import type { NodeFolderLink } from '@/folder-sync/node/link-from-node'
import type { PeerCard } from '@/protocol/contact/cards'
import type {
  EncryptionMode,
  InfoBlock,
  InviteMode,
  MessageFormat,
  MessageView,
} from '@/protocol/types'
import type { ClassHint, FieldClock, LateMessage, RetentionRule } from '@/storage/schema'
import type {
  CollectionDescription,
  GuardMode,
  ChatRef,
  EmptyObject,
  ChatFileRef,
  ProfileSelf,
  PlayQueueMode,
  QueueSource,
  RecordPointer,
} from './commands'

export type { NodeFolderLink }

/** Maps each view to `[params, value]`. */
export interface Views {
  chats: [EmptyObject, ChatRow[]]
  timeline: [TimelineWindow & { limit: number; win?: number }, TimelineValue]
  members: [ChatRef, MembersValue]
  periods: [ChatRef, { chatId: string; periods: PeriodEntry[]; loaded: boolean }]
  files: [ChatRef & { includeParts?: boolean }, { chatId: string; files: FileEntry[] }]
  sending: [ChatRef, { chatId: string; sending: SendingEntry[] }]
  /** If `limit` is given, includes only the reactions to messages in that window. */
  reactions: [TimelineWindow, { chatId: string; reactions: ReactionEntry[] }]
  receipts: [TimelineWindow, { chatId: string; receipts: ReceiptEntry[] }]
  presence: [ChatRef, { chatId: string; presence: PresenceEntry[] }]
  collections: [ChatRef, { chatId: string; collections: CollectionEntry[] }]
  collection: [CollectionRef, CollectionValue]
  playlists: [EmptyObject, { playlists: PlaylistEntry[] }]
  profile: [EmptyObject, ProfileValue]
  connection: [EmptyObject, ConnectionValue]
  diagnostics: [EmptyObject, DiagnosticsValue]
  route: [ChatRef, RouteValue]
  pools: [EmptyObject, { pools: PoolEntry[] }]
  call: [ChatRef, CallValue]
  knocks: [EmptyObject, { knocks: KnockEntry[] }]
  space: [EmptyObject, SpaceValue]
  blocked: [EmptyObject, { blocked: BlockedEntry[] }]

  // The remaining views are served only by a local node.
  activity: [ChatRef, { chatId: string; busy: { did: string; name: string; kind: string }[] }]
  folders: [EmptyObject, { folders: NodeFolderLink[] }]
  keepers: [EmptyObject, { keepers: { id: string; name?: string; chat?: string }[] }]
  downloads: [EmptyObject, { downloads: DownloadEntry[] }]
  queue: [EmptyObject, QueueValue]
}

/** Selects a range of messages: the newest ones, or those around a given message or time. */
export interface TimelineWindow extends ChatRef {
  limit?: number | undefined
  /** Id of the message to centre the window on. */
  around?: string | undefined
  /** Time to centre the window on, in microseconds. */
  aroundTs?: number | undefined
}

/** One row of the chat list. */
export interface ChatRow {
  id: string
  /** Alias of `id`. */
  chatId: string
  title: string
  /** Alias of `title`. */
  name: string
  createdAt?: Date | undefined
  avatar?: string | undefined
  /** An empty id means that the picture was removed. */
  pictureFile?: string
  avatarClock?: FieldClock
  pictureFileClock?: FieldClock
  lastActivity?: Date
  lastMessageId?: string | undefined
  lastMessage?: LastMessage
  lastMessagePreview: string
  lastMessageSenderId?: string | undefined
  lastMessageSenderName?: string | undefined
  unreadCount: number
  /** When the mute ends, in milliseconds; 0 if the chat is not muted. */
  mutedUntil: number
  isPinned: boolean
  type?: string | undefined
  createdBy?: string | undefined
  /** The DID of the member who made the link that the user joined with last. */
  inviterDid?: string | undefined
  /** When that link was made, in milliseconds. Never set by a local node. */
  linkMadeAt?: number | undefined
  /** Whether that link is open to anybody, and so worthless while the chat is closed. Never set by a local node. */
  isLinkOpen?: boolean | undefined
  metadata?: unknown
  leftAt?: Date
  /** Set if another member has removed the user from the chat. */
  isRemoved?: true
  /** Set in a channel in which the user may not write. Never set by a local node. */
  isReadOnly?: true
  /** When a chat that the user has left will be erased from the device. */
  purgeAt?: Date
  /** Set once the messages of a chat that the user has left have been erased. Its row stays for weeks. */
  isErased?: true
  isSystem?: boolean | undefined
  isStickerPack: boolean
  encryptionMode?: EncryptionMode | undefined
  inviteMode?: InviteMode | undefined
  /** DID of the other participant in a direct chat. */
  peer?: string
  /**
   * Set on a direct chat in which nobody has written, if the user has another one with the same person: the id
   * of that one. No list shows the duplicate. Never set by a local node.
   */
  duplicateOf?: string
  assemblyMissing?: string
  /**
   * Set until the messages of a chat from an account file begin to arrive. Like `awaitsMessages`, also set
   * later if the last message was written on this device and older ones may be missing.
   */
  isRestoring?: true
  /**
   * Set on a direct chat that the user has accepted or restored on this device, until messages of the other
   * person arrive. Whether that person has joined may not be known yet either. Also set on a group or channel in
   * which the user has no seat yet, until messages arrive.
   */
  awaitsMessages?: true
  /**
   * When the chat was restored on this device from a copy of the account, or up to when a retention rule that
   * has ended erased it (ms). Set while messages from before that may still be missing.
   */
  restoredAt?: number
  /** Until when (ms) messages are known to have been written before `restoredAt`. */
  activeUntil?: number
  exchange?: 'pool_missing'
  retention?: RetentionRule
  classHint?: ClassHint | undefined
  /** Set to false if the chat was created with this feature turned off. */
  readReceipts?: false
  reactions?: false
  /** Whether the user can rejoin the chat after having left it. */
  returnable?: boolean
  // The remaining fields are set only by a local node.
  classKnown?: boolean
  /** The read position, in microseconds. */
  readAt?: number
  /** Unread messages before the read position. They arrived after later ones had been read. */
  late?: readonly LateMessage[]
}

/** Summary of a chat's newest message, for the chat list. */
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

/** The reason why a timeline has no older messages to show. */
export type OlderEdge = 'not-materialized' | 'not-fetched' | 'retention' | 'end'

export interface TimelineRow extends MessageView {
  /** Set if the message's timestamp is earlier than the creation of the chat. */
  tsUntrusted?: true
  /** Set on the user's own join until the members have accepted it. */
  unaccepted?: true
  /** Set on a join of somebody who was in the chat already. */
  repeated?: true
}

export interface TimelineValue {
  chatId: string
  /** Sorted oldest first. */
  messages: TimelineRow[]
  hasOlder: boolean
  hasNewer: boolean
  /**
   * Call events from before and after `messages`. With them, a call that is only partly among `messages` shows
   * the same as ever. A local node does not give them.
   */
  callsBeyond?: TimelineRow[]
  olderEdge?: OlderEdge
  /** Echoes the `win` parameter of the watch. */
  win?: number
  // The remaining fields are set only by a local node.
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
  /** DID of the member whose change caused the rotation. */
  keyRotationCauseTarget?: string
  keyRotationReason?: string
}

export interface MemberEntry {
  /** Whether the user is allowed to remove this member. */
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

/** One continuous period of a person's membership in a chat. */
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
  /** The reason why the download is waiting. */
  stalled?: string | undefined
  /** The reason why the file was not downloaded automatically. */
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
  /** In seconds. */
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
  /** The member's DID. */
  id: string
  state: 'here' | 'away' | 'unknown'
  via?: 'chat' | 'relay'
  /** When the member was last seen, in milliseconds. */
  lastHeard?: number
}

export interface NamedPerson {
  id: string
  name: string
}

export interface CollectionEntry {
  owner: NamedPerson
  name: string
  exists: boolean
  mayWrite: boolean
  title?: string
  description?: CollectionDescription
}

export interface CollectionRef extends ChatRef {
  /** The owner's DID. */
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
  /** In microseconds. */
  ts: number
  author: NamedPerson
}

export interface PlaylistEntry {
  chat: string
  chatTitle: string
  owner: NamedPerson
  name: string
  title: string
  tracks: number
  /** In microseconds. */
  updatedAt: number
  mayWrite: boolean
  /** Set if the playlist is kept in the account's storage chat. */
  personal?: true
  /** File id of the first track. */
  firstTrack?: string
  cover?: string
}

export interface ProfileValue {
  self: ProfileSelf | null
  syncEnabled: boolean
  storageChat?: string
  card?: PeerCard
  /** Set only by a local node. */
  importIncomplete?: true
}

export type RelayState = 'online' | 'connecting' | 'failed' | 'offline'

export interface ConnectionValue {
  online: boolean
  relays: { url: string; state: RelayState; pools: string[]; refused?: string[]; error?: string }[]
  guard?: GuardValue
  // The remaining fields are set only by a local node.
  health?: 'ok' | 'busy'
  node?: { version: string }
}

/** How this device receives messages: directly, or through a keeper that watches on its behalf. */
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
    lanes?: (ChatRef & { queued: number })[]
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

export interface RouteValue extends ChatRef {
  /** URLs of the relays that serve the chat. `pending` holds relay URLs too. */
  serving: string[]
  pending: string[]
  /** The reason why both lists are empty. */
  reason?: 'no-server' | 'no-pool'
  /** Set if the clocks of this device and of the chat's relay are more than a day apart. */
  clocksDiffer?: true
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
  /** In milliseconds. */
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
  from: NamedPerson
  text?: string
  chatName?: string
  refusal?: string
  /** ISO 8601 timestamp. */
  at: string
}

type UsageByKind = Record<`${'photo' | 'video' | 'audio' | 'file'}${'Count' | 'Bytes'}`, number>

export interface SpaceValue {
  usedBytes: number
  /** Set if storage usage could not be measured. */
  unknown?: true
  sharedBytes?: number
  files?: number
  categories?: Record<'photos' | 'videos' | 'audio' | 'files', number>
  /** A local node gives no `kinds`. */
  chats?: (ChatRef & { bytes: number; sharedBytes: number; kinds?: UsageByKind })[]
  // The remaining fields are set only by a local node.
  budgetBytes?: number
  chunks?: number
  freeBytes?: number
  recoverableBytes?: number
  onlyHereBytes?: number
}

/** A blocked chat or person. `ts` is the time of blocking, in microseconds. */
export interface BlockedEntry {
  ts: number
  chat?: string
  did?: string
  /** The name that the chat had. */
  name?: string
}

export interface DownloadEntry extends ChatFileRef {
  name: string
  size: number
  attempts: number
  chunksHave: number
  chunksTotal: number
  kind: string
  state: string
  reason?: string
  /** In milliseconds. */
  retryAt?: number
}

interface QueueEntry extends ChatFileRef {
  name: string
  mime: string
  ready: boolean
}

export interface QueueValue {
  state: 'playing' | 'idle'
  upcoming: QueueEntry[]
  source?: QueueSource
  mode?: PlayQueueMode
  current?: QueueEntry
}
