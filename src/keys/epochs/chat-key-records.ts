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
import type { ChatKeyRow, ChatKeyType } from '../ports'

/** One key of a chat's epoch, ready for use. */
export interface ChatKeyRecord extends Omit<ChatKeyRow, 'key' | 'keyType'> {
  key: CryptoKey
  keyType: ChatKeyType
}

/** A key as it is handed over, mostly as JSON text. */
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

/** Both keys of one epoch for somebody who lacks them, as exported texts. */
export interface EpochAnswer {
  meta: string
  content: string
  fingerprint: string
  contentFingerprint: string
}

/** The keys of an epoch that a rotation is about to open. */
export interface PreparedEpoch {
  version: number
  meta: CryptoKey
  content: CryptoKey
}

/** A key was offered for one chat and names another. */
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

// ── Handles and materials ──

const AES = { name: 'AES-GCM', length: 256 }
const BOTH_WAYS: KeyUsage[] = ['encrypt', 'decrypt']

export const generateChatKey = (): Promise<CryptoKey> =>
  getCrypto().subtle.generateKey(AES, true, BOTH_WAYS)

export const importJwk = (jwk: JsonWebKey, usages = BOTH_WAYS): Promise<CryptoKey> =>
  getCrypto().subtle.importKey('jwk', jwk, AES, true, usages)

export const exportJwk = (key: CryptoKey): Promise<JsonWebKey> =>
  getCrypto().subtle.exportKey('jwk', key)

/** Reads a JWK that stands as text or as itself. */
export const jwkOf = (source: unknown): JsonWebKey =>
  (typeof source === 'string' ? safeJsonParse(source) : source) as JsonWebKey // the platform judges it

export function materialFingerprint(source: string | JsonWebKey): string {
  const { k } = jwkOf(source)
  const bytes = k
    ? base64ToUint8Array(base64UrlToBase64(k.replace(/=+$/, '')))
    : utf8(typeof source === 'string' ? source : JSON.stringify(source))
  return bytesToHex(sha256(bytes).subarray(0, 6))
}

/** The same material of the same epoch always gets the same id, so it fills one row. */
export const storedKeyId = (
  chatId: string,
  type: ChatKeyType,
  version: number,
  jwk: string | JsonWebKey,
): string => `${epochId(chatId, type, version)}-${materialFingerprint(jwk)}`

const epochId = (chatId: string, type: ChatKeyType, version: number) =>
  `${chatId}-${type}-v${version}`

// ── Forms ──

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

export const rowOf = async (record: ChatKeyRecord): Promise<ChatKeyRow> => ({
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

export async function answerOf(meta: ChatKeyRecord, content: ChatKeyRecord): Promise<EpochAnswer> {
  return {
    meta: await serializeKey(meta),
    content: await serializeKey(content),
    fingerprint: materialFingerprint(await exportJwk(meta.key)),
    contentFingerprint: materialFingerprint(await exportJwk(content.key)),
  }
}

/** What somebody offers as a chat's key, read but not yet believed. */
export interface OfferedKey {
  chatId: unknown
  keyType: ChatKeyType
  version: number
  jwk: JsonWebKey
  /** Milliseconds; NaN when unreadable. */
  validFrom: number
  validTo?: Date
}

export function parseExport(source: string | object): Record<string, unknown> {
  const record = typeof source === 'string' ? safeJsonParse(source) : source
  if (!isRecord(record)) throw new Error('ключ чата не прочитан: это не запись ключа')
  return record
}

export function readExportedKey(
  source: string | object,
  fallback: ChatKeyType = 'meta',
): OfferedKey {
  const { chatId, keyType, version, key, validFrom, validTo } = parseExport(source)
  const refused = (lacking: string) =>
    new Error(`ключ чата ${String(chatId).slice(-12)} не записан: в записи нет ${lacking}`)

  if (!isEpochVersion(version)) throw refused('номера эпохи')
  if (!key) throw refused('материала ключа')
  return {
    chatId,
    keyType: keyType === 'meta' || keyType === 'content' ? keyType : fallback,
    version,
    jwk: jwkOf(key),
    validFrom: timeOf(validFrom),
    ...(Boolean(validTo) && { validTo: new Date(timeOf(validTo)) }),
  }
}

/** A text would pass the time rule, count as the newest and spoil the versions after it. */
const isEpochVersion = (version: unknown): version is number =>
  Number.isFinite(version) && (version as number) >= 1

const timeOf = (value: unknown): number =>
  value instanceof Date ? value.getTime() : typeof value === 'string' ? Date.parse(value) : NaN

/** Reads a key that was offered for this chat. Fails when it names another. */
export function readKeyFor(
  chatId: string,
  source: string | object,
  fallback: ChatKeyType,
): OfferedKey {
  const offered = readExportedKey(source, fallback)
  if (offered.chatId !== chatId) throw new ForeignChatKeyError(chatId, offered.chatId)
  return offered
}

export async function importedRecord(
  chatId: string,
  { keyType, version, jwk, validFrom, validTo }: OfferedKey,
): Promise<ChatKeyRecord> {
  const now = new Date()
  return {
    id: storedKeyId(chatId, keyType, version, jwk),
    chatId,
    key: await importJwk(jwk),
    version,
    // By a slow clock the giver's "now" is still to come, and nothing could be sealed till then.
    validFrom: new Date(Math.min(validFrom || 0, now.getTime())),
    ...(validTo && { validTo }),
    createdBy: 'imported',
    createdAt: now,
    keyType,
  }
}

// ── Order and choice ──

/** Newest epoch first; within one, greater ids first. */
export const inChainOrder = (keys: readonly ChatKeyRecord[]): ChatKeyRecord[] =>
  [...keys].sort((a, b) => b.version - a.version || (a.id < b.id ? 1 : -1))

export const ofType = (chain: readonly ChatKeyRecord[], type: ChatKeyType): ChatKeyRecord[] =>
  chain.filter(({ keyType }) => keyType === type)

export function nextEpochVersion(...versions: number[]): number {
  const newest = Math.max(0, ...versions)
  const now = Date.now()
  return now > newest ? now : newest + 1
}

/**
 * The key to use among those of one stream, in chain order. Without a version it is the current one:
 * of the newest epoch if that has a valid key, else the next best.
 */
export function chooseKey(keys: readonly ChatKeyRecord[], version = 0): ChatKeyRecord | null {
  const valid = keys.filter(isValid)
  const chosen = lastProven(rivalsFor(keys, version))
  return chosen ?? (version ? null : (valid[0] ?? keys[0] ?? null))
}

/** The valid keys of the asked epoch, or of the newest. */
export function rivalsFor(keys: readonly ChatKeyRecord[], version = 0): ChatKeyRecord[] {
  const target = version || keys[0]?.version
  return keys.filter((key) => key.version === target && isValid(key))
}

/** The key that a chat used in an epoch, which may be closed by now. */
export const keyOfEpoch = (
  keys: readonly ChatKeyRecord[],
  version: number,
): ChatKeyRecord | undefined => lastProven(keys.filter((key) => key.version === version))

/** The key under which traffic opened last; before any proof, the first. */
const lastProven = (keys: readonly ChatKeyRecord[]): ChatKeyRecord | undefined =>
  keys.reduce<ChatKeyRecord | undefined>(
    (best, key) => (best && provenTime(best) >= provenTime(key) ? best : key),
    undefined,
  )

export const provenTime = ({ provenAt }: ChatKeyRecord): number => Number(provenAt ?? 0)

/**
 * A start that cannot be read counts as past. So does one that was past when the key was stored: the
 * clock may have been set back since.
 */
const isValid = ({ createdAt, validFrom, validTo }: ChatKeyRecord): boolean =>
  !(Number(validFrom) > Math.max(Date.now(), Number(createdAt))) &&
  (!validTo || Number(validTo) > Date.now())
