import type { PeerCard } from '../../protocol/cards'
import type {
  ChatType,
  EncryptionMode,
  InfoBlock,
  InviteMode,
  MessageFormat,
  MessageView,
} from '../../protocol/types'
import type { SearchAnswer, SearchCommand } from '../../search/contract'
import type { ClassHint, RetentionRule } from '../../storage/schema'

/** How every screen reaches messaging, whoever answers: this page or a local node. */
export interface ContractClient {
  readonly contract: 'kiv-client/1'
  /** Never rejects: a refusal is an answer too. */
  command<Name extends CommandName>(
    name: Name,
    params: CommandParams[Name],
    options?: ContractOptions,
  ): Promise<CommandAnswer<CommandValues[Name]>>
  /**
   * Delivers the whole value of a view, now and after each change, some already before this returns.
   * Throws when the view has no source here, or a parameter is wrong.
   */
  watch<Name extends ViewName>(
    view: Name,
    params: ViewParams[Name],
    onValue: (value: ViewValues[Name]) => void,
    options?: WatchOptions,
  ): StopWatch
  supports(view: ViewName): boolean
  supportsViewOption(view: ViewName, option: string): boolean
  supportsOption(command: CommandName, option: string): boolean
}

/** The client of a local node, which says at its first contact what it can do. */
export interface NodeClient extends ContractClient {
  supportsCommand(name: CommandName): boolean
  /** Calls back once, at once when the node has already said what it can do. */
  onAnnounced(listener: () => void): StopWatch
  whenAnnounced(withinMs?: number): Promise<boolean>
  /** Hears of every new connection to the node. */
  onReopen(listener: () => void): StopWatch
  close(): void
  checkLink(withinMs?: number): Promise<'alive' | 'dead' | 'unknown'>
}

export type StopWatch = () => void

export interface ContractOptions {
  /** "auto" when no person asked for it. */
  origin?: 'user' | 'auto'
}

export interface WatchOptions extends ContractOptions {
  /** A new watch of the same name takes the place of this one. */
  as?: string
}

export type RefusalCode =
  | 'unsupported'
  | 'bad-params'
  | 'bad-image'
  | 'bad-file'
  | 'bad-password'
  | 'password-required'
  | 'not-found'
  | 'not-left'
  | 'key-rotated'
  | 'denied'
  | 'not-ready'
  | 'invite-foreign'
  | 'invite-expired'
  | 'rule-conflict'
  | 'identity-present'
  | 'timeout'
  | 'internal'
  // Only a node says these.
  | 'chat-left'
  | 'no-profile'
  | 'not-keeper'
  | 'no-management-chat'
  | 'no-access'
  | 'too-large'
  | 'sealed'

export interface Refusal {
  ok: false
  code: RefusalCode
  message: string
  /** With "identity-present": who lives on the device already. */
  present?: { id: string; name: string }
}

export type CommandAnswer<Value = unknown> = { ok: true; value: Value } | Refusal

/** Optional members may also be there without a value. */
type Open<Members> = {
  [Name in keyof Members]: undefined extends Members[Name]
    ? Members[Name] | undefined
    : Members[Name]
}

export type CommandName = keyof Commands
export type CommandParams = { [Name in CommandName]: Open<Commands[Name][0]> }
export type CommandValues = { [Name in CommandName]: Commands[Name][1] }

export type ViewName = keyof Views
export type ViewParams = { [Name in ViewName]: Open<Views[Name][0]> }
export type ViewValues = { [Name in ViewName]: Views[Name][1] }

type Nothing = Record<string, never>
interface InChat {
  chat: string
}
interface OfMessage extends InChat {
  message: string
}
interface OfFile extends InChat {
  file: string
}

// ── Commands ──

/** Parameters and value of each. Members of values that may be missing come only from a node. */
interface Commands {
  // Messages
  send: [
    InChat & { text: string; replyTo?: string; quote?: string; format?: MessageFormat },
    { messageId: string },
  ]
  'message.edit': [OfMessage & { text: string; format?: MessageFormat }, { messageId?: string }]
  'message.delete': [OfMessage, { messageId?: string }]
  /** `to` is the target chat. */
  'message.forward': [OfMessage & { to: string }, { messageId: string }]
  'reaction.add': [OfMessage & { emoji: string }, { messageId?: string; emoji?: string }]
  'reaction.remove': [OfMessage & { emoji: string }, { messageId?: string; emoji?: string }]
  'receipt.send': [InChat & { messages: readonly string[] }, { messages?: number }]
  'activity.announce': [InChat & { kind: string; on: boolean }, { kind?: string; on?: boolean }]

  // The state of a chat. Event times are microseconds.
  'chat.read': [InChat & { until: number }, { readAt: number }]
  'chat.pin': [InChat & { pinned: boolean }, { isPinned: boolean }]
  /** Milliseconds; 0 ends the mute. */
  'chat.mute': [InChat & { until: number }, { mutedUntil: number }]
  'chat.meta': [InChat & { title?: string; avatar?: string; pictureFile?: string }, Nothing]
  'chat.access': [InChat & { invite: InviteMode }, { invite: InviteMode }]
  'chat.key.rotate': [InChat & { reason?: string }, { version: number }]
  'chat.retention': [InChat & RetentionRule & { clear?: boolean }, RetentionRule]
  'chat.leave': [InChat, Nothing]
  'chat.return': [InChat, Nothing]
  'chat.purge': [InChat, Nothing]
  /** Shows logged messages before this one, or the newest. */
  'timeline.materialize': [InChat & { before?: string; limit: number }, { rows: number }]
  'history.fetch': [InChat, { asked: number }]

  // Chats and members
  'chat.create': [NewChat, { chatId: string }]
  'chat.join': [JoinByLink | JoinByAnnouncement, { chatId: string }]
  'invite.create': [
    InChat & {
      password?: string
      /** DID. */
      personalFor?: string
      personalName?: string
      expiresInHours?: number
      confirmed?: boolean
    },
    { url: string },
  ]
  'invite.describe': [{ link: string; password?: string; asAvatarDid?: string }, InviteDescription]
  'member.grant': [
    InChat & { did: string; role?: string; name?: string },
    InChat & { did: string; role: string },
  ]
  'member.remove': [InChat & { did: string }, InChat & { did: string }]
  'keeper.invite': [InChat & { keeper: string; confirmed?: boolean }, Nothing]
  'buddy.request': [Nothing, InChat]
  'block.add': [BlockTarget, Nothing]
  'block.remove': [BlockTarget, Nothing]
  'knock.send': [
    {
      to: string
      chat?: string
      name?: string
      text?: string
      confirmed?: boolean
      card?: PeerCard
    },
    InChat,
  ]
  'knock.accept': [{ id: string }, InChat]
  'knock.decline': [{ id: string }, Nothing]

  // Search and space
  'search.messages': [SearchCommand, SearchAnswer]
  'space.clear': [SpaceScope, { freedBytes: number }]
  'space.reclaim': [
    { bytes: number; includeOnlyHere?: boolean },
    { freedBytes: number; shortBytes: number },
  ]

  // Files
  'file.send': [FilesToSend, { fileIds: string[] }]
  'file.message': [OfFile, { messageId: string }]
  'file.info': [OfFile & { info: readonly InfoBlock[] }, { fileId: string }]
  'file.delete': [OfFile, { fileId: string }]
  /** `stalled` says why the download waits. */
  'file.download': [OfFile, { file?: string; stalled?: string }]
  'file.sendInPlace': [
    InChat & { path: string; name?: string; mime?: string; link?: string; media?: FileMedia },
    { fileId: string },
  ]
  'file.hashAt': [{ path: string }, { hash: string }]
  'media.describeAt': [{ path?: string; chat?: string; file?: string }, MediaDescription]
  'file.open': [OfFile, ByteTicket]
  'upload.begin': [{ name: string; mime: string; size: number }, ByteTicket & { id: string }]

  // The device, its folders and its play queue
  'autodownload.set': [AutoDownload, Nothing]
  'device.front': [{ on: boolean }, Nothing]
  'guard.background': [{ mode: GuardMode }, { mode: GuardMode }]
  'folder.link': [
    InChat & { path: string; sendSince?: number } & FolderChoices,
    { link: { id: string } },
  ]
  'folder.update': [{ link: string; enabled?: boolean } & FolderChoices, { link: { id: string } }]
  'folder.unlink': [{ link: string }, Nothing]
  'folder.run': [{ link?: string }, Nothing]
  'queue.start': [{ source: QueueSource; from: OfFile; mode: QueueMode }, Nothing]
  'queue.next': [{ after: OfFile; mode?: QueueMode }, Nothing]
  'queue.at': [{ current: OfFile }, Nothing]
  'queue.mode': [{ mode: QueueMode }, Nothing]
  'queue.stop': [Nothing, Nothing]

  // Collections and pools
  'collection.declare': [
    InChat & {
      owner?: string
      name: string
      title?: string
      description?: CollectionDescription
      delete?: boolean
    },
    { declarationId: string },
  ]
  /** Without a pointer and a state the value is removed. */
  'collection.write': [
    InChat & {
      owner?: string
      name: string
      key: string
      pointer?: RecordPointer
      state?: Record<string, unknown>
      /** Sends it at once. */
      now?: boolean
    },
    { recordId: string },
  ]
  'pool.add': [Required<Pick<PoolFields, PoolNeeds>> & Omit<PoolFields, PoolNeeds>, PoolRef]
  'pool.update': [PoolRef & PoolFields, PoolRef]
  'pool.remove': [PoolRef, PoolRef]
  'pool.key': [PoolRef, { key: string }]

  // Calls
  'call.start': [InChat, Nothing]
  /** `recv`: listen only. */
  'call.accept': [InChat & { recv?: boolean }, Nothing]
  'call.decline': [InChat, Nothing]
  'call.leave': [InChat, Nothing]
  'call.mute': [InChat & { on: boolean }, Nothing]

  // Identity and account
  'profile.create': [{ name: string; lang?: string }, { self: ProfileSelf }]
  /** A bare base64 JPEG; an empty text takes the picture away. */
  'profile.image': [{ image: string }, { self: ProfileSelf }]
  'profile.lang': [{ lang: string }, { self: ProfileSelf }]
  'profile.name': [{ name: string }, { self: ProfileSelf }]
  'profile.key.rotate': [Nothing, KeyRotationReport]
  'sync.set': [{ on: boolean }, { on: boolean }]
  'account.export': [
    { password: string; avatar?: string; vaultPassword?: string },
    { file: string },
  ]
  'account.import': [{ file: string; password: string }, ImportedAccount]

  // The journal. `since` is milliseconds.
  'log.note': [{ line: string }, Nothing]
  'log.measure': [
    { since?: number },
    { bytes: number; lines: number; limit: number; since: number },
  ]
  'log.send': [
    InChat & { since?: number },
    { file: string; bytes: number; lines: number; name: string },
  ]
}

export interface NewChat {
  name: string
  type?: ChatType
  poolSlug: string
  encryptionMode?: EncryptionMode
  /** The page needs it for "basic" encryption. */
  inviteMode?: InviteMode
  creatorAvatarId: string
  slug?: string
  avatar?: string
  targetDid?: string
  readReceipts?: boolean
  reactions?: boolean
}

export interface JoinByLink {
  link: string
  password?: string
  avatarId: string
}

/** By a message that announced the chat. */
export interface JoinByAnnouncement extends InChat {
  from: OfMessage
}

export interface InviteDescription {
  personal: boolean
  needsPassword: boolean
  carriesKeys: boolean
  chatId?: string
  chatName?: string
  inviterDid?: string
  chatType?: ChatType
  encryptionMode?: EncryptionMode
  expiresAt?: Date
}

/** One of the two. */
export interface BlockTarget {
  chat?: string
  did?: string
}

/** One of the three. */
export interface SpaceScope {
  all?: boolean
  chat?: string
  kind?: string
}

export interface FilesToSend extends InChat {
  text?: string
  attachments: readonly ContractAttachment[]
  artwork?: Pick<ContractAttachment, 'bytes' | 'name' | 'mime'> & { size?: number }
  title?: string
  artist?: string
  voice?: { dur: number; wf: readonly number[] }
  note?: { dur: number; shape: string; path: string }
  media?: FileMedia
  // Only a node takes these.
  artworkSize?: { width: number; height: number }
  sticker?: { pack: string; id: string; format?: string }
}

/** One file of "file.send". */
export interface ContractAttachment {
  name: string
  mime: string
  size: number
  bytes: AttachmentBytes
  part?: AttachmentPart
  media?: FileMedia
}

export type AttachmentBytes =
  | { kind: 'blob'; blob: Blob }
  | { kind: 'path'; path: string }
  /** Bytes that were uploaded to the node. */
  | { kind: 'staged'; id: string }
  /** A file that the node holds in a chat. */
  | ({ kind: 'held' } & OfFile)

/** The attachment belongs to another one of the same command, or to a file that was sent before. */
export type AttachmentPart = { ofIndex: number; role?: string } | { of: string; role?: string }

/** What the sender already knows of a file. */
export interface FileMedia {
  /** Seconds. */
  duration?: number
  width?: number
  height?: number
  waveform?: readonly number[]
  info?: readonly InfoBlock[]
  thumb?: { bytes: string; mime: string }
}

export interface MediaDescription {
  name: string
  mime: string
  size: number
  info?: readonly InfoBlock[]
  cover?: { bytes: string; mime: string }
  width?: number
  height?: number
  durationMs?: number
  tracks?: readonly Record<string, unknown>[]
}

/** Where bytes are fetched or brought, and the right to do so. */
export interface ByteTicket {
  url: string
  token: string
  /** ISO time. */
  expiresAt: string
}

interface AutoDownloadRule {
  enabled: boolean
  maxSize: number
  onWifi: boolean
  onCellular: boolean
}

interface AutoDownload {
  enabled: boolean
  photos: AutoDownloadRule
  videos: AutoDownloadRule
  audio: AutoDownloadRule
  files: AutoDownloadRule
  maxAgeDays: number
}

export type GuardMode = 'temporary' | 'permanent' | 'off'

export interface FolderRules {
  onlyKinds?: readonly string[]
  onlyExtensions?: readonly string[]
  exceptExtensions?: readonly string[]
  maxAgeDays?: number
  maxSizeBytes?: number
  blockExecutables?: boolean
}

interface FolderChoices {
  label?: string
  direction?: FolderDirection
  serveMode?: 'copy' | 'in-place'
  rulesToChat?: FolderRules
  rulesToFolder?: FolderRules
}

export type FolderDirection = 'both' | 'toChat' | 'toFolder'
export type QueueMode = 'down' | 'up' | 'one' | 'shuffle' | 'stop'
export type QueueSource =
  | ({ kind: 'chat' } & InChat)
  | ({ kind: 'playlist'; owner: string; name: string; shuffle?: boolean } & InChat)

/** The rules of a collection, as its declaration carries them. */
export interface CollectionDescription {
  r: string
  h: number
  p: number
  w: string
  ot: readonly string[]
  sk: string
}

/** What a record is about: the object's type, its id, and its chat when that is another one. */
export interface RecordPointer {
  y: string
  i: string
  c?: string
}

interface PoolRef {
  pool: string
}

interface PoolFields {
  name?: string
  slug?: string
  serverUrl?: string
  key?: string
  icon?: string
  color?: string
}

type PoolNeeds = 'name' | 'slug' | 'serverUrl' | 'key'

/** The own identity. */
export interface ProfileSelf {
  /** DID. */
  id: string
  name: string
  /** Bare base64 JPEG. */
  image?: string
  lang?: string
  coldPublicKey?: string
}

export interface KeyRotationReport {
  published: string[]
  refused: (InChat & { reason: string })[]
}

export interface ImportedAccount {
  did: string
  name: string
  chats: number
}

// ── Views ──

/** Parameters and value of each. */
interface Views {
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
  limit?: number
  /** Message id. */
  around?: string
  /** Microseconds. */
  aroundTs?: number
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
  format?: MessageFormat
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
