/*
 * Sends the device's account to the extension in three steps: pools, chats with their keys, then
 * settings and folders. A pool or chat whose keys cannot be opened is logged and left out, so that
 * one bad key does not hold back the rest. Chats left out are also reported to the caller by an
 * error at the very end, while pools left out are only logged. A call to the extension that
 * rejects ends the push at once, and the later steps do not run.
 */
import { omitNullish } from '@/base/values'
import { logError } from '@/base/errors'
import type { KeyStore } from '@/keys/sealed/key-store'
import { openPoolKey } from '@/keys/sealed/sealed-keys'
import type { ChatDatabase } from '@/storage/database'
import type { PoolConfig } from '@/storage/schema'
import { syncableSettings } from '@/storage/settings/stamps'
import { firstLocalUser } from '@/storage/user/local-user'
import { collectChatKeys } from '../file/collect-chat-keys'
import type { LockholdOperations, LockholdPool } from './lockhold-service'

/** Thrown after everything else has reached the extension. */
export class LockholdPartialPushError extends Error {
  override readonly name = 'LockholdPartialPushError'

  /**
   * Keeps the ids as a list, so that a caller can name the chats without parsing the message.
   */
  constructor(readonly chatIds: readonly string[]) {
    super(`Ключи ${chatIds.length} чатов не перенесены в расширение: ${chatIds.join(', ')}`)
  }
}

export async function pushAccount(
  { db, keyStore }: { db: ChatDatabase; keyStore: KeyStore },
  lockhold: Pick<LockholdOperations, 'rememberPools' | 'rememberChats' | 'rememberSettings'>,
): Promise<void> {
  const pools = await readPools(db, keyStore)
  // With nothing to send, no call is made, and the extension is not handed an empty list.
  if (pools.length) await lockhold.rememberPools(pools)

  const { exported, unexportable } = await collectChatKeys(db, {
    onUnexportable: (chatId, error) =>
      console.error(
        `[LockholdAccountSync] ключи чата ${chatId} не перенесены в расширение:`,
        error,
      ),
  })
  // Chat details that are null or undefined are omitted, so the extension gets no empty fields.
  const chats = exported.map(({ chat, chatName, metaKey, contentKey }) => ({
    chatId: chat.id,
    chatName,
    ...omitNullish({
      chatType: chat.type,
      encryptionMode: chat.encryptionMode,
      isSystem: chat.isSystem,
    }),
    metaKey,
    contentKey,
  }))
  if (chats.length) await lockhold.rememberChats(chats)

  const user = await firstLocalUser(db)
  // System folders stay on this device.
  const folders = await db.chatFolders.filter(({ isSystem }) => !isSystem).toArray()
  if (user) await lockhold.rememberSettings({ settings: syncableSettings(user.settings), folders })
  // Must stay last: thrown any earlier, it would keep the settings from being sent.
  if (unexportable.length) throw new LockholdPartialPushError(unexportable)
}

/** Leaves out a vault pool whose key is locked, so that the extension keeps the key that it has. */
async function readPools(db: ChatDatabase, keyStore: KeyStore): Promise<LockholdPool[]> {
  // Each pool has its own `catch`, because a single rejection would otherwise fail the whole
  // `Promise.all`. A failed pool becomes undefined and is filtered out below.
  const pools = await Promise.all(
    (await db.pools.toArray()).map((pool) =>
      readPool(pool, keyStore).catch(
        logError(`[LockholdAccountSync] пул ${pool.slug} не перенесён в расширение:`),
      ),
    ),
  )
  return pools.filter((pool) => pool !== undefined)
}

/**
 * If the key cannot be opened, this rejects and the whole pool is skipped; it is not sent with the
 * private key missing.
 */
async function readPool(pool: PoolConfig, keyStore: KeyStore): Promise<LockholdPool> {
  const { id, slug, name, serverUrl, poolKey, type, vaultPublicKey, icon, color } = pool
  const vaultPrivateKey = await openPoolKey(pool, keyStore)
  const details = { type, vaultPrivateKey, vaultPublicKey, icon, color }
  return { id, slug, name, serverUrl, poolKey, ...omitNullish(details) }
}
