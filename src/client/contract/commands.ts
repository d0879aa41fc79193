import type { PoolHints } from '@/invites/link'
import type { PeerCard } from '@/protocol/contact/cards'
import type { CollectionDescription, RecordPointer } from '@/protocol/events/collection-events'
import type {
  ChatType,
  EncryptionMode,
  InfoBlock,
  InviteMode,
  MessageFormat,
} from '@/protocol/types'
import type { WireSearchResult, SearchCommand } from '@/search/contract'
import type { FolderDirection, FolderRules, FolderServeMode, RetentionRule } from '@/storage/schema'

export type EmptyObject = Record<string, never>
export interface ChatRef {
  chat: string
}
export interface MessageRef extends ChatRef {
  message: string
}
export interface ChatFileRef extends ChatRef {
  file: string
}

/** Maps each command to `[params, result]`. Optional result fields are set only by a local node. */
export interface Commands {
  // Messages
  send: [
    ChatRef & { text: string; replyTo?: string; quote?: string; format?: MessageFormat },
    { messageId: string },
  ]
  'message.edit': [MessageRef & { text: string; format?: MessageFormat }, { messageId?: string }]
  'message.delete': [MessageRef, { messageId?: string }]
  /** `to` is the id of the target chat. */
  'message.forward': [MessageRef & { to: string }, { messageId: string }]
  'reaction.add': [MessageRef & { emoji: string }, { messageId?: string; emoji?: string }]
  'reaction.remove': [MessageRef & { emoji: string }, { messageId?: string; emoji?: string }]
  'receipt.send': [ChatRef & { messages: readonly string[] }, { messages?: number }]
  'activity.announce': [ChatRef & { kind: string; on: boolean }, { kind?: string; on?: boolean }]

  // Chat state. Event times are in microseconds.
  /**
   * With `lateRead`, messages stay unread that have arrived after later ones had been read, except for
   * these.
   */
  'chat.read': [ChatRef & { until: number; lateRead?: readonly string[] }, { readAt: number }]
  'chat.pin': [ChatRef & { pinned: boolean }, { isPinned: boolean }]
  /** `until` is a time in milliseconds; 0 unmutes the chat. */
  'chat.mute': [ChatRef & { until: number }, { mutedUntil: number }]
  'chat.meta': [ChatRef & { title?: string; avatar?: string; pictureFile?: string }, EmptyObject]
  'chat.access': [ChatRef & { invite: InviteMode }, { invite: InviteMode }]
  'chat.key.rotate': [ChatRef & { reason?: string }, { version: number }]
  'chat.retention': [ChatRef & RetentionRule & { clear?: boolean }, RetentionRule]
  'chat.leave': [ChatRef, EmptyObject]
  'chat.return': [ChatRef, EmptyObject]
  'chat.purge': [ChatRef, EmptyObject]
  /** Turns logged events older than `before` (by default the newest ones) into timeline rows. */
  'timeline.materialize': [ChatRef & { before?: string; limit: number }, { rows: number }]
  'history.fetch': [ChatRef, { asked: boolean }]

  // Chats and members
  'chat.create': [NewChat, { chatId: string }]
  'chat.join': [JoinByLink | JoinByAnnouncement, { chatId: string }]
  'invite.create': [
    ChatRef & {
      password?: string
      /** DID of the only person who may use the invite. */
      personalFor?: string
      personalName?: string
      expiresInHours?: number
      /** How the chat's pool appears to a recipient who does not have it yet. */
      poolHints?: PoolHints
      confirmed?: boolean
    },
    { url: string },
  ]
  'invite.describe': [{ link: string; password?: string; asAvatarDid?: string }, InviteDescription]
  'member.grant': [
    ChatRef & { did: string; role?: string; name?: string },
    ChatRef & { did: string; role: string },
  ]
  'member.remove': [ChatRef & { did: string }, ChatRef & { did: string }]
  'keeper.invite': [ChatRef & { keeper: string; confirmed?: boolean }, EmptyObject]
  'buddy.request': [EmptyObject, ChatRef]
  'block.add': [BlockTarget, EmptyObject]
  'block.remove': [BlockTarget, EmptyObject]
  'knock.send': [
    {
      to: string
      chat?: string
      name?: string
      text?: string
      confirmed?: boolean
      card?: PeerCard
    },
    ChatRef,
  ]
  'knock.accept': [{ id: string }, ChatRef]
  'knock.decline': [{ id: string }, EmptyObject]

  // Search and space
  'search.messages': [SearchCommand, WireSearchResult]
  'space.clear': [SpaceScope, { freedBytes: number }]
  'space.reclaim': [
    { bytes: number; includeOnlyHere?: boolean },
    { freedBytes: number; shortBytes: number },
  ]

  // Files
  'file.send': [FilesToSend, { fileIds: string[] }]
  'file.message': [ChatFileRef, { messageId: string }]
  'file.info': [ChatFileRef & { info: readonly InfoBlock[] }, { fileId: string }]
  'file.delete': [ChatFileRef, { fileId: string }]
  /** `stalled` is the reason why the download is waiting. */
  'file.download': [ChatFileRef, { file?: string; stalled?: string }]
  'file.sendInPlace': [
    ChatRef & { path: string; name?: string; mime?: string; link?: string; media?: FileMedia },
    { fileId: string },
  ]
  'file.hashAt': [{ path: string }, { hash: string }]
  'media.describeAt': [{ path?: string; chat?: string; file?: string }, MediaDescription]
  'file.open': [ChatFileRef, ByteTicket]
  'upload.begin': [{ name: string; mime: string; size: number }, ByteTicket & { id: string }]

  // Device settings, linked folders and the play queue
  'autodownload.set': [AutoDownload, EmptyObject]
  'device.front': [{ on: boolean }, EmptyObject]
  'guard.background': [{ mode: GuardMode }, { mode: GuardMode }]
  'folder.link': [
    ChatRef & { path: string; sendSince?: number } & FolderChoices,
    { link: { id: string } },
  ]
  'folder.update': [{ link: string; enabled?: boolean } & FolderChoices, { link: { id: string } }]
  'folder.unlink': [{ link: string }, EmptyObject]
  'folder.run': [{ link?: string }, EmptyObject]
  'queue.start': [{ source: QueueSource; from: ChatFileRef; mode: PlayQueueMode }, EmptyObject]
  'queue.next': [{ after: ChatFileRef; mode?: PlayQueueMode }, EmptyObject]
  'queue.at': [{ current: ChatFileRef }, EmptyObject]
  'queue.mode': [{ mode: PlayQueueMode }, EmptyObject]
  'queue.stop': [EmptyObject, EmptyObject]

  // Collections and pools
  'collection.declare': [
    ChatRef & {
      owner?: string
      name: string
      title?: string
      description?: CollectionDescription
      delete?: boolean
    },
    { declarationId: string },
  ]
  /** Removes the value if both `pointer` and `state` are omitted. */
  'collection.write': [
    ChatRef & {
      owner?: string
      name: string
      key: string
      pointer?: RecordPointer
      state?: Record<string, unknown>
      /** Sends the record immediately. */
      now?: boolean
      /** When the value was set (µs), if that was earlier. Only the page's own engine uses it. */
      setAt?: number
    },
    { recordId: string },
  ]
  'pool.add': [
    Required<Pick<PoolFields, RequiredPoolField>> & Omit<PoolFields, RequiredPoolField>,
    PoolRef,
  ]
  'pool.update': [PoolRef & PoolFields, PoolRef]
  'pool.remove': [PoolRef, PoolRef]
  'pool.key': [PoolRef, { key: string }]

  // Calls
  'call.start': [ChatRef, EmptyObject]
  /** With `recv`, joins the call in listen-only mode. */
  'call.accept': [ChatRef & { recv?: boolean }, EmptyObject]
  'call.decline': [ChatRef, EmptyObject]
  'call.leave': [ChatRef, EmptyObject]
  'call.mute': [ChatRef & { on: boolean }, EmptyObject]

  // Identity and account
  'profile.create': [{ name: string; lang?: string }, { self: ProfileSelf }]
  /** `image` is a base64 JPEG without a `data:` prefix; an empty string removes the picture. */
  'profile.image': [{ image: string }, { self: ProfileSelf }]
  'profile.lang': [{ lang: string }, { self: ProfileSelf }]
  'profile.name': [{ name: string }, { self: ProfileSelf }]
  'profile.key.rotate': [EmptyObject, KeyRotationReport]
  'sync.set': [{ on: boolean }, { on: boolean }]
  'account.export': [{ password: string; avatar?: string; vaultPassword?: string }, ExportedAccount]
  'account.import': [{ file: string; password: string }, ImportedAccount]

  // The page journal. `since` is a time in milliseconds.
  'log.note': [{ line: string }, EmptyObject]
  'log.measure': [
    { since?: number },
    { bytes: number; lines: number; limit: number; since: number },
  ]
  'log.send': [
    ChatRef & { since?: number },
    { file: string; bytes: number; lines: number; name: string },
  ]
}

export interface NewChat {
  name: string
  type?: ChatType
  poolSlug: string
  encryptionMode?: EncryptionMode
  /** Required by the in-page client when `encryptionMode` is "basic". */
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

/** Joins a chat through a message that announced it, instead of an invite link. */
export interface JoinByAnnouncement extends ChatRef {
  from: MessageRef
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

/** Exactly one of the two fields must be set. */
export interface BlockTarget {
  chat?: string
  did?: string
}

/** What to clear. Exactly one of the three fields must be set. */
export interface SpaceScope {
  all?: boolean
  chat?: string
  kind?: string
}

export interface FilesToSend extends ChatRef {
  text?: string
  /** The format of the text. A local node takes only plain text. */
  format?: MessageFormat
  attachments: readonly ContractAttachment[]
  artwork?: Pick<ContractAttachment, 'bytes' | 'name' | 'mime'> & { size?: number }
  title?: string
  artist?: string
  /** The tags that the user has entered, by field. They override `title` and `artist`. */
  edits?: Record<string, string>
  voice?: { dur: number; wf: readonly number[] }
  note?: { dur: number; shape: string; path: string }
  media?: FileMedia
  // The remaining fields are accepted only by a local node.
  artworkSize?: { width: number; height: number }
  sticker?: { pack: string; id: string; format?: string }
}

/** One attachment of the "file.send" command. */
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
  /** Bytes previously uploaded to the node. */
  | { kind: 'staged'; id: string }
  /** A file that the node already stores for a chat. */
  | ({ kind: 'held' } & ChatFileRef)

/**
 * Marks an attachment as part of another: one in the same command (`ofIndex`), or a file sent
 * earlier (`of`).
 */
export type AttachmentPart = ({ ofIndex: number } | { of: string }) & {
  role?: string
  lang?: string
}

/** Media metadata that the sender already has for a file. */
export interface FileMedia {
  /** In seconds. */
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
  cover?: string
  width?: number
  height?: number
  durationMs?: number
  tracks?: readonly Record<string, unknown>[]
}

/** A URL for downloading or uploading bytes, with the token that grants access to it. */
export interface ByteTicket {
  url: string
  token: string
  /** ISO 8601 timestamp. */
  expiresAt: string
}

interface AutoDownloadKindRule {
  enabled: boolean
  maxSize: number
  onWifi: boolean
  onCellular: boolean
}

interface AutoDownload {
  enabled: boolean
  photos: AutoDownloadKindRule
  videos: AutoDownloadKindRule
  audio: AutoDownloadKindRule
  files: AutoDownloadKindRule
  maxAgeDays?: number
}

export type GuardMode = 'temporary' | 'permanent' | 'off'

interface FolderChoices {
  label?: string
  direction?: FolderDirection
  serveMode?: FolderServeMode
  rulesToChat?: FolderRules
  rulesToFolder?: FolderRules
}

export type PlayQueueMode = 'down' | 'up' | 'one' | 'shuffle' | 'stop'
export type QueueSource =
  | ({ kind: 'chat' } & ChatRef)
  | ({ kind: 'playlist'; owner: string; name: string; shuffle?: boolean } & ChatRef)

export type { CollectionDescription, RecordPointer }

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

type RequiredPoolField = 'name' | 'slug' | 'serverUrl' | 'key'

/** The user's own profile. */
export interface ProfileSelf {
  /** The user's DID. */
  id: string
  name: string
  /** Base64 JPEG without a `data:` prefix. */
  image?: string
  lang?: string
  coldPublicKey?: string
}

export interface KeyRotationReport {
  published: string[]
  refused: (ChatRef & { reason: string })[]
}

export interface ExportedAccount {
  file: string
  /** The parts of the account that the file lacks. Missing if it is complete. */
  missing?: string[]
}

export interface ImportedAccount {
  did: string
  name: string
  /** The number of restored chats. */
  chats: number
  /** The number of identities that are new on this device. Missing if a local node did the import. */
  avatars?: number
  /** The number of parts of the file that could not be restored. */
  errors?: number
}
