import type { Table } from 'dexie'
import { packEnvelopePayload } from '@/protocol/crypto/payloads'
import { EncryptionManager } from '../crypto/encryption-manager'
import { getKeyStore, type KeyStore } from './key-store'
import {
  type ColdKeyRow,
  type HotKeyRow,
  type KeyDatabase,
  keyPorts,
  type PoolConfig,
  type SealedKeyRecord,
} from '../ports'
import { DEFAULT_PASSWORD, sealKeyForRecord, unsealPrivateKey } from './sealing'

type KeyRow = ColdKeyRow | HotKeyRow

/** What a row may hold of a private key. */
export type KeyMaterial = Partial<Pick<HotKeyRow, 'privateKey' | 'sealed' | 'source'>>

/** The record that decides how a locked store opens: one under a password of the user comes first. */
export async function sealAnchor(db: KeyDatabase): Promise<SealedKeyRecord | undefined> {
  const rows = [...(await db.coldKeys.toArray()), ...(await db.hotKeys.toArray())]
  const records = rows.flatMap(({ sealed }) => sealed ?? [])
  return records.find((record) => !record.byDefaultPassword) ?? records[0]
}

export async function sealForStorage(
  db: KeyDatabase,
  privateKey: string,
  store: KeyStore = getKeyStore(),
): Promise<SealedKeyRecord> {
  await store.ensureOpen(await sealAnchor(db))
  return store.seal(privateKey)
}

/** The row to write: its private key sealed, never in the clear. */
export async function sealedRecord<Row extends KeyRow>(
  db: KeyDatabase,
  row: Row,
  store: KeyStore = getKeyStore(),
): Promise<Row> {
  if (!row.privateKey) return row
  const { privateKey, ...kept } = row
  // Under another identity's password a hot key would stay locked when its own needs none.
  const cold = 'avatarId' in row ? await coldRecordOf(db, row.avatarId) : undefined
  const sealed = await (cold
    ? store.sealBeside(cold, privateKey)
    : sealForStorage(db, privateKey, store))
  return { ...kept, sealed } as Row // `Row` without its optional `privateKey` is still a `Row`
}

async function coldRecordOf(db: KeyDatabase, avatarId: string) {
  const avatar = await db.avatars.get(avatarId)
  return avatar && (await db.coldKeys.get(avatar.coldKeyId))?.sealed
}

export async function putColdKey(
  db: KeyDatabase,
  row: ColdKeyRow,
  store?: KeyStore,
): Promise<ColdKeyRow> {
  const sealed = await sealedRecord(db, row, store)
  await db.coldKeys.put(sealed)
  return sealed
}

export async function putHotKey(
  db: KeyDatabase,
  row: HotKeyRow,
  store?: KeyStore,
): Promise<HotKeyRow> {
  const sealed = await sealedRecord(db, row, store)
  await db.hotKeys.put(sealed)
  return sealed
}

export const coldKeySourceOf = (privateKey: string | null | undefined): ColdKeyRow['source'] =>
  privateKey ? 'local' : 'external'

/** The pool's row to write: a vault pool's private key rests sealed like all others. */
export async function sealedPool(
  pool: PoolConfig,
  db: KeyDatabase = keyPorts().database(),
  store?: KeyStore,
): Promise<PoolConfig> {
  const { vaultPrivateKey, ...row } = pool
  if (!vaultPrivateKey) return row
  return { ...row, sealed: await sealForStorage(db, vaultPrivateKey, store) }
}

/** The private key that proves a vault pool, if this device holds it. */
export async function openPoolKey(
  pool: PoolConfig,
  store: KeyStore = getKeyStore(),
): Promise<string | undefined> {
  return pool.vaultPrivateKey ?? (pool.sealed && store.open(pool.sealed))
}

/**
 * Seals a stored row anew: `reseal` gives the record, or nothing when the row may stay.
 * When another tab has changed the row meanwhile, its row is taken up instead.
 * Gives the row as it stands at last, or nothing when it has vanished.
 */
export async function resealRow<Row extends KeyRow>(
  db: KeyDatabase,
  table: Table<Row, string>,
  row: Row,
  reseal: (row: Row) => Promise<SealedKeyRecord | undefined>,
): Promise<Row | undefined> {
  const sealed = await reseal(row)
  if (!sealed) return row

  const { privateKey: _, ...kept } = row
  const next = { ...kept, sealed } as Row
  const stored = await db.transaction('rw', table, async () => {
    const found = await table.get(row.id)
    if (!found || !sameMaterial(found, row)) return found
    await table.put(next)
    return next
  })
  return !stored || stored === next ? stored : resealRow(db, table, stored, reseal)
}

/** Takes a private key out of the clear, as older rows hold it. */
export const sealPlainRow = <Row extends KeyRow>(
  db: KeyDatabase,
  table: Table<Row, string>,
  row: Row,
  store: KeyStore,
): Promise<Row | undefined> =>
  resealRow(db, table, row, async (seen) =>
    seen.sealed ? undefined : (await sealedRecord(db, seen, store)).sealed,
  )

/** The private key under a file's key, for the account file. Needs the password, not the store. */
export async function sealForBackup(
  db: KeyDatabase,
  record: SealedKeyRecord,
  fileKey: CryptoKey,
  password: string,
): Promise<string> {
  const privateKey = await opened(record, password).catch(async (wrong: unknown) => {
    // One password opens the whole file, also the keys of identities that need none here.
    const anchor = record.byDefaultPassword && (await sealAnchor(db))
    if (!anchor || anchor.byDefaultPassword) throw wrong
    await opened(anchor, password)
    return opened(record, DEFAULT_PASSWORD)
  })
  const { iv, ciphertext } = await new EncryptionManager().encryptSymmetric(privateKey, fileKey)
  return packEnvelopePayload(iv, ciphertext)
}

export const opened = async (record: SealedKeyRecord, password: string): Promise<string> =>
  unsealPrivateKey(record, await sealKeyForRecord(password, record))

export const sameMaterial = (one: KeyMaterial, other: KeyMaterial): boolean =>
  one.privateKey === other.privateKey &&
  one.source === other.source &&
  one.sealed?.data === other.sealed?.data &&
  one.sealed?.kdf.salt === other.sealed?.kdf.salt
