import type { Table } from 'dexie'
import { type KeyStore, newSealKey, provenKey, sealWith } from './key-store'
import type { KeyDatabase, SealedKeyRecord } from '../ports'
import { type KeyMaterial, opened, sameMaterial } from './sealed-keys'

export interface PasswordChange {
  avatarId: string
  coldKeyId: string
  /** The cold key's record, on which the old password is proven. */
  record: SealedKeyRecord
  from: string
  to: string
}

/**
 * Moves an identity's keys, earlier ones too, under a new password. With them go the vault pools'
 * keys and those of other identities under the same password: nobody would ask for the old one again.
 * Everything is sealed first and written at once, so one of the two passwords always opens it all.
 */
export async function changePassword(
  db: KeyDatabase,
  store: KeyStore,
  change: PasswordChange,
): Promise<void> {
  store.take(await provenKey(change.from, change.record))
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
    // Otherwise another tab has changed a key meanwhile.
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

/** Rows of three kinds, of which only the shared members are touched. */
const tablesOf = (db: KeyDatabase) =>
  [db.coldKeys, db.hotKeys, db.pools] as unknown as Table<KeyRow, string>[]

async function heldKeys(db: KeyDatabase): Promise<HeldKey[]> {
  const rowsOf = async (table: Table<KeyRow, string>) =>
    (await table.toArray()).map((row) => ({ table, row }))
  return (await Promise.all(tablesOf(db).map(rowsOf))).flat()
}

function moves({ table, row }: HeldKey, { avatarId, coldKeyId, record }: PasswordChange): boolean {
  if (row.id === coldKeyId || row.avatarId === avatarId) return true
  // Other identities that rest without a password stay so.
  if (row.sealed?.byDefaultPassword) return table.name === 'pools'
  return row.sealed?.kdf.salt === record.kdf.salt
}

/** Nothing for a key that neither the old nor the default password opens. */
async function privateKeyOf({ sealed }: KeyRow, store: KeyStore, password: string) {
  if (!sealed) return undefined
  const text = store.canOpen(sealed) ? store.open(sealed) : opened(sealed, password)
  return text.catch(() => undefined)
}

const sameKeys = (now: HeldKey[], seen: HeldKey[]) =>
  now.length === seen.length && now.every(({ row }, at) => sameMaterial(row, seen[at]!.row))
