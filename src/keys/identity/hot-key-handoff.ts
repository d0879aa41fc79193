/*
 * Moves hot keys between an avatar's devices by way of its cold key. Each incoming entry is
 * decrypted through the cold key access, checked against its claimed public key, and only then
 * stored. A bad entry is counted and skipped, so it does not stop the rest.
 */
import {
  ECIES_EPHEMERAL_LENGTH,
  ECIES_IV_LENGTH,
  openBox,
  sealToPublicKey as sealHotKeyForAccount,
} from '@/protocol/crypto/boxes'
import { base64ToUint8Array, getCrypto, secureId } from '@/protocol/encoding'
import type { ColdKeyAccess } from './key-access'
import type { KeyStore } from '../sealed/key-store'
import type { HotKeyEntry } from '../ports'
import type { HotKeyRow, KeyDatabase } from '../rows'
import { putHotKey } from '../sealed/sealed-keys'

/** Encrypts a hot key to the avatar's cold key, so that the user's other devices can import it. */
export { sealHotKeyForAccount }

/**
 * The ciphertext follows the ephemeral key and the IV in the box.
 */
const CIPHERTEXT_AT = ECIES_EPHEMERAL_LENGTH + ECIES_IV_LENGTH
const TAG_LENGTH = 16

export async function openHotKeyForAccount(
  avatarId: string,
  wk: string,
  cold: ColdKeyAccess,
): Promise<string> {
  const box = base64ToUint8Array(wk)
  // Rejects a box too short for even an empty ciphertext with its tag, before the cold key is
  // used.
  if (box.length < CIPHERTEXT_AT + TAG_LENGTH) throw new Error('обёртка hot-ключа короче возможной')
  return openBox(box, (ephemeral) => cold.deriveSharedSecret(avatarId, ephemeral))
}

/** Whether the private and public key belong to the same key pair. */
export async function privateKeyMatches(privateKey: string, publicKey: string): Promise<boolean> {
  const { subtle } = getCrypto()
  // Both keys are reduced to their public point, since a private EC key exported as JWK also
  // carries x and y. They must be imported as extractable for that export. WebCrypto requires at
  // least one usage for a private key and none for a public ECDH key, hence the different lists.
  const pointOf = async (format: 'pkcs8' | 'spki', text: string, usages: KeyUsage[]) => {
    const algorithm = { name: 'ECDH', namedCurve: 'P-256' }
    const key = await subtle.importKey(format, base64ToUint8Array(text), algorithm, true, usages)
    const { x, y } = await subtle.exportKey('jwk', key)
    return `${x} ${y}`
  }
  return (
    (await pointOf('pkcs8', privateKey, ['deriveBits'])) === (await pointOf('spki', publicKey, []))
  )
}

export interface AdoptHotKeysDeps {
  db: KeyDatabase
  cold: ColdKeyAccess
  store?: KeyStore | undefined
}

/**
 * Imports hot keys published by the avatar's other devices. Does not change which key is current.
 */
export async function adoptHotKeys(
  { db, cold, store }: AdoptHotKeysDeps,
  avatar: { id: string; did: string },
  entries: readonly HotKeyEntry[],
): Promise<{ adopted: number; refused: number }> {
  const rows = await db.hotKeys.where({ avatarId: avatar.id }).toArray()
  const own = new Set(rows.map(({ publicKey }) => publicKey))
  const count = { adopted: 0, refused: 0 }
  for (const entry of entries) {
    // Known keys count as neither adopted nor refused. With A already stored, the entries A, B, B
    // and an unreadable C give one adopted and one refused.
    if (own.has(entry.pk)) continue
    const privateKey = await provenKeyOf(avatar.id, entry, cold)
    if (privateKey === null) {
      count.refused++
      continue
    }
    await putHotKey(db, hotKeyRow(avatar.id, entry, privateKey), store)
    // Added only after the write succeeds, so a later entry with the same public key is still
    // tried if the earlier one was refused.
    own.add(entry.pk)
    count.adopted++
  }
  return count
}

async function provenKeyOf(
  avatarId: string,
  { pk, wk }: HotKeyEntry,
  cold: ColdKeyAccess,
): Promise<string | null> {
  // Any failure to decrypt or import ends as null, as a mismatched pair does, so the caller sees
  // one kind of refusal.
  try {
    const privateKey = await openHotKeyForAccount(avatarId, wk, cold)
    if (await privateKeyMatches(privateKey, pk)) return privateKey
    console.warn('[HotKeys] Развёрнутый ключ не сходится со своим публичным — отвергнут')
  } catch (error) {
    console.warn('[HotKeys] Ключ из коллекции не разворачивается своим cold:', error)
  }
  return null
}

/**
 * The id is made on this device, while both dates come from the entry rather than from the time of
 * import.
 */
function hotKeyRow(avatarId: string, { pk, at }: HotKeyEntry, privateKey: string): HotKeyRow {
  const createdAt = new Date(at)
  return {
    id: secureId('hot'),
    avatarId,
    publicKey: pk,
    privateKey,
    createdAt,
    validFrom: createdAt,
  }
}
