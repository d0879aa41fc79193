import { errorMessageOf } from '@/base/errors'
import { isNonEmptyString } from '@/base/values'
import type { SealedText } from '@/keys/account-file/account-file'
import {
  ACCOUNT_FILE_HASH,
  ACCOUNT_FILE_ITERATIONS,
  ACCOUNT_FILE_LEGACY_ITERATIONS,
  decryptFromAccountFile,
  deriveAccountFileKey,
  InvalidAccountFileError,
  unpackAccountFile,
} from '@/keys/account-file/account-file-format'
import { privateKeyMatches } from '@/keys/identity/hot-key-handoff'
import { deriveAvatarDid } from '@/protocol/crypto/did'
import { isRecord, safeJsonParse } from '@/protocol/encoding'
import type { CollectionPendingRow } from '@/storage/schema'
import {
  type OpenedAvatar,
  type OpenedBuddy,
  type OpenedChat,
  type OpenedImage,
  type OpenedPool,
  readAvatar,
  readBuddies,
  readChats,
  readImages,
  readPools,
  readVaultPool,
} from './account-file-entries'
import { readRecords } from './record-entries'

/** The validated contents of an account file, of either version. */
export interface OpenedAccountFile {
  avatars: readonly OpenedAvatar[]
  buddies: readonly OpenedBuddy[]
  images: readonly OpenedImage[]
  chats: readonly OpenedChat[]
  /** The account's own records in its storage chat, such as contacts and blocks. */
  records: readonly CollectionPendingRow[]
  pools: readonly OpenedPool[]
  /** The account's own pool. */
  vaultPool?: OpenedPool
  /** A link that invites this device into the account's sync chat. */
  syncChatInvite?: string
  /** The same link from an older file. It was not encrypted, so anybody could have replaced it. */
  unsealedSyncChatInvite?: string
  /** A message for each section that is damaged, and therefore empty. */
  errors: readonly string[]
}

/** Thrown if the password does not open the file. */
export class WrongFilePasswordError extends Error {
  override readonly name = 'WrongFilePasswordError'

  constructor() {
    super('Invalid password or corrupted export data')
  }
}

/**
 * Decrypts and validates an account file. Throws unless the password opens every identity, and every
 * key belongs to the identity that names it.
 */
export async function openAccountFile(text: string, password: string): Promise<OpenedAccountFile> {
  const file = unpackAccountFile(text)
  const open = openerOf(password, file.v === 2 ? readIterations(file.kdf) : undefined)
  const avatars = await openAvatars(listAvatars(file), open)
  const sections = file.v === 2 ? await openSections(file, open) : { errors: [] }
  return { avatars, buddies: [], images: [], chats: [], records: [], pools: [], ...sections }
}

/** Resolves if the password opens the file, and rejects otherwise. */
export async function verifyAccountPassword(text: string, password: string): Promise<void> {
  const file = unpackAccountFile(text)
  const open = openerOf(password, file.v === 2 ? readIterations(file.kdf) : undefined)
  await openAvatars(listAvatars(file).slice(0, 1), open)
}

// ── Identities ──

function listAvatars(file: Record<string, unknown>): unknown[] {
  if (file.v === 1) return [file]
  if (file.v !== 2)
    throw new InvalidAccountFileError(`Unsupported export version: ${String(file.v)}`)
  if (!Array.isArray(file.avatars))
    throw new InvalidAccountFileError('Invalid export data: в файле учётки нет раздела личностей')
  // Without an identity, nothing proves the password.
  if (!file.avatars.length) throw new InvalidAccountFileError()
  return file.avatars
}

async function openAvatars(entries: readonly unknown[], open: Opener): Promise<OpenedAvatar[]> {
  // The first entry finds out how the keys are derived. The others then need one derivation each.
  const first = await openAvatar(entries[0], open)
  return [first, ...(await Promise.all(entries.slice(1).map((entry) => openAvatar(entry, open))))]
}

async function openAvatar(entry: unknown, open: Opener): Promise<OpenedAvatar> {
  const { coldKey, hotKey, salt, ...avatar } = readAvatar(entry)
  const sealed = [hotKey.encryptedPrivateKey, coldKey.encryptedPrivateKey].filter(Boolean)
  const [hotPrivateKey = '', coldPrivateKey = ''] = await open(sealed, salt).catch(() => {
    throw new WrongFilePasswordError()
  })
  const opened = {
    ...avatar,
    coldKey: { publicKey: coldKey.publicKey, privateKey: coldPrivateKey },
    hotKey: { publicKey: hotKey.publicKey, privateKey: hotPrivateKey },
  }
  // Names and public keys are not encrypted, so anybody could have changed them.
  if (await isConsistent(opened)) return opened
  throw new InvalidAccountFileError('Invalid export data: the keys belong to another identity')
}

async function isConsistent({ did, coldKey, hotKey }: OpenedAvatar): Promise<boolean> {
  try {
    return (
      (await deriveAvatarDid(coldKey.publicKey)) === did &&
      (await privateKeyMatches(hotKey.privateKey, hotKey.publicKey)) &&
      (!coldKey.privateKey || (await privateKeyMatches(coldKey.privateKey, coldKey.publicKey)))
    )
  } catch {
    return false // not a key
  }
}

// ── The other sections ──

async function openSections(file: Record<string, unknown>, open: Opener) {
  const errors: string[] = []
  async function section<Content>(
    sealed: unknown,
    field: string,
    read: (text: string) => Content,
    failure: string,
  ): Promise<Content | undefined> {
    if (!isRecord(sealed)) return undefined
    try {
      const [text] = await open([String(sealed[field])], String(sealed.salt))
      return read(text!)
    } catch (error) {
      errors.push(`${failure}: ${errorMessageOf(error)}`)
      return undefined
    }
  }

  const [chats = [], records = [], pools = [], vaultPool, syncChatInvite, buddies] =
    await Promise.all([
      section(file.chatKeys, 'entries', (text) => readChats(parse(text)), CHATS_FAILED),
      section(file.records, 'entries', (text) => readRecords(parse(text)), 'Account records'),
      section(file.pools, 'entries', (text) => readPools(parse(text)), 'Pool restore from export'),
      section(file.vaultPool, 'keyPair', (text) => readVaultPool(parse(text)), VAULT_POOL_FAILED),
      section(file.syncChatInvite, 'url', String, 'Sync chat invite'),
      section(file.sealedBuddies, 'entries', (text) => readBuddies(parse(text)), 'History bots'),
    ])
  const unsealed = file.syncChatInviteUrl
  return {
    chats,
    records,
    pools,
    ...(vaultPool && { vaultPool }),
    ...(syncChatInvite && { syncChatInvite }),
    ...(isNonEmptyString(unsealed) && { unsealedSyncChatInvite: unsealed }),
    buddies: buddies ?? unconfirmed(readBuddies(file.buddies)),
    images: readImages(file.avatarImages),
    errors,
  }
}

/**
 * Anybody could have added a bot to an unencrypted list, and an automatic invite would give it the keys
 * of each new chat. The user can turn the invites on again.
 */
const unconfirmed = (buddies: readonly OpenedBuddy[]): OpenedBuddy[] =>
  buddies.map((buddy) => ({ ...buddy, autoInvite: false }))

const CHATS_FAILED = 'Chat key restore from export'
const VAULT_POOL_FAILED = 'Vault pool restore'

function parse(text: string): unknown {
  try {
    return safeJsonParse(text)
  } catch {
    // The parser's message quotes the text, which holds keys.
    throw new InvalidAccountFileError()
  }
}

// ── Decryption ──

/** Decrypts texts that are sealed with the same salt. */
type Opener = (sealed: readonly SealedText[], salt: string) => Promise<string[]>

function openerOf(password: string, fileIterations: number | undefined): Opener {
  let counts = iterationCounts(fileIterations)
  return async (sealed, salt) => {
    const [opened, iterations] = await openWithAny(sealed, password, salt, counts)
    counts = [iterations]
    return opened
  }
}

/** Decrypts one text of an account file, trying the iteration counts that it may have. */
export async function decryptWithPassword(
  sealed: SealedText,
  password: string,
  salt: string,
  fileIterations?: number,
): Promise<string> {
  const [[text]] = await openWithAny([sealed], password, salt, iterationCounts(fileIterations))
  return text!
}

const iterationCounts = (fileIterations = ACCOUNT_FILE_ITERATIONS): number[] => [
  ...new Set([fileIterations, ACCOUNT_FILE_ITERATIONS, ACCOUNT_FILE_LEGACY_ITERATIONS]),
]

async function openWithAny(
  sealed: readonly SealedText[],
  password: string,
  salt: string,
  counts: readonly number[],
): Promise<[opened: string[], iterations: number]> {
  let failure: unknown
  for (const iterations of counts)
    try {
      const key = await deriveAccountFileKey(password, salt, iterations)
      return [
        await Promise.all(sealed.map((text) => decryptFromAccountFile(text, key))),
        iterations,
      ]
    } catch (error) {
      failure = error
    }
  throw failure instanceof Error ? failure : new Error('Decryption failed')
}

const MIN_ITERATIONS = 100_000
const MAX_ITERATIONS = 10_000_000

function readIterations(kdf: unknown): number | undefined {
  if (kdf === undefined) return undefined
  const { hash, iterations } = isRecord(kdf) ? kdf : {}
  if (hash !== ACCOUNT_FILE_HASH)
    throw new InvalidAccountFileError(`Unsupported key derivation hash in backup: ${String(hash)}`)
  const isAllowed =
    Number.isInteger(iterations) &&
    Number(iterations) >= MIN_ITERATIONS &&
    Number(iterations) <= MAX_ITERATIONS
  if (isAllowed) return Number(iterations)
  throw new InvalidAccountFileError(
    `Unsupported key derivation iterations in backup: ${String(iterations)}`,
  )
}
