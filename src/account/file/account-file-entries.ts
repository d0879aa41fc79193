/*
 * Turns untyped parts of an account file into typed entries, copying known fields one by one. An
 * identity or a vault that lacks a required field throws `InvalidAccountFileError`, as do chats or
 * pools that are no list. A bad entry within a list of buddies, pictures, chats or pools is
 * dropped, and the others are kept. Optional fields get a default or are left out. Nothing is
 * decrypted here: keys are only checked for their form.
 */
import { asString, isNonEmptyString, omitNullish } from '@/base/values'
import type { AccountChatEntry, AccountFileAvatar } from '@/keys/account-file/account-file'
import {
  chatActivityFromFile,
  InvalidAccountFileError,
} from '@/keys/account-file/account-file-format'
import { isLanguageTag } from '@/protocol/codes'
import { isRecord, recordsIn } from '@/protocol/encoding'
import { isChatForm, isEncryptionMode, isInviteMode } from '@/protocol/trust/rules'
import type { PoolConfig } from '@/storage/schema'
import { buildVaultPool } from '../build-vault-pool'

// Validates the parts of an account file. Unknown fields are dropped, so that nobody can smuggle
// one into the database.

interface KeyPair {
  publicKey: string
  privateKey: string
}

export interface OpenedAvatar {
  did: string
  name: string
  description?: string
  image?: string
  language?: string
  /**
   * `readAvatar` sets it only together with `language`, and uses the start of 1970 if the file has
   * no readable time.
   */
  languageAt?: Date
  isDefault: boolean
  createdAt: Date
  /** The private key is empty if it is held elsewhere. */
  coldKey: KeyPair
  /**
   * Unlike the cold key, it cannot be held elsewhere: `readAvatar` refuses an entry whose sealed
   * hot key is empty.
   */
  hotKey: KeyPair
}

export interface OpenedBuddy {
  name: string
  buddyDid: string
  autoInvite: boolean
}

export interface OpenedImage {
  avatarDid: string
  data: string
  label?: string
  createdAt: Date
}

export type OpenedChat = Omit<AccountChatEntry, 'lastActivity'> & { lastActivity: Date }

/** A vault pool still has its private key in `vaultPrivateKey`. */
export type OpenedPool = Omit<PoolConfig, 'sealed' | 'lastConnectedAt'>

/**
 * The same identity with its key pairs as the file has them, and the salt beside them.
 */
type SealedAvatar = Omit<OpenedAvatar, 'coldKey' | 'hotKey'> &
  Pick<AccountFileAvatar, 'coldKey' | 'hotKey' | 'salt'>

/** Returns an identity whose private keys are still sealed. */
export function readAvatar(value: unknown): SealedAvatar {
  // A value that is no record becomes an empty one, so it fails the checks below with the same
  // error as an incomplete entry.
  const entry = isRecord(value) ? value : {}
  const { did, salt, coldKey, hotKey, language, languageAt } = entry
  if (!isNonEmptyString(did) || !isNonEmptyString(salt) || !isSealedKey(coldKey))
    throw new InvalidAccountFileError()
  if (!isSealedKey(hotKey) || !hotKey.encryptedPrivateKey) throw new InvalidAccountFileError()
  return {
    did,
    salt,
    coldKey,
    hotKey,
    name: asString(entry.name) ?? '',
    ...omitNullish({ description: asString(entry.description), image: asString(entry.image) }),
    ...(isLanguageTag(language) && { language, languageAt: dateOf(languageAt) ?? new Date(0) }),
    isDefault: entry.isDefault === true,
    createdAt: dateOf(entry.originalCreatedAt) ?? new Date(),
  }
}

/**
 * Lets an empty `encryptedPrivateKey` pass, because a cold key may lack its private half. The hot
 * key needs a further check by the caller.
 */
const isSealedKey = (value: unknown): value is AccountFileAvatar['coldKey'] =>
  isRecord(value) &&
  isNonEmptyString(value.publicKey) &&
  typeof value.encryptedPrivateKey === 'string'

/**
 * `autoInvite` is on unless the file says `false`, so a missing value counts as on. An empty name
 * gets the default too, not just a missing one.
 */
export const readBuddies = (value: unknown): OpenedBuddy[] =>
  recordsIn(value).flatMap(({ name, buddyDid, autoInvite }) =>
    isNonEmptyString(buddyDid)
      ? { name: asString(name) || 'History Bot', buddyDid, autoInvite: autoInvite !== false }
      : [],
  )

export const readImages = (value: unknown): OpenedImage[] =>
  recordsIn(value).flatMap(({ avatarDid, data, label, createdAt }) =>
    isNonEmptyString(avatarDid) && isNonEmptyString(data)
      ? {
          avatarDid,
          data,
          ...omitNullish({ label: asString(label) }),
          createdAt: dateOf(createdAt) ?? new Date(),
        }
      : [],
  )

export function readChats(value: unknown): OpenedChat[] {
  if (!Array.isArray(value)) throw new InvalidAccountFileError()
  return recordsIn(value).flatMap((entry) => {
    const { chatId, chatName, metaKey, contentKey, chatType, encryptionMode, inviteMode } = entry
    if (!isNonEmptyString(chatId)) return []
    // Only a chat with the mode 'none' may lack its `metaKey`, which then becomes an empty string.
    if (!isNonEmptyString(metaKey) && encryptionMode !== 'none') return []
    // The read position is taken only if `readTs` is a number above zero: "12" gives 12, while 0,
    // a missing value or "x" leaves out both `readTs` and `readMsgId`. Unknown types and modes are
    // left out without dropping the chat, and so are incomplete membership records.
    return {
      chatId,
      chatName: asString(chatName) || chatId,
      metaKey: asString(metaKey) ?? '',
      contentKey: asString(contentKey) ?? '',
      ...(isChatForm(chatType) && { chatType }),
      ...(isEncryptionMode(encryptionMode) && { encryptionMode }),
      ...(isInviteMode(inviteMode) && { inviteMode }),
      ...(entry.isSystem === true && { isSystem: true as const }),
      lastActivity: chatActivityFromFile(entry.lastActivity),
      ...(Number(entry.readTs) > 0 && {
        readTs: Number(entry.readTs),
        readMsgId: asString(entry.readMsgId) ?? '',
      }),
      membership: recordsIn(entry.membership).flatMap(({ t, env }) =>
        isNonEmptyString(t) && isNonEmptyString(env) ? { t, env } : [],
      ),
    }
  })
}

export function readPools(value: unknown): OpenedPool[] {
  if (!Array.isArray(value)) throw new InvalidAccountFileError()
  return recordsIn(value).flatMap((entry) => {
    const { id, slug, name, serverUrl, vaultPublicKey, vaultPrivateKey } = entry
    // Vaults must pass this check too, although their id and slug are computed anew below.
    if (!isNonEmptyString(id) || !isRelayUrl(serverUrl) || !isNonEmptyString(slug)) return []
    const createdAt = dateOf(entry.createdAt) ?? new Date()
    // The entry's own id, slug and name are not used for a vault, so they cannot disagree with its
    // public key.
    if (entry.type === 'vault')
      return isNonEmptyString(vaultPublicKey) && isNonEmptyString(vaultPrivateKey)
        ? buildVaultPool(
            { publicKey: vaultPublicKey, privateKey: vaultPrivateKey },
            serverUrl,
            createdAt,
          )
        : []
    // Whatever is not marked as a vault becomes a regular pool, even if its type is missing or
    // unknown.
    return {
      id,
      slug,
      name: asString(name) || slug,
      serverUrl,
      poolKey: asString(entry.poolKey) ?? '',
      type: 'regular' as const,
      ...omitNullish({ icon: asString(entry.icon), color: asString(entry.color) }),
      ...((entry.origin === 'config' || entry.origin === 'user') && { origin: entry.origin }),
      createdAt,
    }
  })
}

/** The relay's address is empty if the file has none. */
export function readVaultPool(value: unknown): OpenedPool {
  const { publicKey, privateKey, serverUrl, createdAt } = isRecord(value) ? value : {}
  if (!isNonEmptyString(publicKey) || !isNonEmptyString(privateKey))
    throw new InvalidAccountFileError()
  // An unreadable date is passed as undefined, so the default of `buildVaultPool` applies and the
  // pool is dated now.
  return buildVaultPool(
    { publicKey, privateKey },
    isRelayUrl(serverUrl) ? serverUrl : '',
    dateOf(createdAt),
  )
}

const isRelayUrl = (value: unknown): value is string =>
  typeof value === 'string' && /^wss?:\/\//i.test(value)

/**
 * Other types become NaN and so give undefined. Without this, null would turn into the start of
 * 1970, since `new Date(null)` is a valid date; the number 0 still means that moment.
 */
function dateOf(value: unknown): Date | undefined {
  const date = new Date(typeof value === 'string' || typeof value === 'number' ? value : NaN)
  return Number.isNaN(date.getTime()) ? undefined : date
}
