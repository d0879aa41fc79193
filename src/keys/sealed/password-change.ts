import type { Table } from 'dexie'
import { type KeyStore, newSealKey, deriveVerifiedSealKey, sealWith } from './key-store'
import type { KeyDatabase, SealedKeyRecord } from '../rows'
import { type KeyMaterial, unsealWithPassword, isSameKeyMaterial } from './sealed-keys'

export interface PasswordChange {
  avatarId: string
  coldKeyId: string
  /** The sealed cold key, used to verify the old password. */
  record: SealedKeyRecord
  from: string
  to: string
}

/**
 * Reseals all of an avatar's keys with a new password. Vault pool keys and other avatars that share
 * the old password move too, since the user will not be asked for it again. All rows are written in
 * one transaction, so a failure leaves the old password working.
 */
export async function changePassword(
  db: KeyDatabase,
  store: KeyStore,
  change: PasswordChange,
): Promise<void> {
  store.take(await deriveVerifiedSealKey(change.from, change.record))
  const next = await newSealKey(change.to)

  for (;;) {
    const seen = await heldKeys(db)
    const sealed = await Promise.all(
      seen.map(async (held) => {
        const privateKey = moves(held, change) && (await privateKeyOf(held.row, store, change.from))
        return privateKey ? sealWith(next, privateKey) : undefined
      }),
    )

    const written = await db.transaction('rw', tablesOf(db), async () => {
      if (!sameKeys(await heldKeys(db), seen)) return false
      for (const [at, { table, row }] of seen.entries())
        if (sealed[at]) await table.update(row.id, { sealed: sealed[at] })
      return true
    })
    // If nothing was written, another tab changed a key in the meantime, so retry.
    if (written) return store.take(next)
  }
}

interface HeldKey {
  table: Table<KeyRow, string>
  row: KeyRow
}

interface KeyRow extends KeyMaterial {
  id: string
  avatarId?: string
}

/**
 * The three tables that hold private keys. The cast is safe because only their common fields are
 * used.
 */
const tablesOf = (db: KeyDatabase) =>
  [db.coldKeys, db.hotKeys, db.pools] as unknown as Table<KeyRow, string>[]

async function heldKeys(db: KeyDatabase): Promise<HeldKey[]> {
  const rowsOf = async (table: Table<KeyRow, string>) =>
    (await table.toArray()).map((row) => ({ table, row }))
  return (await Promise.all(tablesOf(db).map(rowsOf))).flat()
}

function moves({ table, row }: HeldKey, { avatarId, coldKeyId, record }: PasswordChange): boolean {
  if (row.id === coldKeyId || row.avatarId === avatarId) return true
  // Other avatars that have no user password keep the default one.
  if (row.sealed?.byDefaultPassword) return table.name === 'pools'
  return row.sealed?.kdf.salt === record.kdf.salt
}

/** Returns undefined if neither the old nor the default password decrypts the key. */
async function privateKeyOf({ sealed }: KeyRow, store: KeyStore, password: string) {
  if (!sealed) return undefined
  const text = store.canOpen(sealed)
    ? store.openWithKeyStore(sealed)
    : unsealWithPassword(sealed, password)
  return text.catch(() => undefined)
}

const sameKeys = (now: HeldKey[], seen: HeldKey[]) =>
  now.length === seen.length && now.every(({ row }, at) => isSameKeyMaterial(row, seen[at]!.row))
