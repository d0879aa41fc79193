/*
 * Turns pools and their key pairs into the plain form that the account file holds. A sealed
 * private key is opened with the vault password on the way out, and a key pair is read only from
 * an entry that has both halves. Times become ISO text, and absent values are left out.
 */
import { omitNullish } from '@/base/values'
import type { AccountPoolEntry, AccountVaultKeyPair } from '@/keys/account-file/account-file'
import { openForBackup } from '@/keys/sealed/sealed-keys'
import type { ChatDatabase } from '@/storage/database'
import type { PoolConfig } from '@/storage/schema'

/** Returns a pool as it goes into the file: with the private key itself, as another device needs. */
export async function exportPool(
  db: ChatDatabase,
  { sealed, createdAt, lastConnectedAt, ...pool }: PoolConfig,
  vaultPassword: string,
): Promise<AccountPoolEntry> {
  // A key still stored in plain text wins, so the password is needed only for a sealed one.
  const vaultPrivateKey =
    pool.vaultPrivateKey ?? (sealed && (await openForBackup(db, sealed, vaultPassword)))
  return {
    ...pool,
    ...omitNullish({
      vaultPrivateKey,
      createdAt: isoTime(createdAt),
      lastConnectedAt: isoTime(lastConnectedAt),
    }),
  }
}

export const vaultKeyPairOf = ({
  vaultPublicKey: publicKey,
  vaultPrivateKey: privateKey,
  serverUrl = '',
  createdAt,
}: Partial<AccountPoolEntry> = {}): AccountVaultKeyPair | undefined =>
  publicKey && privateKey
    ? { publicKey, privateKey, serverUrl, ...omitNullish({ createdAt }) }
    : undefined

/** Older rows hold the time as text. */
function isoTime(time: Date | string | undefined): string | undefined {
  const date = new Date(time ?? NaN)
  // An absent or unreadable time gives an invalid date, on which toISOString would throw.
  return Number.isNaN(date.getTime()) ? undefined : date.toISOString()
}
