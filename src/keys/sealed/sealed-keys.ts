import type { Table } from 'dexie'
import { encryptForAccountFile } from '../account-file/account-file-format'
import { getKeyStore, type KeyStore } from './key-store'
import { keyPorts } from '../ports'
import type { ColdKeyRow, HotKeyRow, KeyDatabase, PoolConfig, SealedKeyRecord } from '../rows'
import { DEFAULT_PASSWORD, sealKeyForRecord, unsealPrivateKey } from './sealing'

type KeyRow = ColdKeyRow | HotKeyRow

/** The fields of a row that describe its private key. */
export type KeyMaterial = Partial<Pick<HotKeyRow, 'privateKey' | 'sealed' | 'source'>>

/**
 * Returns the record that decides how the key store is unlocked, preferring one sealed with a user
 * password.
 */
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
  await store.ensureKeyStoreOpen(await sealAnchor(db))
  return store.sealWithKeyStore(privateKey)
}

/** Returns the row ready for storage, with its plaintext private key replaced by a sealed one. */
export async function sealedRecord<Row extends KeyRow>(
  db: KeyDatabase,
  row: Row,
  store: KeyStore = getKeyStore(),
): Promise<Row> {
  if (!row.privateKey) return row
  const { privateKey, ...kept } = row
  // Seal a hot key like its own avatar's cold key. With another avatar's password it could stay
  // locked when it should not.
  const cold = 'avatarId' in row ? await coldRecordOf(db, row.avatarId) : undefined
  const sealed = await (cold
    ? store.sealWithSameKey(cold, privateKey)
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

/** Returns the pool row ready for storage, with a vault pool's private key sealed. */
export async function sealPoolKey(
  pool: PoolConfig,
  db: KeyDatabase = keyPorts.get().database(),
  store?: KeyStore,
): Promise<PoolConfig> {
  const { vaultPrivateKey, ...row } = pool
  if (!vaultPrivateKey) return row
  return { ...row, sealed: await sealForStorage(db, vaultPrivateKey, store) }
}

/**
 * Returns the private key that authenticates to a vault pool, or undefined if this device lacks it.
 */
export async function openPoolKey(
  pool: PoolConfig,
  store: KeyStore = getKeyStore(),
): Promise<string | undefined> {
  return pool.vaultPrivateKey ?? (pool.sealed && store.openWithKeyStore(pool.sealed))
}

/**
 * Reseals a stored row. `reseal` returns the new record, or undefined to leave the row unchanged.
 * If another tab changes the row in the meantime, retries with that version. Returns the final row,
 * or undefined if it was deleted.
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
    if (!found || !isSameKeyMaterial(found, row)) return found
    await table.put(next)
    return next
  })
  return !stored || stored === next ? stored : resealRow(db, table, stored, reseal)
}

/** Seals a legacy row that stores its private key in plaintext. */
export const sealPlainRow = <Row extends KeyRow>(
  db: KeyDatabase,
  table: Table<Row, string>,
  row: Row,
  store: KeyStore,
): Promise<Row | undefined> =>
  resealRow(db, table, row, async (seen) =>
    seen.sealed ? undefined : (await sealedRecord(db, seen, store)).sealed,
  )

/** Re-encrypts a sealed private key with an account file's key. */
export const sealForBackup = async (
  db: KeyDatabase,
  record: SealedKeyRecord,
  fileKey: CryptoKey,
  password: string,
): Promise<string> => encryptForAccountFile(await openForBackup(db, record, password), fileKey)

/**
 * Decrypts a private key for an account file. Requires the password even if the store is unlocked.
 */
export async function openForBackup(
  db: KeyDatabase,
  record: SealedKeyRecord,
  password: string,
): Promise<string> {
  try {
    return await unsealWithPassword(record, password)
  } catch (wrong) {
    // One password covers the whole export, including keys that have no password on this device.
    const anchor = record.byDefaultPassword && (await sealAnchor(db))
    if (!anchor || anchor.byDefaultPassword) throw wrong
    await unsealWithPassword(anchor, password)
    return unsealWithPassword(record, DEFAULT_PASSWORD)
  }
}

export const unsealWithPassword = async (
  record: SealedKeyRecord,
  password: string,
): Promise<string> => unsealPrivateKey(record, await sealKeyForRecord(password, record))

export const isSameKeyMaterial = (one: KeyMaterial, other: KeyMaterial): boolean =>
  one.privateKey === other.privateKey &&
  one.source === other.source &&
  one.sealed?.data === other.sealed?.data &&
  one.sealed?.kdf.salt === other.sealed?.kdf.salt
