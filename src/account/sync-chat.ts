import { SingleFlight } from '@/base/single-flight'
import { withTabLock } from '@/platform/tabs/with-tab-lock'
import { type ChatDatabase, db as pageDatabase } from '@/storage/database'
import type { LocalUserRow, PoolConfig } from '@/storage/schema'
import { firstLocalUser } from '@/storage/user/local-user'
import { accountVaultPool, chatInPool } from './vault-pool'

// The storage chat (or sync chat) is a system chat in the account's vault pool. Only the account's
// own devices are in it, and it holds the personal collections.

export interface SyncChatOwner {
  id: string
  did: string
}

export interface SyncChatDeps {
  db: ChatDatabase
  ensureMailboxPool(): Promise<Pick<PoolConfig, 'slug'>>
  /** Takes over the chats that the key-vault extension knows. Returns false if it holds no keys. */
  pullFromKeyHolder?(): Promise<boolean>
  /** Applies the events of a chat that are only logged so far. */
  applyLogged(chatId: string): Promise<unknown>
  /** Creates the chat in the pool, and returns its id. */
  createChat(poolSlug: string, owner: SyncChatOwner): Promise<string>
}

const runs = new SingleFlight<ChatDatabase, string>()

/** Returns the id of the account's storage chat, adopting or creating the chat if necessary. */
export const ensureSyncChat = (deps: SyncChatDeps, owner: SyncChatOwner): Promise<string> =>
  runs.share(deps.db, owner.id, () => findOrCreateSyncChat(deps, owner))

/** Returns the storage chat's id, or undefined if there is none yet. */
export const knownSyncChat = async (db = pageDatabase): Promise<string | undefined> =>
  (await firstLocalUser(db))?.syncChatId

/** Throws for the storage chat: leaving or erasing it would end all personal state. */
export async function refuseStorageChat(db: ChatDatabase, chatId: string): Promise<void> {
  if (chatId === (await knownSyncChat(db))) throw new Error('В этом чате живёт состояние учётки')
}

async function findOrCreateSyncChat(deps: SyncChatDeps, owner: SyncChatOwner): Promise<string> {
  const { db } = deps
  const recorded = await recordedSyncChat(db, await requireUser(db))
  if (recorded) return recorded
  return withTabLock(`${db.name}:sync-chat`, async () => {
    // Another tab may have made the chat while this one waited for the lock.
    const user = await requireUser(db)
    const madeMeanwhile = await recordedSyncChat(db, user)
    if (madeMeanwhile) return madeMeanwhile
    const adopted =
      (await adoptSyncChat(db)) ??
      ((await deps.pullFromKeyHolder?.()) ? await adoptSyncChat(db) : undefined)
    // If another page was closed while it made the chat, our own seat may still wait in the log. Without it,
    // nothing could be written there.
    if (adopted) await deps.applyLogged(adopted)
    const syncChatId = adopted ?? (await createSyncChat(deps, user, owner))
    // The device that made the chat has nobody to catch up with.
    const isMadeHere = !adopted || user.isMakingSyncChat
    const former = user.syncChatId
    await db.localUsers.update(user.id, {
      syncChatId,
      isMakingSyncChat: false,
      ...(former && former !== syncChatId && { formerSyncChatId: former }),
      ...(isMadeHere && { caughtUpChatId: syncChatId }),
    })
    return syncChatId
  })
}

async function requireUser(db: ChatDatabase): Promise<LocalUserRow> {
  const user = await firstLocalUser(db)
  if (user) return user
  throw new Error('[SyncChat] There is no account to create the storage chat for')
}

async function recordedSyncChat(db: ChatDatabase, { syncChatId }: LocalUserRow) {
  const pool = syncChatId && (await accountVaultPool(db))
  return pool && chatInPool(syncChatId, pool) ? syncChatId : undefined
}

async function createSyncChat(deps: SyncChatDeps, user: LocalUserRow, owner: SyncChatOwner) {
  if (user.syncChatId) console.warn("[SyncChat] The storage chat's pool is gone: making a new one")
  if (!(await deps.db.avatars.get(owner.id)))
    throw new Error(`[SyncChat] Avatar ${owner.id} is gone: nobody to create the storage chat for`)
  const { slug } = await deps.ensureMailboxPool()
  await deps.db.localUsers.update(user.id, { isMakingSyncChat: true })
  return deps.createChat(slug, owner)
}

/** Looks for a storage chat that is stored but not recorded, as after a page closed halfway. */
async function adoptSyncChat(db: ChatDatabase): Promise<string | undefined> {
  const slug = (await accountVaultPool(db))?.slug
  if (!slug) return undefined
  const chats = await db.chats.where('id').startsWith(`${slug}:`).toArray()
  const candidates = await Promise.all(
    chats.map(async ({ id, createdAt }) => ({
      id,
      createdAt,
      hasKeys: (await db.chatKeys.where({ chatId: id }).count()) > 0,
      events: await db.rawEvents.where({ chatId: id }).count(),
    })),
  )
  const chosen = chooseSyncChat(slug, candidates)
  if (chosen) console.warn('[SyncChat] A storage chat was found among the stored chats, and taken')
  return chosen
}

export interface SyncChatCandidate {
  id: string
  hasKeys: boolean
  /** The number of logged events. */
  events: number
  createdAt?: Date | undefined
}

/** Prefers the most events, then the oldest chat, so that every device picks the same one. */
export const chooseSyncChat = (
  slug: string,
  candidates: readonly SyncChatCandidate[],
): string | undefined =>
  candidates
    .filter(({ id, hasKeys }) => hasKeys && chatInPool(id, { slug }) && id.includes(':sync:'))
    .toSorted(
      (a, b) =>
        b.events - a.events ||
        Number(a.createdAt ?? 0) - Number(b.createdAt ?? 0) ||
        (a.id < b.id ? -1 : 1),
    )[0]?.id

/** Returns the earlier of two creation times, ignoring any that is missing or invalid. */
export const earlierCreatedAt = (...times: (Date | string | undefined)[]): Date | undefined =>
  times
    .map((time) => new Date(time ?? NaN))
    .filter((date) => !Number.isNaN(date.getTime()))
    .toSorted((a, b) => +a - +b)[0]
