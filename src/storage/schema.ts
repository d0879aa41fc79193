import type {
  AvatarRow,
  ChatKeyRow,
  ColdKeyRow,
  ContactRow,
  HotKeyRow,
  KeyChatRow,
  PoolConfig,
  SeatRow,
} from '@/keys/rows'
import type { KnockMessage } from '@/protocol/contact/knocks'
import type {
  CollectionDeclaration,
  ParsedRecord,
  RecordPointer,
  RecordState,
} from '@/protocol/events/collection-events'
import type { StickerPackManifest } from '@/protocol/events/sticker-packs'
import type {
  ChatType,
  ClassFields,
  EncryptionMode,
  InfoBlock,
  InviteMode,
  MessageFormat,
  MessageView,
  StreamType,
} from '@/protocol/types'

export type { AvatarRow, ChatKeyRow, ColdKeyRow, ContactRow, HotKeyRow, PoolConfig, SeatRow }

export const DATABASE_NAME = 'ChatDB'
export const NEWEST_VERSION = 67

/** Dexie schema of every table in the newest version: the primary key, then the indexes. */
export const TABLE_LAYOUT = {
  chats: 'id, lastActivity, isArchived, participantAvatarId, createdBy, securityMode',
  users: 'id, isOnline',
  localUsers: 'id, deviceId, lastActiveAt, createdAt',
  avatars:
    'id, localUserId, name, isDefault, lastUsedAt, createdAt, did, coldKeyId, currentHotKeyId',
  chatParticipants: 'id, chatId, avatarId, [chatId+avatarId], role, isActive',
  chatAvatarBindings: 'id, chatId, localUserId, avatarId, [chatId+localUserId], lastUsedAt',
  chatIntroductions: 'id, chatId, avatarId, avatarDid, [chatId+avatarId], introducedAt, isActive',
  chatKeys:
    'id, chatId, version, [chatId+version], validFrom, validTo, createdAt, [chatId+keyType], keyType',
  invites: '++id, &code, createdAt, usedCount',
  contacts:
    'id, localUserId, avatarDid, [localUserId+avatarDid], group, addedAt, currentPublicKeyId',
  coldKeys: 'id, source, label, createdAt',
  hotKeys: 'id, avatarId, createdAt, validFrom, [avatarId+createdAt]',
  vectorClocks: 'id, updatedAt',
  chunks:
    'id, chatId, date, status, [chatId+date], [chatId+status], streamType, [chatId+streamType], [chatId+streamType+date]',
  chunkConfirmations: 'id, chunkId, participantDid, [chunkId+participantDid]',
  pools: 'id, slug, name, serverUrl, createdAt, lastConnectedAt',
  poolSettings: 'id, localUserId, [id+localUserId]',
  messagesView:
    'id, chatId, [chatId+createdAt], type, *terms, [chatId+pos], [chatId+type], sending, *fileRefs',
  rawEvents:
    'id, chatId, streamType, [chatId+wallClockTime], [chatId+timestamp], [chatId+pending], [chatId+streamType], [chatId+streamType+wallClockTime], pending, targetMessageId, [chatId+pending+timestamp]',
  arrivals: '++id, chatId',
  chatRoles: 'id, chatId, roleCode, [chatId+roleCode], createdAt, deleted',
  suspiciousEvents: 'id, chatId, eventType, senderDid, receivedAt, [chatId+eventType]',
  chunkCache:
    'id, chatId, streamType, date, [chatId+streamType], [chatId+streamType+date], [chatId+updatedAt]',
  fileMetadata: 'id, chatId, senderDid, createdAt, [chatId+createdAt], partOf, hash, *terms',
  fileBlobs: 'hash, createdAt',
  chunkChats: 'hash',
  looseChunks: 'id',
  buddyBots: 'id, name, buddyDid, autoInvite, createdAt',
  reactionsView: 'id, chatId, messageId, [chatId+messageId]',
  avatarImages: 'id, avatarId, createdAt',
  readReceiptsView: 'id, chatId, [chatId+messageId]',
  stickerPacks: 'packChatId, creatorDid, installedAt',
  chatFolders: 'id, order, isSystem, systemType',
  cachedPeers: 'serverId',
  readCursors: 'id, chatId, [chatId+avatarDid]',
  themes: 'key, origin, updatedAt',
  mediaPositions: 'fileId, updatedAt',
  folderSyncLinks: 'id, chatId',
  folderSyncItems: '++id, linkId, [linkId+hash], [linkId+key]',
  knocks: 'id, mailboxChatId, senderDid, status, receivedAt',
  vaultFiles: 'fileId, usedAt, hash',
  messageSearch: 'id, chatId, [chatId+ts]',
  searchMeta: 'key',
  collectionRecords:
    'id, chatId, [chatId+owner+name], [chatId+owner+name+chunk], [chatId+owner+name+key]',
  collectionValues: 'id, chatId, [chatId+owner+name]',
  collectionDeclarations: 'id, chatId, [chatId+owner+name]',
  collectionPending: 'id, chatId, [chatId+owner+name]',
  poolAudit: '++id, poolId, slug, at',
  ringtoneCache: 'fileId',
  forgottenPools: 'id, slug, at',
} as const

export type TableName = keyof typeof TABLE_LAYOUT

/** A row whose fields are defined by the module that writes it, not by this schema. */
export type StoredRow = Record<string, unknown>

interface CollectionRow {
  id: string
  chatId: string
  owner: string
  name: string
}

/** The newest record of one key in one chunk of time. */
export interface CollectionRecord extends CollectionRow, ParsedRecord {
  chunk: number
  /** The transport envelope as JSON, for serving it to other members. */
  envelope: string
  /** Set if this device wrote the record. */
  isOwn?: true
}

/** The current value of one key. */
export interface CollectionValue extends CollectionRow {
  key: string
  pointer: RecordPointer | undefined
  state: RecordState
  ts: number
  author: string
  recordId: string
}

export interface CollectionDeclarationRow extends CollectionRow {
  declaration: CollectionDeclaration
}

/** A record that waits for its collection to be declared. */
export interface CollectionPendingRow extends CollectionRow {
  record: ParsedRecord
  envelope: string
  isOwn?: true
}

/** One persistent event as it was received or sent. */
export interface RawEventRow {
  /** The envelope's id. */
  id: string
  chatId: string
  streamType: StreamType
  envelopeType: string
  /** Microseconds. */
  timestamp: number
  wallClockTime: Date
  /**
   * The exact JSON as transmitted. It must not be re-serialized, because members compare its hash.
   */
  envelope: string
  chunkId: string
  /** Whether the event has been applied to the view tables. */
  materialized: boolean
  /** Derived for indexing: 1 while the event is not applied, otherwise absent. */
  pending?: 1
  /**
   * When the event was received. For an event that this device wrote: when another member was first
   * known to have it.
   */
  syncedAt?: Date
  /** Set together with `syncedAt` if this device wrote the event. */
  isOwn?: true
  /**
   * When a relay accepted this edit, deletion or file event from this device, by the relay's clock
   * (µs).
   */
  acceptedAt?: number
  /** The message that an edit, deletion or reaction points at. */
  targetMessageId?: string
  threadParentId?: string
  parked?: ParkedChange
}

/** Messages that one response of history sync brought, until each is in the event log. */
export interface ArrivalRow {
  id?: number
  chatId: string
  events: RawEventRow[]
}

/**
 * A decrypted edit, deletion or reaction removal whose target has not arrived yet. Never leaves the
 * device.
 */
export interface ParkedChange {
  kind: 'edit' | 'delete' | 'unreact'
  /** The sender's DID. */
  sender: string
  /** The sender's clock. */
  at: Date
  clockOffset?: number
  content?: string
  format?: MessageView['format']
  undecrypted?: true
  /** Whether the sender had the right to delete any message. */
  any?: boolean
  emoji?: string
}

export interface ChunkCacheRow {
  id: string
  chatId: string
  streamType: StreamType
  /** UTC day, YYYY-MM-DD. */
  date: string
  count: number
  /**
   * By UTC hour ("00" to "23"): the event count `n` and hash `h`. An empty hash needs recomputing.
   */
  hours: Record<string, { n: number; h: string }>
  hash: string
  dirty: boolean
  lastEventId: string
  updatedAt: Date
}

export interface ParticipationRecord {
  state?: 'member' | 'leaving' | 'departed'
  /** In milliseconds since 1970, like `leftAt`. */
  since?: number
  leftAt?: number
}

export interface ClassHint {
  form?: ChatType
  encryption?: EncryptionMode
  invite?: InviteMode
}

export interface RetentionRule {
  forever?: boolean
  days?: number
  horizonDays?: number
}

/** A summary of a chat's newest message, for display in the chat list. */
export interface LastMessagePreview {
  kind: string
  text?: string
  files?: {
    name?: string
    mime?: string
    size?: number
    duration?: number
    info?: unknown[]
    waveform?: number
  }[]
  format?: MessageFormat
  undecrypted?: true
  sticker?: true
  forwarded?: true
  system?: 'leave' | 'removed'
  author?: string
  targetName?: string
  call?: { event: 'ended' | 'offered'; missed?: boolean }
}

/**
 * Identifies the change that last set a chat field. The later time wins, and the greater id breaks
 * ties.
 */
export interface FieldClock {
  /** Time of the change, in milliseconds since 1970. */
  ts: number
  id: string
}

/** A change of a chat's invite mode. */
export interface AccessChange {
  mode: InviteMode
  /** Time of the change (ms). */
  at: number
  /** Whether that time was covered by the signature. */
  isBound: boolean
}

/** A key rotation that is still due, because a removed member holds the chat's current key. */
export interface KeyRotationDebt {
  code?: string
  /** DID of the removed member. */
  target?: string
  /**
   * The reason stated in the event that announces the new key. Older rows have this in place of
   * `code`.
   */
  reason?: string
  /** When the rotation became due, in milliseconds since 1970. */
  at: number
  /** DID of the member who did the removal. Their device creates the new key. */
  by?: string
  /** When this device learned of a removal made elsewhere (ms). */
  receivedAt?: number
}

export interface ChatRow extends KeyChatRow {
  /** When the chat was founded. `createdAt` is when it appeared on this device. */
  foundedAt?: Date
  creatorDid?: string
  /** DID of the other participant in a direct chat. */
  targetDid?: string
  avatar?: string
  avatarFile?: string
  pictureFile?: string
  participation?: ParticipationRecord
  /** The chat is being erased for good. Its row goes last, so that the next start can finish the work. */
  isPurged?: true
  /** When the mute of a user without a seat ends (ms). A member's mute is on their seat. */
  mutedUntil?: number
  retention?: RetentionRule
  retentionErasedUntilMs?: number
  /**
   * A retention rule has ended, and the messages that it had erased up to this time were requested
   * again from the other members.
   */
  refetchedUntilMs?: number

  lastMessageId?: string
  /** Order key of the last message. Missing in rows from older versions. */
  lastMessagePos?: number
  lastMessageAt?: Date
  lastMessage?: LastMessagePreview
  lastMessageType?: string
  lastMessageSenderId?: string
  lastMessageSenderName?: string
  /** The DID of the person who was removed or has left, if the last message says so. */
  lastMessageTargetId?: string | undefined
  /** When the unread count became stale (ms). Absent once it has been recounted. */
  unreadStaleAt?: number

  /** Whether some of the older history may never have arrived. */
  lacksHistory?: boolean
  /** When the chat was restored on this device from a copy of the account (ms). */
  restoredAt?: number
  /** When the chat was last active according to the account file that it was restored from (ms). */
  activeUntil?: number
  /** What must still arrive before the chat is fully set up. */
  assemblyMissing?: string
  classHint?: ClassHint
  classDeclarations?: ClassFields[]
  promises?: { readReceipts?: boolean; reactions?: boolean }
  inviteToken?: string
  inviterDid?: string
  /** When the link with that token was made, on the relays' clock (ms). Older rows have only the token's time. */
  linkMadeAt?: number
  /**
   * The last link opened while we had a seat. `at` says when it was made, on the relays' clock (ms), and is at most
   * `openedAt`, which older rows lack.
   */
  linkOpenedAsMember?: { inviteToken: string; inviterDid: string; at: number; openedAt?: number }
  /**
   * Whom the user has asked to let them back into a direct chat, or has promised to come back. This holds for
   * an exit at `leftAt` (ms) or before.
   */
  returnRequest?: { to: string; leftAt: number }
  nameClock?: FieldClock
  avatarClock?: FieldClock
  pictureFileClock?: FieldClock
  /**
   * The latest changes of the invite mode, oldest first. Whether a join is accepted depends on the
   * last change before it.
   */
  accessChanges?: AccessChange[]
  /** Written by older versions, in place of `accessChanges`: the time of the last change (ms). */
  inviteModeChangedAt?: number
  /** Whether that time was covered by the signature. */
  inviteModeBound?: boolean
  /** When the newest key epoch was created (ms). */
  keyEpochAt?: number
  /** Set until the chat's members have been told of a change to our profile. */
  isProfileUnannounced?: true
  /** Since when (µs) this device has written what the other person of a direct chat, who was out of it, cannot read. */
  missedByPeerSince?: number
  /** The hot key for which an audit found our seat and the chat's class to need no repair. */
  soundForHotKey?: string
  /** The times of our profile and our seat for which a check found that the members see that profile. */
  soundForProfile?: string
  keyRotationDebt?: KeyRotationDebt
  [field: string]: unknown
}

/** The user of this device, with both account-wide and device-only settings. */
export interface LocalUserRow {
  id: string
  deviceId: string
  createdAt: Date
  lastActiveAt: Date
  settings: Record<string, unknown>
  settingsStamps?: Record<string, number>
  folderTombstones?: Record<string, number>
  /** When contacts were changed here that the account does not have yet (µs), by identity and DID. */
  contactChanges?: Record<string, Record<string, number>>
  /** The ids of the folders that the account held when last seen, by identity and storage chat. */
  accountFolderIds?: Record<string, string[]>
  /** Id of the chat through which the account's devices sync. */
  syncChatId?: string
  /** The previous storage chat, until its records have been copied into the current one. */
  formerSyncChatId?: string
  /** Equals `syncChatId` once this device has made that chat, or has fetched all of its records. */
  caughtUpChatId?: string
  /** Set while the storage chat is being made, in case the page closes before its id is stored. */
  isMakingSyncChat?: boolean
  /** Id of the account's private pool. */
  vaultPoolId?: string
}

/** A picture that an identity has used before. */
export interface AvatarImageRow {
  id: string
  avatarId: string
  /** The picture as base64. */
  data: string
  label?: string
  createdAt: Date
}

export interface AvatarBindingRow {
  id: string
  chatId: string
  localUserId: string
  avatarId: string
  lastUsedAt: Date
  createdAt: Date
}

export interface ReadCursorRow {
  /** Chat id and DID joined by ":". */
  id: string
  chatId: string
  avatarDid: string
  /** Order key of the last message read, in microseconds. */
  lastReadTs: number
  lastReadMsgId: string
  updatedAt: number
  /** Messages that arrived after later ones had been read. They are unread until the cursor moves. */
  late?: readonly LateMessage[]
  /** If another device has moved the cursor: as it was when the user last read on this one. */
  readHere?: ReadCursorRow
}

export interface LateMessage {
  id: string
  /** Order key. */
  pos: number
}

/** A condition on the chats of a folder. One of an unknown type never holds. */
export interface FolderCondition {
  type: string
  poolSlugs?: string[]
}

export interface FolderRow {
  id: string
  name: string
  icon?: string | undefined
  order: number
  isSystem?: boolean
  systemType?: string
  conditions?: FolderCondition[]
  includedChatIds?: string[]
  excludedChatIds?: string[]
  stamp?: number
}

export interface ReactionRow {
  id: string
  chatId: string
  messageId: string
  emoji: string
  senderDid: string
  senderName: string
  /** By the sender's clock. The later one of their changes wins. */
  createdAt: Date
  /** The same by the relay's clock, which is shown. Rows of older versions lack it. */
  givenAt?: Date | undefined
  sourceEventId?: string
}

export interface ReadReceiptRow {
  id: string
  chatId: string
  messageId: string
  senderDid: string
  senderName: string
  readAt: Date
  sourceEventId?: string
}

export interface ChunkRow {
  id: string
  chatId: string
  streamType: StreamType
  date: string
  seq: number
  eventIds: string[]
  eventsCount: number
  merkleRoot: string
  hash: string
  previousChunkHash?: string | null
  /** In milliseconds, like `endTime`. Unknown for chunks received from other members. */
  startTime?: number | undefined
  endTime?: number | undefined
  createdAt: Date | number
  status: string
}

export interface ChunkConfirmation {
  participantDid: string
  hash: string
  signature: string
  timestamp: number
}

export interface ChunkConfirmationRow extends ChunkConfirmation {
  id: string
  chunkId: string
}

/**
 * A quarantined envelope that cannot be verified or decrypted yet. Its parts are stored as JSON
 * strings.
 */
export interface QuarantineRow {
  id: string
  chatId: string
  /** Empty, like `senderDid`, until a key that decrypts the envelope is available. */
  eventType: string
  senderDid: string
  /** JSON of the event's metadata. */
  envelope: string
  /** JSON of the whole transport envelope. */
  transport: string
  content?: string
  reason: 'unknown-sender' | 'unknown-inviter' | 'not-member' | 'epoch-key'
  receivedAt: Date
  revalidationAttempts: number
  lastRevalidatedAt?: Date
}

/** A file known in a chat, and the state of its download. */
export interface StickerPackRow extends StickerPackManifest {
  packChatId: string
  /** Empty if unknown. */
  creatorDid: string
  installedAt: Date
  updatedAt: Date
  /** The time (µs) of the creator's manifest that this row shows. None came yet if it is missing. */
  manifestAt?: number
  /** Set on an own pack that still has to be published. */
  pendingManifest?: StickerPackManifest | undefined
}

export interface FileMetadataRow {
  id: string
  chatId: string
  /** Who announced the file. In a tombstone (see `pendingDelete`), who deleted it. */
  senderDid: string
  name: string
  mime: string
  /** In bytes, unencrypted. */
  size: number
  /** Hashes of the encrypted chunks, in file order. */
  chunks: string[]
  chunkSize: number
  /** The file key, base64. Empty if the file has no body and cannot be downloaded. */
  ek: string
  iv: string
  /** Root hash of the unencrypted file. */
  hash: string
  /** A small JPEG, base64. */
  thumb?: string
  width?: number
  height?: number
  /** In seconds. */
  duration?: number
  waveform?: number[]
  info?: InfoBlock[] | undefined
  /** The event that last changed each kind of info block, so that an older one cannot undo it. */
  infoVersions?: { kind: string; ts: number; eventId: string }[]
  /** For a cover, a part or an avatar picture, the purpose it serves. */
  role?: string
  /** The file that this cover or part belongs to. */
  partOf?: string
  coverFileId?: string
  /** When the row was written on this device. */
  createdAt: Date
  /** When the sender announced the file. Only on received rows. */
  announcedAtMs?: number
  /** Id of the announcing envelope. Empty on rows that this device wrote for its own files. */
  eventId: string
  downloadStatus: 'none' | 'partial' | 'complete'
  downloadedChunks: number
  /** Set from the announcement until a download begins, if the file is to be downloaded automatically. */
  awaitsAutoDownload?: true | undefined
  /** Set while a download is in progress. */
  downloadActive?: true | undefined
  downloadError?: string | undefined
  /** Why the last download stalled. */
  downloadStalled?: DownloadStallReason | undefined
  /**
   * On a file that this device has sent: whether another device has fetched all of it since, has given it
   * back after it was removed here, or has confirmed that it has it. False if others were asked, and none had it.
   */
  isHeldElsewhere?: boolean
  /** When a download was last cancelled (ms). It only rises: other tabs then end theirs. */
  downloadCancelledAt?: number
  isDeleted: boolean
  /** Marks a tombstone: the deletion has arrived, but the announcement has not. */
  pendingDelete?: true | undefined
  terms?: string[] | undefined
}

export type DownloadStallReason =
  | 'waiting-sender'
  | 'waiting-holder'
  | 'idle-holder'
  | 'no-answer'
  /** The user is no longer in the chat. */
  | 'no-seat'

export interface PoolSettingsRow {
  /** The pool's id. */
  id: string
  localUserId: string
  [setting: string]: unknown
}

export interface CachedPeerRow {
  serverId: string
  /** When the peer was cached, in milliseconds since 1970. */
  cachedAt: number
  [field: string]: unknown
}

export interface VectorClockRow {
  id: string
  clock: Record<string, number>
  updatedAt: Date
}

export interface InviteRow {
  id?: number
  code: string
  /** The full invite, including its keys. */
  data: { chatId: string }
  createdAt: Date
  usedCount: number
}

/** A keeper: a bot that keeps the history of the user's chats. */
export interface BuddyBotRecord {
  id: string
  name: string
  /** Empty until the keeper has joined the account's storage chat. */
  buddyDid: string
  /** Whether the keeper is invited into every new chat. */
  autoInvite: boolean
  createdAt: Date
  serverUrl?: string
}

/** A knock that reached our mailbox. Its `content` comes from a stranger and is not validated. */
export interface KnockRecord {
  id: string
  mailboxChatId: string
  senderDid: string
  senderHotPublicKey: string
  senderName?: string
  /** The hot key that the knock was encrypted to. It tells which of our identities is meant. */
  recipientHotPublicKey?: string
  kind: string
  content: KnockMessage
  receivedAt: Date
  /** Only a "pending" knock is shown. A "repeat" offers again what was offered before. */
  status: 'pending' | 'repeat' | 'accepted' | 'declined'
}

/** One encrypted chunk of a file. */
export interface FileBlobRow {
  hash: string
  /** Older rows hold the bytes themselves. */
  data: Blob | ArrayBuffer | Uint8Array<ArrayBuffer>
  size: number
  createdAt?: Date
  usedAt?: Date
}

/** The chats in which a chunk may be passed on: the one it came from, and those it was forwarded to. */
export interface ChunkChatsRow {
  hash: string
  chats: string[]
}

/**
 * Chunks that no file's row names, either not yet or no longer. They are deleted if the page closes
 * before it has done with them.
 */
export interface LooseChunksRow {
  id: string
  chunks: string[]
}

/** Where the user stopped playing a file. */
export interface MediaPositionRow {
  fileId: string
  /** In seconds. It equals `duration` if the file was played to its end. */
  position: number
  /** In seconds, or 0 if unknown. */
  duration: number
  updatedAt: Date
  /** Defaults to "video". */
  kind?: 'video' | 'audio' | 'voice'
  /** Set once the position has been handed on to the user's other devices, or came from one. */
  synced?: boolean
}

/** A plaintext copy of a file on the device's own file system. */
export interface VaultFileRow {
  /** The file's id. For a copy that the user owns, a prefix and the root hash. */
  fileId: string
  name: string
  size: number
  path: string
  /** Milliseconds since 1970. */
  usedAt: number
  /** The file's root hash. */
  hash?: string
  /** The modification time after writing, for telling whether the copy has changed since. */
  mtime?: number
  /** Defaults to "vault". The user's copies are never removed. */
  owner?: 'vault' | 'user'
  source?: UserCopySource
}

/** Where a copy that the user owns can be found. */
export interface UserCopySource {
  via: 'downloads' | 'folder'
  /** The platform's handle for the saved file or the linked folder. */
  locator: string
  name: string
}

export interface ThemeGradient {
  /** In degrees. */
  angle: number
  stops: string[]
}

export interface ThemePattern {
  /** As the theme's file gives it. Rebuild it before it is drawn. */
  svg: string
  color?: string
  opacity: number
  /** The edge of a tile in pixels. */
  size: number
}

export interface ThemeBackground {
  gradient?: ThemeGradient
  pattern?: ThemePattern
}

/** An installed theme file, or a theme that the user has made. */
export interface ThemeRow {
  /** "file:" and the hash of the file's text, or "mine:" and the theme's id. */
  key: string
  origin: 'file' | 'mine'
  /** The SHA-256 of `source`, in hex. */
  hash: string
  id: string
  name: string
  base: 'dark' | 'light'
  version: number
  author?: string
  /** Colours by the name of their role. */
  tokens: Record<string, string>
  background?: ThemeBackground
  preview: { brand: string; bg: string; surface: string; text: string }
  /** The text of the theme's file. */
  source: string
  installedAt: Date
  updatedAt: Date
  /** The file in the account's storage chat that holds this theme. */
  syncFileId?: string
  /** The `hash` that the theme had when that file was sent or found. */
  pinnedHash?: string
  /** Set if the theme came from another device of the account, and nobody has opened its file here. */
  isFromSync?: true
}

/** The user's own ringtone file. The table holds at most one. */
export interface RingtoneFileRow {
  fileId: string
  name: string
  mime: string
  data: Blob
  /** Milliseconds. */
  storedAt: number
}

/** Which files a folder link lets through. A missing field sets no limit. */
export interface FolderRules {
  onlyKinds?: readonly string[]
  onlyExtensions?: readonly string[]
  exceptExtensions?: readonly string[]
  maxAgeDays?: number
  maxSizeBytes?: number
  blockExecutables?: boolean
}

export type FolderDirection = 'both' | 'toChat' | 'toFolder'
export type FolderServeMode = 'copy' | 'in-place'

/** A file that a folder link did not take, and why. */
export interface FolderRejection {
  name: string
  /** The refusing rule, or the code of a failed read. */
  reason: string
  side: 'toChat' | 'toFolder'
  /** In milliseconds. */
  at: number
}

export interface FolderCounts {
  uploaded: number
  downloaded: number
  failed: number
  blocked: number
  skipped: number
}

/** A device folder that is linked to a chat. */
export interface FolderLinkRow {
  id: string
  chatId: string
  /** A path on a desktop, a document tree's URI on a phone. */
  folderUri: string
  folderLabel: string
  /** Defaults to "both". */
  direction?: FolderDirection
  /** Defaults to "copy". */
  serveMode?: FolderServeMode
  /** Why the folder cannot be served in place. */
  serveRefusal?: string
  rulesToChat?: FolderRules
  rulesToFolder?: FolderRules
  enabled: boolean
  createdAt: Date
  accessLost?: boolean
  /** Whether the folder held several files at the last pass, so that an empty one is suspicious. */
  hadFiles?: boolean
  lastRunAt?: Date
  /** Summed over all passes. Older rows may lack the last two counts. */
  totals?: Omit<FolderCounts, 'blocked' | 'skipped'> & Partial<FolderCounts>
  recentRejections?: readonly FolderRejection[]
  /** The id of the local node's link that has taken over. */
  movedToNode?: string
}

/** A file that a folder link has synced, or was told to leave alone. */
export interface FolderItemRow {
  id?: number
  linkId: string
  /** The file's root hash. Empty for a file that was there before the link and stays unsent. */
  hash: string
  /** The root hash as announced in the chat, if sending changed the bytes or the chunk size. */
  sentHash?: string
  /** Name, size and time of the file as last seen in the folder. */
  key?: string
  /** The path inside the folder. */
  name: string
  syncedAt: Date
}

export interface MessageSearchRow {
  id: string
  chatId: string
  ts: number
}

/** The row type and primary key type of every table. */
export interface TableRows {
  chats: [ChatRow, string]
  users: [StoredRow, string]
  localUsers: [LocalUserRow, string]
  avatars: [AvatarRow, string]
  chatParticipants: [StoredRow, string]
  chatAvatarBindings: [AvatarBindingRow, string]
  chatIntroductions: [SeatRow, string]
  chatKeys: [ChatKeyRow, string]
  invites: [InviteRow, number]
  contacts: [ContactRow, string]
  coldKeys: [ColdKeyRow, string]
  hotKeys: [HotKeyRow, string]
  vectorClocks: [VectorClockRow, string]
  chunks: [ChunkRow, string]
  chunkConfirmations: [ChunkConfirmationRow, string]
  pools: [PoolConfig, string]
  poolSettings: [PoolSettingsRow, string]
  messagesView: [MessageView, string]
  rawEvents: [RawEventRow, string]
  arrivals: [ArrivalRow, number]
  chatRoles: [StoredRow, string]
  suspiciousEvents: [QuarantineRow, string]
  chunkCache: [ChunkCacheRow, string]
  fileMetadata: [FileMetadataRow, string]
  fileBlobs: [FileBlobRow, string]
  chunkChats: [ChunkChatsRow, string]
  looseChunks: [LooseChunksRow, string]
  buddyBots: [BuddyBotRecord, string]
  reactionsView: [ReactionRow, string]
  avatarImages: [AvatarImageRow, string]
  readReceiptsView: [ReadReceiptRow, string]
  stickerPacks: [StickerPackRow, string]
  chatFolders: [FolderRow, string]
  cachedPeers: [CachedPeerRow, string]
  readCursors: [ReadCursorRow, string]
  themes: [ThemeRow, string]
  mediaPositions: [MediaPositionRow, string]
  folderSyncLinks: [FolderLinkRow, string]
  folderSyncItems: [FolderItemRow, number]
  knocks: [KnockRecord, string]
  vaultFiles: [VaultFileRow, string]
  messageSearch: [MessageSearchRow, string]
  searchMeta: [StoredRow, string]
  collectionRecords: [CollectionRecord, string]
  collectionValues: [CollectionValue, string]
  collectionDeclarations: [CollectionDeclarationRow, string]
  collectionPending: [CollectionPendingRow, string]
  poolAudit: [StoredRow, number]
  ringtoneCache: [RingtoneFileRow, string]
  forgottenPools: [{ id: string; slug: string; at: Date }, string]
}
