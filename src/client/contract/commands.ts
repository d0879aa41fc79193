import type { PeerCard } from '@/protocol/contact/cards'
import type {
  ChatType,
  EncryptionMode,
  InfoBlock,
  InviteMode,
  MessageFormat,
} from '@/protocol/types'
import type { SearchAnswer, SearchCommand } from '@/search/contract'
import type { RetentionRule } from '@/storage/schema'

export type Nothing = Record<string, never>
export interface InChat {
  chat: string
}
export interface OfMessage extends InChat {
  message: string
}
export interface OfFile extends InChat {
  file: string
}

/** Parameters and value of each. Members of values that may be missing come only from a node. */
export interface Commands {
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
