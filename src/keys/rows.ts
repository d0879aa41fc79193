import type { Dexie, Table } from 'dexie'
import type { EncryptionMode, InviteMode } from '@/protocol/types'

/** A private key, encrypted with a key derived from a password. */
export interface SealedKeyRecord {
  v: 1
  kdf: { name: 'PBKDF2'; hash: 'SHA-256'; iterations: number; salt: string }
  cipher: { name: 'AES-GCM'; iv: string }
  data: string
  byDefaultPassword: boolean
}

/** One of the user's avatars (identities). */
export interface AvatarRow {
  id: string
  localUserId: string
  name: string
  /** When the user chose the name (µs). Missing until a first change. */
  nameAt?: number
  description?: string
  image?: string
  imageStamp?: number
  language?: string
  languageAt?: Date
  did: string
  coldKeyId: string
  currentHotKeyId: string
  createdAt: Date
  /** Older rows hold 0 or 1. */
  isDefault: boolean | 0 | 1
  lastUsedAt?: Date
}

export interface ColdKeyRow {
  id: string
  publicKey: string
  /** Plaintext key. Present only before a new key is stored, and in legacy rows. */
  privateKey?: string
  sealed?: SealedKeyRecord
  source: 'local' | 'external'
  label: string
  createdAt: Date
}

export interface HotKeyRow {
  id: string
  avatarId: string
  publicKey: string
  privateKey?: string
  sealed?: SealedKeyRecord
  source?: 'local' | 'external'
  createdAt: Date
  validFrom: Date
  validUntil?: Date
  rotatedFromKeyId?: string
  rotatedByColdKeyId?: string
}

export type ChatKeyType = 'meta' | 'content'

/** A stored metadata or content key for one epoch of a chat. */
export interface ChatKeyRow {
  id: string
  chatId: string
  /** The JWK as a JSON string. Older rows hold the JWK object. */
  key: string | JsonWebKey
  version: number
  validFrom: Date
  validTo?: Date
  createdBy: string
  createdAt: Date
  reason?: string
  previousKeyId?: string
  /** Missing in older rows, which are metadata keys. */
  keyType?: ChatKeyType
  /** When this key last decrypted incoming traffic. */
  provenAt?: Date | number
}

/** A member's seat in a chat. */
export interface SeatRow {
  id: string
  chatId: string
  avatarId: string
  avatarDid: string
  avatarName?: string
  avatarImage?: string
  avatarImageFile?: string
  /** When the member last announced their name. */
  profileAt?: Date
  /** When the member last muted or unmuted the chat. Missing in older rows. */
  muteAt?: Date
  pictureAt?: Date
  hotPublicKey: string
  hotKeyAt?: Date
  hotKeyBound?: boolean
  /** An invitee's public key as given by the inviter, used until they join. */
  wrapPublicKey?: string
  coldPublicKey?: string
  coldPublicKeyHash?: string
  didProofSignature?: string
  mailboxPublicKey?: string
  roles?: string[]
  rolesAt?: Date
  inviterDid?: string
  isActive: boolean
  introducedAt: Date
  periodBound?: boolean
  leftAt?: Date
  leftReason?: 'left' | 'removed'
  removedBy?: string
  /** When the member last left. Set while they are invited again, until they have joined again. */
  awaitedSince?: Date
  language?: string
  languageAt?: Date
  /** When the member's mute ends, in milliseconds. */
  mutedUntil?: number
  /**
   * Set on the user's own seat when its hot key has changed, until this device has signed again what the
   * members refused. Each change sets another id.
   */
  hotKeyChangeId?: string
  /** Signature over the join details. Set only on the user's own seats. */
  signature?: string
}

export interface ContactKeyRecord {
  id: string
  publicKey: string
  firstSeen: Date
  lastSeen: Date
  isCurrent: boolean
  rotatedFromKeyId?: string
  rotationSignature?: string
}

/** When the user last changed these fields of a contact, on any device (µs). */
export interface ContactChangeTimes {
  nickname?: number
  note?: number
  group?: number
}

export interface ContactRow {
  id: string
  /** The user's avatar whose contact list this row belongs to. */
  localUserId: string
  avatarDid: string
  avatarId?: string
  nickname?: string
  note?: string
  group: 'work' | 'personal' | 'other'
  changedAt?: ContactChangeTimes
  lastKnownName: string
  coldPublicKey?: string
  publicKeys: ContactKeyRecord[]
  currentPublicKeyId?: string
  lastKnownKeys?: { hotPublicKey: string; coldPublicKeyHash?: string }
  addedAt: Date
  lastInteraction?: Date
  commonChats: string[]
}

/** The subset of a chat row that the keys layer uses. */
export interface KeyChatRow {
  id: string
  name: string
  type?: string
  encryptionMode?: EncryptionMode
  inviteMode?: InviteMode
  securityMode?: string
  createdBy?: string
  createdAt: Date
  lastActivity: Date
  unreadCount: number
  participantAvatarId?: string
  isArchived: boolean
  isPinned: boolean
  isSystem?: boolean
}

export interface PoolConfig {
  id: string
  /** Prefix of every chat id in the pool. */
  slug: string
  name: string
  serverUrl: string
  /** The pool's shared secret; empty for a mailbox pool. */
  poolKey: string
  type?: 'regular' | 'vault'
  vaultPublicKey?: string
  /** In memory only. Stored rows have `sealed` instead. */
  vaultPrivateKey?: string
  sealed?: SealedKeyRecord
  icon?: string
  color?: string
  origin?: 'config' | 'user'
  /** What the site's configuration last said of this pool. Tells its changes from the user's. */
  configured?: { name: string; serverUrl: string }
  /** When the user last renamed the pool, on any of their devices (ms). */
  renamedAt?: number
  /** The relays that a mailbox pool has left, the latest first. */
  formerUrls?: string[]
  /** When the mailbox last moved to another relay, on any of the account's devices (µs). */
  movedAt?: number
  createdAt: Date
  lastConnectedAt?: Date
}

/** The database tables that the keys layer uses. */
export interface KeyDatabase extends Pick<Dexie, 'transaction'> {
  readonly avatars: Table<AvatarRow, string>
  readonly coldKeys: Table<ColdKeyRow, string>
  readonly hotKeys: Table<HotKeyRow, string>
  readonly chatKeys: Table<ChatKeyRow, string>
  readonly chatIntroductions: Table<SeatRow, string>
  readonly contacts: Table<ContactRow, string>
  readonly chats: Table<KeyChatRow, string>
  readonly pools: Table<PoolConfig, string>
}
