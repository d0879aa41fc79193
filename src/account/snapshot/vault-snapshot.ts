/*
 * Seals the text of an account snapshot for the holder of a private key, and turns decrypted text
 * back into a typed object. Serialising the object and decrypting the sealed text are left to the
 * callers. Reading parses the text, refuses a foreign version, and then checks the parts one by
 * one, so that one damaged chat or folder does not cost the account the rest.
 */
import { asFiniteNumber, isNonEmptyString, omitNullish } from '@/base/values'
import { folderRecordKey, parseFolderRecord } from '@/collections/personal/shared-folders'
import { encryptWithECDH, importPublicKeyForECDH } from '@/keys/crypto/did-crypto'
import { fieldsOf, isRecord, recordsIn, safeJsonParse } from '@/protocol/encoding'
import { isChatForm, isEncryptionMode, isInviteMode } from '@/protocol/trust/rules'
import type { ChatType, EncryptionMode, InviteMode } from '@/protocol/types'
import type { FolderRow } from '@/storage/schema'
import type { SettingStamps } from '@/storage/settings/stamps'
import type { Settings } from '@/storage/settings/registry'
import { folderRowOf } from '@/collections/personal/folder-rows'

/** The name under which snapshots are sent into the account's sync chat. */
export const VAULT_FILE = 'kiv-vault-v1.enc'

/** What the account's devices share besides their collections. Encrypted to the identity's hot key. */
export interface VaultSnapshot {
  v: 1
  avatarDid: string
  createdAt: string
  entries: VaultChatEntry[]
  /** Null if the picture was removed. */
  avatarImage?: string | null
  avatarImageStamp?: number
  settings?: Settings
  settingsStamps?: SettingStamps
  themeKey?: string
  folders?: FolderRow[]
  /** When each deleted folder was deleted. */
  folderTombstones?: SettingStamps
  vaultKeyPair?: VaultKeyPairEntry
}

export interface VaultChatEntry {
  chatId: string
  chatName: string
  /** The JSON of an `ExportedChatKey`. */
  metaKey: string
  contentKey?: string
  chatType?: ChatType
  encryptionMode?: EncryptionMode
  inviteMode?: InviteMode
  /** See `chatActivityForFile`. */
  lastActivity?: number
}

export interface VaultKeyPairEntry {
  publicKey: string
  privateKey: string
  createdAt?: string
}

/**
 * The result is JSON: `epk` is the ephemeral public key, `enc` the ciphertext. To decrypt it, the
 * recipient combines `epk` with the private half of the hot key, so the three fields must stay
 * together.
 */
export async function sealVaultSnapshot(text: string, hotPublicKey: string): Promise<string> {
  const recipient = await importPublicKeyForECDH(hotPublicKey)
  const { ephemeralPublicKey: epk, iv, encrypted: enc } = await encryptWithECDH(text, recipient)
  return JSON.stringify({ epk, iv, enc })
}

/** Reads the decrypted text of a snapshot. Drops the parts that it cannot use. */
export function readVaultSnapshot(text: string): VaultSnapshot {
  const fields = parse(text)
  const { v, avatarDid, createdAt, entries, avatarImage, settings, themeKey } = fields
  // The comparison is strict, so a missing version and the string "1" are refused too. It comes
  // before any other field is used, as another version may give the same names a different
  // meaning.
  if (v !== 1) throw new Error(`Unknown vault version: ${String(v)}`)
  // The picture is spread apart from the other optional fields because its null has a meaning, and
  // `omitNullish` would drop it. A value such as 5 fails both tests and leaves the field out.
  return {
    v,
    avatarDid: String(avatarDid),
    createdAt: String(createdAt),
    entries: recordsIn(entries).flatMap(readEntry),
    ...((avatarImage === null || typeof avatarImage === 'string') && { avatarImage }),
    ...omitNullish({
      avatarImageStamp: asFiniteNumber(fields.avatarImageStamp),
      settings: isRecord(settings) ? settings : undefined,
      settingsStamps: readStamps(fields.settingsStamps),
      themeKey: isNonEmptyString(themeKey) ? themeKey : undefined,
      folders: recordsIn(fields.folders).flatMap(readFolder),
      folderTombstones: readStamps(fields.folderTombstones),
      vaultKeyPair: readKeyPair(fields.vaultKeyPair),
    }),
  }
}

function parse(text: string): Record<string, unknown> {
  try {
    return fieldsOf(safeJsonParse(text))
  } catch {
    // The parser's message quotes the text, which holds keys and must not reach a log.
    throw new Error('The vault snapshot is not JSON')
  }
}

/**
 * Returns a list of one or none, so that `flatMap` drops an unusable entry. Only the id and
 * `metaKey` are required. An entry with the id 'x', a `metaKey`, no name and an unknown `chatType`
 * becomes a chat named 'x' without a type.
 */
function readEntry(entry: Record<string, unknown>): VaultChatEntry[] {
  const { chatId, chatName, metaKey, contentKey, chatType, encryptionMode, inviteMode } = entry
  if (!isNonEmptyString(chatId) || !isNonEmptyString(metaKey)) return []
  return [
    {
      chatId,
      metaKey,
      chatName: isNonEmptyString(chatName) ? chatName : chatId,
      ...(isNonEmptyString(contentKey) && { contentKey }),
      ...(isChatForm(chatType) && { chatType }),
      ...(isEncryptionMode(encryptionMode) && { encryptionMode }),
      ...(isInviteMode(inviteMode) && { inviteMode }),
      ...omitNullish({ lastActivity: asFiniteNumber(entry.lastActivity) }),
    },
  ]
}

function readFolder(row: Record<string, unknown>): FolderRow[] {
  const { id, name, order, icon, conditions, includedChatIds, excludedChatIds, stamp } = row
  if (!isNonEmptyString(id) || row.isSystem) return []
  // The row is rewritten under the short names of a folder record, so that `parseFolderRecord` can
  // check it and no second set of checks is needed here.
  const lists = { cs: conditions, inc: includedChatIds, exc: excludedChatIds }
  const state = { n: name, or: order, ic: icon, st: stamp, ...lists }
  const folder = parseFolderRecord(folderRecordKey(id), state)
  return folder ? [folderRowOf(folder)] : []
}

/**
 * Bad stamps are dropped singly: `{ a: 5, b: 'x' }` gives `{ a: 5 }`. Only a value that is no
 * record gives undefined, which leaves the whole field out.
 */
const readStamps = (value: unknown): SettingStamps | undefined =>
  isRecord(value)
    ? Object.fromEntries(
        Object.entries(value).flatMap(([key, stamp]) =>
          typeof stamp === 'number' && Number.isFinite(stamp) ? [[key, stamp]] : [],
        ),
      )
    : undefined

/**
 * Half a pair is of no use, so both keys must be there. A bad creation time costs only that field.
 */
function readKeyPair(value: unknown): VaultKeyPairEntry | undefined {
  const { publicKey, privateKey, createdAt } = fieldsOf(value)
  if (!isNonEmptyString(publicKey) || !isNonEmptyString(privateKey)) return undefined
  return { publicKey, privateKey, ...(isNonEmptyString(createdAt) && { createdAt }) }
}
