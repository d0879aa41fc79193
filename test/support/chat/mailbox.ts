import { buildVaultPool } from '@/account/build-vault-pool'
import { accountVaultPool } from '@/account/vault-pool'
import type { ChatPorts } from '@/chat/ports'
import type { ChatService } from '@/chat/chat-service'
import { KnockInbox } from '@/knocks/inbox/knock-inbox'
import { createKnocksPort } from '@/knocks/knocks-port'
import { openPoolKey, sealPoolKey } from '@/keys/sealed/sealed-keys'
import type { AvatarRow, PoolConfig } from '@/storage/schema'

/** Stores the pool that holds an identity's mailbox, and connects to it. */
export async function addVaultPool(
  service: ChatService,
  avatar: AvatarRow,
  serverUrl: string,
): Promise<void> {
  const keys = await service.keys.coldKeys.deriveVaultKeys(avatar.id)
  await connectVaultPool(service, buildVaultPool(keys, serverUrl))
}

/** Stores a pool with its key sealed, as the app does, and connects to it. */
export async function connectVaultPool(
  { db, keys: { keyStore }, wsAdapter }: ChatService,
  stored: PoolConfig,
): Promise<void> {
  const pool = { ...stored, vaultPrivateKey: (await openPoolKey(stored, keyStore))! }
  const router = wsAdapter.getPoolRouter()
  await db.pools.put(await sealPoolKey(pool, db, keyStore))
  router.registerPool(pool)
  await router.connectToServer(pool.serverUrl, [pool.id])
}

/** The real mailbox and knocks of a client that has a vault pool. */
export const mailboxPorts = (service: ChatService): Pick<ChatPorts, 'mailbox' | 'knocks'> => ({
  mailbox: {
    ensureMailboxPool: async () => (await accountVaultPool(service.db)) ?? null,
    mailboxKey: async () => (await accountVaultPool(service.db))?.vaultPublicKey,
  },
  knocks: createKnocksPort(service, new KnockInbox(service.db)),
})
