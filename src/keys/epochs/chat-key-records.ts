import { sha256 } from '@noble/hashes/sha2.js'
import {
  base64ToUint8Array,
  base64UrlToBase64,
  bytesToHex,
  getCrypto,
  isRecord,
  safeJsonParse,
  utf8,
} from '@/protocol/encoding'
import type { ChatKeyRow, ChatKeyType } from '../rows'

/** A chat key row with its key imported as a `CryptoKey`. */
export interface ChatKeyRecord extends Omit<ChatKeyRow, 'key' | 'keyType'> {
  key: CryptoKey
  keyType: ChatKeyType
}

export interface ChatKeyPair<Key> {
  metaKey: Key
  contentKey: Key
}

/** The export format of a chat key, usually passed around as a JSON string. */
export interface ExportedChatKey {
  id: string
  chatId: string
  key: JsonWebKey
  version: number
  /** ISO 8601 */
  validFrom: string
  validTo?: string
  keyType: ChatKeyType
}

/** An epoch's exported metadata and content keys, sent in reply to a key request. */
export interface EpochAnswer {
  meta: string
  content: string
  fingerprint: string
  contentFingerprint: string
}

/** The keys of the next epoch, generated but not yet stored. */
export interface PreparedEpoch {
  version: number
  meta: CryptoKey
  content: CryptoKey
}

/** Thrown when a key offered for one chat carries the id of another. */
export class ForeignChatKeyError extends Error {
  override readonly name = 'ForeignChatKeyError'

  constructor(
    readonly chatId: string,
    readonly named: unknown,
  ) {
    super(`Ключ предложен чату ${chatId}, а назван ключом другого чата`)
  }
}

export class ChatKeysMissingError extends Error {
  override readonly name = 'ChatKeysMissingError'

  constructor(
    readonly chatId: string,
    message: string,
  ) {
    super(message)
  }
}

// ── Key material ──

const AES = { name: 'AES-GCM', length: 256 }
const BOTH_WAYS: KeyUsage[] = ['encrypt', 'decrypt']

export const generateChatKey = (): Promise<CryptoKey> =>
  getCrypto().subtle.generateKey(AES, true, BOTH_WAYS)

export const importJwk = (jwk: JsonWebKey, usages = BOTH_WAYS): Promise<CryptoKey> =>
  getCrypto().subtle.importKey('jwk', jwk, AES, true, usages)

export const exportJwk = (key: CryptoKey): Promise<JsonWebKey> =>
  getCrypto().subtle.exportKey('jwk', key)

/** Returns a JWK given either as a JSON string or as an object. */
export const parseJwk = (source: unknown): JsonWebKey =>
  (typeof source === 'string' ? safeJsonParse(source) : source) as JsonWebKey // validated on import

export function materialFingerprint(source: string | JsonWebKey): string {
  const { k } = parseJwk(source)
  const bytes = k
    ? base64ToUint8Array(base64UrlToBase64(k.replace(/=+$/, '')))
    : utf8(typeof source === 'string' ? source : JSON.stringify(source))
  return bytesToHex(sha256(bytes).subarray(0, 6))
}

/** Builds a key's row id. It is deterministic, so importing the same key twice yields one row. */
export const storedKeyId = (
  chatId: string,
  type: ChatKeyType,
  version: number,
  jwk: string | JsonWebKey,
): string => `${epochId(chatId, type, version)}-${materialFingerprint(jwk)}`

const epochId = (chatId: string, type: ChatKeyType, version: number) =>
  `${chatId}-${type}-v${version}`

// ── Conversion between records, rows and exports ──

export async function newKeyRecord(
  chatId: string,
  keyType: ChatKeyType,
  version: number,
  key: CryptoKey,
  createdBy: 'current-user' | 'imported',
): Promise<ChatKeyRecord> {
  const id = storedKeyId(chatId, keyType, version, await exportJwk(key))
  const now = new Date()
  return { id, chatId, key, version, validFrom: now, createdBy, createdAt: now, keyType }
}

export const toChatKeyRow = async (record: ChatKeyRecord): Promise<ChatKeyRow> => ({
  ...record,
  key: JSON.stringify(await exportJwk(record.key)),
})

export async function serializeKey({
  id,
  chatId,
  key,
  version,
  validFrom,
  validTo,
  keyType,
}: ChatKeyRecord): Promise<string> {
  const jwk = await exportJwk(key)
  return JSON.stringify({ id, chatId, key: jwk, version, validFrom, validTo, keyType })
}

/** Exports the current keys of a chat from its rows. Returns null unless it has both. */
export function exportCurrentRows(rows: readonly ChatKeyRow[]): ChatKeyPair<string> | null {
  const chain = sortNewestFirst(rows.map((row) => ({ ...row, keyType: row.keyType ?? 'meta' })))
  const meta = chooseKey(encryptionKeys(chain, 'meta'))
  const content = chooseKey(encryptionKeys(chain, 'content'))
  return meta && content && { metaKey: serializeRow(meta), contentKey: serializeRow(content) }
}

function serializeRow({ id, chatId, key, version, validFrom, validTo, keyType }: ChatKeyRow) {
  return JSON.stringify({ id, chatId, key: readJwk(key), version, validFrom, validTo, keyType })
}

/** Unlike the parser's own error, the one thrown for a damaged key does not quote it. */
function readJwk(source: string | JsonWebKey): JsonWebKey {
  try {
    const jwk = parseJwk(source)
    if (jwk.k) return jwk
  } catch {}
  throw new Error('ключ чата повреждён')
}

export const exportRawKey = async (
  key: CryptoKey,
  chatId: string,
  version: number,
  keyType: ChatKeyType,
): Promise<string> =>
  JSON.stringify({
    id: epochId(chatId, keyType, version),
    chatId,
    key: await exportJwk(key),
    version,
    validFrom: new Date(),
    keyType,
  })

export async function exportEpoch(
  meta: ChatKeyRecord,
  content: ChatKeyRecord,
): Promise<EpochAnswer> {
  return {
    meta: await serializeKey(meta),
    content: await serializeKey(content),
    fingerprint: materialFingerprint(await exportJwk(meta.key)),
    contentFingerprint: materialFingerprint(await exportJwk(content.key)),
  }
}

/** A parsed exported key whose chat id has not been checked yet. */
export interface OfferedKey {
  chatId: unknown
  keyType: ChatKeyType
  version: number
  jwk: JsonWebKey
  /** Milliseconds, or NaN if the date is invalid. */
  validFrom: number
  validTo?: Date
}

export function parseKeyExport(source: string | object): Record<string, unknown> {
  const record = typeof source === 'string' ? safeJsonParse(source) : source
  if (!isRecord(record)) throw new Error('ключ чата не прочитан: это не запись ключа')
  return record
}

export function readExportedKey(
  source: string | object,
  fallback: ChatKeyType = 'meta',
): OfferedKey {
  const { chatId, keyType, version, key, validFrom, validTo } = parseKeyExport(source)
  const refused = (lacking: string) =>
    new Error(`ключ чата ${String(chatId).slice(-12)} не записан: в записи нет ${lacking}`)

  if (!isEpochVersion(version)) throw refused('номера эпохи')
  if (!key) throw refused('материала ключа')
  return {
    chatId,
    keyType: keyType === 'meta' || keyType === 'content' ? keyType : fallback,
    version,
    jwk: parseJwk(key),
    validFrom: timeOf(validFrom),
    ...(Boolean(validTo) && { validTo: new Date(timeOf(validTo)) }),
  }
}

/**
 * The version must be a number. A string would slip past the future-epoch check, sort as newest and
 * corrupt later versions.
 */
const isEpochVersion = (version: unknown): version is number =>
  Number.isFinite(version) && (version as number) >= 1

const timeOf = (value: unknown): number =>
  value instanceof Date ? value.getTime() : typeof value === 'string' ? Date.parse(value) : NaN

/** Parses a key offered for this chat. Throws `ForeignChatKeyError` if it belongs to another. */
export function readKeyForChat(
  chatId: string,
  source: string | object,
  fallback: ChatKeyType,
): OfferedKey {
  const offered = readExportedKey(source, fallback)
  if (offered.chatId !== chatId) throw new ForeignChatKeyError(chatId, offered.chatId)
  return offered
}

export async function importOfferedKey(
  chatId: string,
  { keyType, version, jwk, validFrom, validTo }: OfferedKey,
): Promise<ChatKeyRecord> {
  const now = new Date()
  return {
    id: storedKeyId(chatId, keyType, version, jwk),
    chatId,
    key: await importJwk(jwk),
    version,
    // Clamp to now: if the sender's clock is ahead of ours, the key would be unusable until we
    // catch up.
    validFrom: new Date(Math.min(validFrom || 0, now.getTime())),
    ...(validTo && { validTo }),
    createdBy: 'imported',
    createdAt: now,
    keyType,
  }
}

// ── Ordering and selection ──

/** Marks a key that a member gave us on request, rather than through a rotation event. */
export const GIVEN_ON_REQUEST = 'given-on-request'

/** Marks a given key that no rotation event has announced. The member may have made it up. */
export const UNANNOUNCED = 'unannounced'

export const isGiven = ({ reason }: { reason?: string }): boolean =>
  reason === GIVEN_ON_REQUEST || reason === UNANNOUNCED

/** What the selection of keys looks at. The key itself may be imported or not. */
type EpochKey = Omit<ChatKeyRecord, 'key'>

/** Sorts keys by epoch, newest first, then by id descending. */
export const sortNewestFirst = <Key extends EpochKey>(keys: readonly Key[]): Key[] =>
  [...keys].sort((a, b) => b.version - a.version || (a.id < b.id ? 1 : -1))

export const filterByKeyType = <Key extends EpochKey>(
  chain: readonly Key[],
  type: ChatKeyType,
): Key[] => chain.filter(({ keyType }) => keyType === type)

/** Returns the keys of one type that may encrypt. Unannounced ones only decrypt, unless there are no others. */
export function encryptionKeys<Key extends EpochKey>(
  chain: readonly Key[],
  type: ChatKeyType,
): Key[] {
  const keys = filterByKeyType(chain, type)
  const announced = keys.filter(({ reason }) => reason !== UNANNOUNCED)
  return announced.length ? announced : keys
}

export function nextEpochVersion(...versions: number[]): number {
  const newest = Math.max(0, ...versions)
  const now = Date.now()
  return now > newest ? now : newest + 1
}

/**
 * Picks the key to use from keys of one type, sorted newest first. Without a version it picks from
 * the newest epoch, falling back to the newest valid key and then to the newest key.
 */
export function chooseKey<Key extends EpochKey>(keys: readonly Key[], version = 0): Key | null {
  const valid = keys.filter(isValid)
  const chosen = lastProven(validKeysOfEpoch(keys, version))
  return chosen ?? (version ? null : (valid[0] ?? keys[0] ?? null))
}

/** Returns the valid keys of the given epoch, or of the newest epoch if `version` is 0. */
export function validKeysOfEpoch<Key extends EpochKey>(keys: readonly Key[], version = 0): Key[] {
  const target = version || keys[0]?.version
  return keys.filter((key) => key.version === target && isValid(key))
}

/**
 * Returns the key of one type that the chat used in an epoch, even if it has expired. A given one, which may
 * be made up, is returned only if we have no other.
 */
export const keyUsedInEpoch = (
  chain: readonly ChatKeyRecord[],
  type: ChatKeyType,
  version: number,
): ChatKeyRecord | undefined =>
  lastProven(
    encryptionKeys(
      chain.filter((key) => key.version === version),
      type,
    ),
  )

/** Returns the key that most recently decrypted traffic, or the first key if none has. */
const lastProven = <Key extends EpochKey>(keys: readonly Key[]): Key | undefined =>
  keys.reduce<Key | undefined>(
    (best, key) => (best && provenAtMs(best) >= provenAtMs(key) ? best : key),
    undefined,
  )

export const provenAtMs = ({ provenAt }: EpochKey): number => Number(provenAt ?? 0)

/**
 * Whether a key is within its validity period. `validFrom` counts as reached if it is invalid or
 * was already past when the key was stored, because the clock may have been set back since.
 */
const isValid = ({ createdAt, validFrom, validTo }: EpochKey): boolean =>
  !(Number(validFrom) > Math.max(Date.now(), Number(createdAt))) &&
  (!validTo || Number(validTo) > Date.now())
