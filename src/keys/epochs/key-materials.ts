import {
  type ChatKeyRecord,
  importJwk,
  isGiven,
  parseJwk,
  materialFingerprint,
  readExportedKey,
  readKeyForChat,
} from './chat-key-records'
import { openUnder } from './epoch-seals'
import type { ChatKeyRow, ChatKeyType, KeyDatabase } from '../rows'

// These queries read the database rather than the cache, because another tab may have stored keys.

/** The encrypted parts of an envelope that is waiting for its key. */
export interface WaitingEnvelope {
  /** The encrypted metadata. */
  sealed?: string
  /** The encrypted content. */
  payload?: string
}

export interface EpochMaterials {
  /** Whether the offered key is already stored. */
  has: boolean
  /** Number of distinct keys stored for the same epoch and key type. */
  distinct: number
}

/** Returns the fingerprints of a chat's metadata and content keys, newest epoch last. */
export async function askFingerprints(db: KeyDatabase, chatId: string): Promise<string[]> {
  const rows = await db.chatKeys.where({ chatId }).toArray()
  return rows
    .filter(({ keyType }) => keyType === 'meta' || keyType === 'content')
    .sort((a, b) => a.version - b.version || byId(a, b))
    .flatMap(fingerprintOf)
}

export async function epochFingerprints(
  db: KeyDatabase,
  chatId: string,
  type: ChatKeyType = 'meta',
): Promise<string[]> {
  const rows = await db.chatKeys.where({ chatId }).toArray()
  return rows.filter(isOf(type)).sort(byId).flatMap(fingerprintOf)
}

/** Set `countsGiven` to false to leave out keys that members gave us on request when counting. */
export async function epochMaterials(
  db: KeyDatabase,
  chatId: string,
  keyText: string,
  countsGiven = true,
): Promise<EpochMaterials> {
  const { keyType, version, jwk } = readKeyForChat(chatId, keyText, 'meta')
  const rows = await rowsOfEpoch(db, chatId, keyType, version)
  const counted = rows.filter((row) => countsGiven || !isGiven(row))
  return {
    has: rows.flatMap(fingerprintOf).includes(materialFingerprint(jwk)),
    distinct: new Set(counted.flatMap(fingerprintOf)).size,
  }
}

export async function hasKeyMaterial(
  db: KeyDatabase,
  chatId: string,
  type: ChatKeyType,
  version: number,
  k: string | undefined,
): Promise<boolean> {
  if (!k) return false
  const rows = await rowsOfEpoch(db, chatId, type, version)
  return rows.some(({ key }) => readable(() => parseJwk(key).k)[0] === k)
}

/** Whether an offered key decrypts any of the given envelopes. */
export async function materialOpensAny(
  keyText: string,
  frames: readonly WaitingEnvelope[],
): Promise<boolean> {
  const { keyType, jwk } = readExportedKey(keyText)
  const key = await importJwk(jwk, ['decrypt'])
  for (const { sealed, payload } of frames) {
    const part = keyType === 'content' ? payload : sealed
    if (part && (await opens(key, part))) return true
  }
  return false
}

export const opens = (key: ChatKeyRecord['key'], part: string): Promise<boolean> =>
  openUnder(key, part).then(
    () => true,
    () => false,
  )

const rowsOfEpoch = async (db: KeyDatabase, chatId: string, type: ChatKeyType, version: number) =>
  (await db.chatKeys.where({ chatId, version }).toArray()).filter(isOf(type))

const isOf =
  (type: ChatKeyType) =>
  ({ keyType = 'meta' }: ChatKeyRow): boolean =>
    keyType === type

const byId = (a: ChatKeyRow, b: ChatKeyRow) => (a.id < b.id ? -1 : 1)

const fingerprintOf = ({ key }: ChatKeyRow): string[] => readable(() => materialFingerprint(key))

/**
 * Returns the result in an array, or an empty array if `read` throws (a row with an invalid JWK).
 */
function readable<Value>(read: () => Value): Value[] {
  try {
    return [read()]
  } catch {
    return []
  }
}
