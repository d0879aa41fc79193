import { type ChatDatabase, db as pageDatabase } from '@/storage/database'
import { firstLocalUser } from '@/storage/user/local-user'
import type { LocalUserRow, PoolConfig } from '@/storage/schema'
import { localUser } from './current-user'

/** Returns the account's vault pool, or undefined if it has none yet. */
export async function accountVaultPool(
  db: ChatDatabase = pageDatabase,
): Promise<PoolConfig | undefined> {
  const owner = await readLocalUser(db)
  if (owner?.vaultPoolId) {
    const recorded = await db.pools.get(owner.vaultPoolId)
    return recorded?.type === 'vault' ? recorded : undefined
  }
  const pools = await db.pools.filter(({ type }) => type === 'vault').toArray()
  const { syncChatId } = owner ?? {}
  const found = syncChatId
    ? pools.find((pool) => chatInPool(syncChatId, pool))
    : pools.toSorted(byAge)[0]
  if (found) await recordAccountVault(found.id, db)
  return found
}

export async function recordAccountVault(
  vaultPoolId: string,
  db: ChatDatabase = pageDatabase,
): Promise<void> {
  const owner = await readLocalUser(db)
  if (owner) await db.localUsers.update(owner.id, { vaultPoolId })
}

/** Records the pool as the account's vault, unless one is recorded already. */
export async function adoptAccountVault(poolId: string, db?: ChatDatabase): Promise<void> {
  if (!(await readLocalUser(db ?? pageDatabase))?.vaultPoolId) await recordAccountVault(poolId, db)
}

export const chatInPool = (chatId: string, { slug }: Pick<PoolConfig, 'slug'>): boolean =>
  slug !== '' && chatId.startsWith(`${slug}:`)

const readLocalUser = async (db: ChatDatabase): Promise<LocalUserRow | undefined> =>
  (await db.localUsers.get(localUser()?.id ?? '')) ?? firstLocalUser(db)

/** Sorts oldest first. Ties are broken by id, so that every device picks the same pool. */
function byAge(one: PoolConfig, other: PoolConfig): number {
  const timeOf = ({ createdAt }: PoolConfig) => new Date(createdAt).getTime() || Infinity
  const [a, b] = [timeOf(one), timeOf(other)]
  if (a !== b) return a - b
  return one.id < other.id ? -1 : 1
}
