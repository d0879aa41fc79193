import type {
  AvatarRow,
  ChatKeyRow,
  ColdKeyRow,
  ContactRow,
  HotKeyRow,
  KeyChatRow,
  PoolConfig,
  SeatRow,
} from '@/keys/ports'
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
export const NEWEST_VERSION = 64

/** All tables of the newest version: primary key first, then the indexes. */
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
    'id, chatId, createdAt, [chatId+createdAt], isDeleted, senderAvatarId, type, *terms, [chatId+pos], [chatId+type], sending, *fileRefs',
  rawEvents:
    'id, chatId, streamType, wallClockTime, [chatId+wallClockTime], [chatId+timestamp], [chatId+pending], [chatId+streamType], [chatId+streamType+wallClockTime], [chatId+threadParentId], chunkId, pending, targetMessageId, [chatId+pending+timestamp]',
  chatRoles: 'id, chatId, roleCode, [chatId+roleCode], createdAt, deleted',
  suspiciousEvents: 'id, chatId, eventType, senderDid, receivedAt, [chatId+eventType]',
  chunkCache: 'id, chatId, streamType, date, [chatId+streamType], [chatId+streamType+date]',
  fileMetadata: 'id, chatId, senderDid, createdAt, [chatId+createdAt], partOf, hash, *terms',
  fileBlobs: 'hash, createdAt',
  buddyBots: 'id, name, buddyDid, autoInvite, createdAt',
  reactionsView:
    'id, chatId, messageId, [chatId+messageId], [messageId+emoji], [messageId+emoji+senderDid]',
  avatarImages: 'id, avatarId, createdAt',
  readReceiptsView: 'id, chatId, messageId, [chatId+messageId], senderDid',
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

/** A row whose fields belong to the room that writes it. */
export type StoredRow = Record<string, unknown>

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
  /** Exactly the JSON text that travels: members hash it. */
  envelope: string
  chunkId: string
  /** Applied to the views. */
  materialized: boolean
  /** Derived: 1 exactly while the event is not applied. */
  pending?: 1
  syncedAt?: Date
  /** The message that an edit, deletion or reaction points at. */
  targetMessageId?: string
  threadParentId?: string
  parked?: ParkedChange
}

/** An opened change whose message is not here yet. Never leaves the device. */
export interface ParkedChange {
  kind: 'edit' | 'delete' | 'unreact'
  /** DID. */
  sender: string
  at: Date
  content?: string
  format?: MessageView['format']
  undecrypted?: true
  /** The sender held the right to delete any message. */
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
  /** By UTC hour, "00" to "23": events and their hash, empty when it must be computed again. */
  hours: Record<string, { n: number; h: string }>
  hash: string
  dirty: boolean
  lastEventId: string
  updatedAt: Date
}

export interface ParticipationRecord {
  state?: 'member' | 'leaving' | 'departed'
  /** Milliseconds, as is `leftAt`. */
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

/** What the chat list needs to draw a line about the newest message. */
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

/** The change that last set a field of a chat: the later one holds, then the greater id. */
export interface FieldClock {
  /** Milliseconds. */
  ts: number
  id: string
}

/** A new key that the chat still owes, after somebody was removed who holds the present one. */
export interface KeyRotationDebt {
  code?: string
  /** DID of the removed member. */
  target?: string
  /** The words of older rows, which have no code. */
  reason?: string
  /** Milliseconds. */
  at: number
  /** DID of the remover, whose device makes the new key. */
  by?: string
  /** When this device heard of a removal that another one made (ms). */
  receivedAt?: number
}

export interface ChatRow extends KeyChatRow {
  creatorDid?: string
  /** The other person of a direct chat. */
  targetDid?: string
  avatar?: string
  avatarFile?: string
  pictureFile?: string
  participation?: ParticipationRecord
  retention?: RetentionRule
  retentionErasedUntilMs?: number

  lastMessageId?: string
  /** Order key of that message; rows of older versions lack it. */
  lastMessagePos?: number
  lastMessageAt?: Date
  lastMessage?: LastMessagePreview
  lastMessageType?: string
  lastMessageSenderId?: string
  lastMessageSenderName?: string
  /** Milliseconds; there while the unread count waits for a recount. */
  unreadStaleAt?: number

  /** What must still arrive before the chat is whole. */
  assemblyMissing?: string
  classHint?: ClassHint
  classDeclarations?: ClassFields[]
  promises?: { readReceipts?: boolean; reactions?: boolean }
  inviteToken?: string
  inviterDid?: string
  nameClock?: FieldClock
  avatarClock?: FieldClock
  pictureFileClock?: FieldClock
  /** The last change of the invite mode (ms), and whether it was signed with its time. */
  inviteModeChangedAt?: number
  inviteModeBound?: boolean
  /** When the newest key epoch was made (ms). */
  keyEpochAt?: number
  keyRotationDebt?: KeyRotationDebt
  [field: string]: unknown
}

/** The device's owner with the settings of the account and of this device. */
export interface LocalUserRow {
  id: string
  deviceId: string
  createdAt: Date
  lastActiveAt: Date
  settings: Record<string, unknown>
  settingsStamps?: Record<string, number>
  folderTombstones?: Record<string, number>
  /** The account's storage chat. */
  syncChatId?: string
  /** The account's own pool. */
  vaultPoolId?: string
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
}

export interface FolderRow {
  id: string
  name: string
  icon?: string
  order: number
  isSystem: boolean
  systemType?: string
  conditions?: unknown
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
  createdAt: Date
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
  /** Milliseconds, as is the end. Not known of chunks that came from others. */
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

/** An envelope that cannot be judged yet. Its parts are kept as JSON texts. */
export interface SuspiciousEventRow {
  id: string
  chatId: string
  /** Empty while no key opens the envelope, as is the sender. */
  eventType: string
  senderDid: string
  /** The event's metadata. */
  envelope: string
  /** The whole envelope. */
  transport: string
  content?: string
  reason: 'unknown-sender' | 'unknown-inviter' | 'not-member' | 'epoch-key'
  receivedAt: Date
  revalidationAttempts: number
  lastRevalidatedAt?: Date
}

export interface FileMetadataRow {
  id: string
  chatId: string
  senderDid?: string
  createdAt: Date
  name?: string
  mime?: string
  size?: number
  duration?: number
  /** Hashes of the file's chunks. */
  chunks?: string[]
  info?: InfoBlock[]
  waveform?: number[]
  /** What a part is to its file. */
  role?: string
  partOf?: string
  coverFileId?: string
  width?: number
  height?: number
  hash?: string
  isDeleted?: boolean
  terms?: string[]
  downloadStatus?: 'none' | 'partial' | 'complete'
  downloadedChunks?: number
  /** There while a download runs. */
  downloadActive?: true
  downloadError?: string
  /** Why the last download got no further. */
  downloadStalled?: string
  [field: string]: unknown
}

export interface PoolSettingsRow {
  /** The pool's id. */
  id: string
  localUserId: string
  [setting: string]: unknown
}

export interface CachedPeerRow {
  serverId: string
  /** Milliseconds. */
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
  /** The whole invite, keys and all. */
  data: { chatId: string }
  createdAt: Date
  usedCount: number
}

export interface MessageSearchRow {
  id: string
  chatId: string
  ts: number
}

/** Row and primary key of every table. */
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
  chatRoles: [StoredRow, string]
  suspiciousEvents: [SuspiciousEventRow, string]
  chunkCache: [ChunkCacheRow, string]
  fileMetadata: [FileMetadataRow, string]
  fileBlobs: [StoredRow, string]
  buddyBots: [StoredRow, string]
  reactionsView: [ReactionRow, string]
  avatarImages: [StoredRow, string]
  readReceiptsView: [ReadReceiptRow, string]
  stickerPacks: [StoredRow, string]
  chatFolders: [FolderRow, string]
  cachedPeers: [CachedPeerRow, string]
  readCursors: [ReadCursorRow, string]
  themes: [StoredRow, string]
  mediaPositions: [StoredRow, string]
  folderSyncLinks: [StoredRow, string]
  folderSyncItems: [StoredRow, number]
  knocks: [StoredRow, string]
  vaultFiles: [StoredRow, string]
  messageSearch: [MessageSearchRow, string]
  searchMeta: [StoredRow, string]
  collectionRecords: [StoredRow, string]
  collectionValues: [StoredRow, string]
  collectionDeclarations: [StoredRow, string]
  collectionPending: [StoredRow, string]
  poolAudit: [StoredRow, number]
  ringtoneCache: [StoredRow, string]
  forgottenPools: [{ id: string; slug: string; at: Date }, string]
}
