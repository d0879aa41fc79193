import type { EncryptionMode, InviteMode, ProtocolEvent } from '@/protocol/types'
import type { ColdKeyRow, PoolConfig } from '../rows'

/** Base64 of an IV followed by a string's AES-GCM ciphertext, under a key derived for the file. */
export type SealedText = string

/** A file with a single identity. Written by `exportAvatar` and by older versions. */
export interface AvatarFile {
  v: 1
  did: string
  name: string
  description?: string
  image?: string
  coldKey: AccountFileColdKey
  hotKey: AccountFileKey
  /** Base64. One key, derived with this salt, seals both private keys. */
  salt: string
  exportedAt: string
  originalCreatedAt: string
}

/** A file with all identities of a device, or one of them, and what belongs to the account. */
export interface AccountFile {
  v: 2
  exportedAt: string
  /** Missing in older files. */
  kdf?: { iterations: number; hash: string }
  avatars: AccountFileAvatar[]
  /** The account's history bots, as older files carry them. Anybody could have changed this list. */
  buddies: AccountFileBuddy[]
  /** Seals the JSON of an `AccountFileBuddy[]`. */
  sealedBuddies?: { entries: SealedText; salt: string }
  /** A link that invites the account's other devices into its sync chat. */
  syncChatInvite?: { url: SealedText; salt: string }
  /** The same link unencrypted, as older files carry it. */
  syncChatInviteUrl?: string
  /** Seals the JSON of an `AccountChatEntry[]`. */
  chatKeys?: { entries: SealedText; salt: string }
  /** Seals the JSON of an `AccountFileRecord[]`. Missing in older files. */
  records?: { entries: SealedText; salt: string }
  /** Seals the JSON of an `AccountPoolEntry[]`. */
  pools?: { entries: SealedText; salt: string }
  /** Seals the JSON of an `AccountVaultKeyPair`. */
  vaultPool?: { keyPair: SealedText; salt: string }
  avatarImages?: AccountFileImage[]
}

export interface AccountFileKey {
  publicKey: string
  /** The PKCS#8 key in base64. The cold key's is empty if the key is held elsewhere. */
  encryptedPrivateKey: SealedText
}

export interface AccountFileColdKey extends AccountFileKey {
  source: ColdKeyRow['source']
}

export interface AccountFileAvatar {
  did: string
  name: string
  language?: string
  /** Milliseconds, or 0 if unknown. Present only with a language. */
  languageAt?: number
  description?: string
  image?: string
  isDefault: boolean
  coldKey: AccountFileColdKey
  hotKey: AccountFileKey
  salt: string
  originalCreatedAt: string
}

export interface AccountFileBuddy {
  name: string
  buddyDid: string
  autoInvite: boolean
}

export interface AccountFileImage {
  avatarDid: string
  data: string
  label?: string
  createdAt: string
}

export interface AccountChatEntry {
  chatId: string
  chatName: string
  /** The JSON of an `ExportedChatKey`, or empty for a public channel. */
  metaKey: string
  contentKey: string
  chatType?: string
  encryptionMode?: EncryptionMode
  inviteMode?: InviteMode
  isSystem?: true
  /** See `chatActivityForFile`. */
  lastActivity?: number
  /** Time of the last read message, in microseconds. */
  readTs?: number
  readMsgId?: string
  /** The chat's membership events: their type codes and envelopes, oldest first. */
  membership?: { t: string; env: string }[]
}

/** A record of the account's storage chat, such as a contact: its envelope, and the event in it. */
export interface AccountFileRecord {
  env: string
  event: ProtocolEvent
}

/** A pool's row with ISO dates. A vault pool's private key is in `vaultPrivateKey`. */
export interface AccountPoolEntry extends Omit<
  PoolConfig,
  'sealed' | 'createdAt' | 'lastConnectedAt'
> {
  createdAt?: string
  lastConnectedAt?: string
}

export interface AccountVaultKeyPair {
  publicKey: string
  privateKey: string
  serverUrl: string
  createdAt?: string
}
