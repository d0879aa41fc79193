import type { Dexie, Table } from 'dexie'
import type { EncryptionMode, InviteMode } from '@/protocol/types'

/** A private key's text, encrypted under a key that is derived from a password. */
export interface SealedKeyRecord {
  v: 1
  kdf: { name: 'PBKDF2'; hash: 'SHA-256'; iterations: number; salt: string }
  cipher: { name: 'AES-GCM'; iv: string }
  data: string
  byDefaultPassword: boolean
}

/** An own identity. */
export interface AvatarRow {
  id: string
  localUserId: string
  name: string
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
  /** Only between making and storing the key, and in rows older than sealing. */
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

/** One key of a chat's epoch. */
export interface ChatKeyRow {
  id: string
  chatId: string
  /** The JWK as text; older rows hold the JWK itself. */
  key: string | JsonWebKey
  version: number
  validFrom: Date
  validTo?: Date
  createdBy: string
  createdAt: Date
  reason?: string
  previousKeyId?: string
  /** Older rows without it are metadata keys. */
  keyType?: ChatKeyType
  /** When live traffic last opened under this key. */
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
  hotPublicKey: string
  hotKeyAt?: Date
  hotKeyBound?: boolean
  /** What an invited person's key was said to be, before they joined. */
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
  language?: string
  languageAt?: Date
  /** Milliseconds. */
  mutedUntil?: number
  /** Over an own join's facts. */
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

export interface ContactRow {
  id: string
  /** The own identity whose address book this is. */
  localUserId: string
  avatarDid: string
  avatarId?: string
  nickname?: string
  note?: string
  group: 'work' | 'personal' | 'other'
  lastKnownName: string
  coldPublicKey?: string
  publicKeys: ContactKeyRecord[]
  currentPublicKeyId?: string
  lastKnownKeys?: { hotPublicKey: string; coldPublicKeyHash?: string }
  addedAt: Date
  lastInteraction?: Date
  commonChats: string[]
}

/** What keys need to know of a chat; the database's own row holds more. */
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
  /** First part of every chat id of the pool. */
  slug: string
  name: string
  serverUrl: string
  /** The shared secret; empty for a mailbox pool. */
  poolKey: string
  type?: 'regular' | 'vault'
  vaultPublicKey?: string
  /** Held in memory only: a stored row carries `sealed` in its place. */
  vaultPrivateKey?: string
  sealed?: SealedKeyRecord
  icon?: string
  color?: string
  origin?: 'config' | 'user'
  createdAt: Date
  lastConnectedAt?: Date
}

/** The part of the local database that keys rest in. */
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

/** A hot key as an identity's own devices hand it to each other. */
export interface PublishedHotKey {
  pk: string
  /** The private key, wrapped for the own cold key. */
  wk: string
  at: number
}

/** The key-vault extension, when one holds the identity's keys. */
export interface Lockhold {
  status(): Promise<{ connected: boolean; unlocked: boolean; hasProfile: boolean }>
  identity(): Promise<{ did: string; coldPublicKey: string; hotPublicKey: string; name: string }>
  proveDidOwnership(): Promise<{ coldPublicKey: string; signature: string }>
  /** Signs the canonical JSON of an event; of {type "raw", value} the text itself. */
  signMetadata(event: Record<string, unknown>): Promise<{ sig: string }>
  signContent(content: Record<string, unknown>): Promise<{ csg: unknown }>
  signInviteToken(claim: {
    chatId: string
    inviterDid: string
    expiresIn?: number
  }): Promise<{ token: string }>
  openContent(
    entries: { messageId: string; d: string; k: string; p: string }[],
  ): Promise<(string | null)[]>
}

/** What keys ask of the rooms above them. */
export interface KeyPorts {
  /** The page's database, for calls that are given none. */
  database(): KeyDatabase
  /** Gives a reader that asks the database again only after one of the tables has changed. */
  untilTablesChange<Key, Answer>(
    tables: readonly string[],
    read: (key: Key) => Promise<Answer>,
  ): (key: Key) => Promise<Answer>
  /** The hot keys that may stand under a member's event of that time (µs), likeliest first. */
  keysAt(chatId: string, did: string, ts: number): Promise<string[]>
  lockhold(): Lockhold | null
  /** The account's own storage, or null while there is none. Says whether it took the key. */
  personalState(): { publishHotKey(entry: PublishedHotKey): Promise<boolean> } | null
}

const unfilled: KeyPorts = {
  database() {
    throw new Error('[Keys] No database was handed in')
  },
  untilTablesChange: (_, read) => read,
  async keysAt(chatId, did) {
    const seats = await ports.database().chatIntroductions.where({ avatarDid: did }).toArray()
    const seat = seats.find((each) => each.chatId === chatId && each.isActive)
    return seat?.hotPublicKey ? [seat.hotPublicKey] : []
  },
  lockhold: () => null,
  personalState: () => null,
}

let ports = unfilled

export const keyPorts = (): KeyPorts => ports

/** Fills the ports; those left out answer as before. */
export function setKeyPorts(filled: Partial<KeyPorts>): void {
  ports = { ...ports, ...filled }
}
