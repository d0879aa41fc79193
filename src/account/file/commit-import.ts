import type { CollectionIntake } from '@/collections/service/intake'
import { recordPoolEvent } from '@/relay/pool-audit'
import { secureId } from '@/protocol/encoding'
import type { ChatDatabase } from '@/storage/database'
import { READ_ON_SCREEN, readCursorId } from '@/storage/messages/read-cursors'
import type { AvatarRow, PoolConfig, TableName } from '@/storage/schema'
import { firstLocalUser } from '@/storage/user/local-user'
import { restoredChatRow } from '../restored-chat'
import { earlierCreatedAt } from '../sync-chat'
import { accountVaultPool, adoptAccountVault, chatInPool } from '../vault-pool'
import type { OpenedImage } from './account-file-entries'
import type { AccountImportPlan } from './plan-import'

/** What an import changed on this device. */
export interface CommittedImport {
  importedAvatars: AvatarRow[]
  /** The identity that the chats were restored for. */
  primary: AvatarRow
  errors: string[]
}

const IMPORTED_TABLES: readonly TableName[] = [
  'avatars',
  'coldKeys',
  'hotKeys',
  'avatarImages',
  'buddyBots',
  'localUsers',
  'pools',
  'forgottenPools',
  'poolAudit',
  'chats',
  'chatKeys',
  'readCursors',
  'rawEvents',
  'chunkCache',
  'arrivals',
  'collectionRecords',
  'collectionValues',
  'collectionDeclarations',
  'collectionPending',
]

/**
 * Merges a planned import into the database: all of it, or nothing if anything fails. Rows that are
 * there already are kept, also if another tab has added them since the plan was made.
 */
export function commitAccountPlan(
  db: ChatDatabase,
  plan: AccountImportPlan,
  restoreRecords?: CollectionIntake['restore'],
): Promise<CommittedImport> {
  return db.transaction('rw', IMPORTED_TABLES, async () => {
    const errors = await addPools(db, plan)
    await recordSyncChat(db, plan)
    const importedAvatars = await addAvatars(db, plan)
    const primary = await db.avatars.where({ did: plan.dids[0]! }).first()
    if (!primary) throw new Error('Avatar not found')
    await addChats(db, plan, primary)
    await addGalleryImages(db, plan.images)
    await addBuddies(db, plan)
    await restoreRecords?.(plan.records)
    return { importedAvatars, primary, errors }
  })
}

async function addAvatars(
  { avatars, coldKeys, hotKeys }: ChatDatabase,
  plan: AccountImportPlan,
): Promise<AvatarRow[]> {
  const known = new Set((await avatars.toArray()).map(({ did }) => did))
  const hasDefault = known.size > 0
  // Another tab can create an identity while this one decrypts the file.
  if (hasDefault && !plan.dids.some((did) => known.has(did)))
    throw new Error('The device now belongs to another identity')
  const added = plan.avatars.filter(({ avatar: { did } }) => !known.has(did) && known.add(did))
  const rows = added.map(({ avatar }) => (hasDefault ? { ...avatar, isDefault: false } : avatar))
  await coldKeys.bulkAdd(added.map(({ coldKey }) => coldKey))
  await hotKeys.bulkAdd(added.map(({ hotKey }) => hotKey))
  await avatars.bulkAdd(rows)
  return rows
}

// ── Pools ──

/** Returns a message for each pool that cannot be added, because another one has its slug. */
async function addPools(db: ChatDatabase, plan: AccountImportPlan): Promise<string[]> {
  const errors: string[] = []
  const stored = new Map((await db.pools.toArray()).map((pool) => [pool.id, pool]))
  const firstRelay = [...stored.values()].find(({ serverUrl }) => serverUrl)?.serverUrl ?? ''
  for (const pool of plan.pools) {
    const known = stored.get(pool.id)
    const rival = [...stored.values()].find(({ slug }) => slug === pool.slug)
    if (known) await moveCreationTime(db, known, pool)
    else if (rival) errors.push(`Слаг «${pool.slug}» уже занят пулом «${rival.name}»`)
    else {
      const added = { ...pool, serverUrl: pool.serverUrl || firstRelay }
      stored.set(pool.id, added)
      await db.pools.add(added)
      await db.forgottenPools.delete(pool.id)
      const { id: poolId, slug, serverUrl } = added
      const event = { poolId, slug, event: 'imported', source: 'import', serverUrl } as const
      await recordPoolEvent(event, db.poolAudit)
    }
  }
  return errors
}

async function moveCreationTime(
  { pools }: ChatDatabase,
  { id, createdAt: known }: PoolConfig,
  { createdAt: offered }: PoolConfig,
): Promise<void> {
  const createdAt = earlierCreatedAt(known, offered)
  if (createdAt && Number(createdAt) !== Number(known)) await pools.update(id, { createdAt })
}

/**
 * Records the account's sync chat together with the identities, because as soon as there is one, the
 * page would create another sync chat. The link may be unsealed, so it could lead to any chat.
 *
 * An old file can name a chat that the account's devices no longer use, so the device's own one stays.
 */
async function recordSyncChat(
  db: ChatDatabase,
  { vaultPoolId, syncChatId }: AccountImportPlan,
): Promise<void> {
  if (vaultPoolId) await adoptAccountVault(vaultPoolId, db)
  const user = await firstLocalUser(db)
  const vault = syncChatId && (await accountVaultPool(db))
  const { syncChatId: own } = user ?? {}
  const worksAlready = own && vault && chatInPool(own, vault) && (await hasKeys(db, own))
  if (user && vault && chatInPool(syncChatId, vault) && !worksAlready)
    await db.localUsers.update(user.id, {
      syncChatId,
      isMakingSyncChat: false,
      ...(own && own !== syncChatId && { formerSyncChatId: own }),
    })
}

const hasKeys = async ({ chatKeys }: ChatDatabase, chatId: string): Promise<boolean> =>
  (await chatKeys.where({ chatId }).count()) > 0

// ── Chats ──

async function addChats(
  db: ChatDatabase,
  { chats, chatKeys, events, syncChatId }: AccountImportPlan,
  { id: avatarId, did: avatarDid }: AvatarRow,
): Promise<void> {
  const ids = chats.map(({ chatId }) => chatId)
  const keyIds = chatKeys.map(({ id }) => id)
  const cursorIds = ids.map((chatId) => readCursorId(chatId, avatarDid))
  const [storedChats, storedKeys, cursors] = await Promise.all([
    db.chats.bulkGet(ids),
    db.chatKeys.bulkGet(keyIds),
    db.readCursors.bulkGet(cursorIds),
  ])

  // A stored key keeps what is known of its validity.
  await db.chatKeys.bulkPut(chatKeys.filter((_, at) => !storedKeys[at]))
  await db.chats.bulkPut(
    chats.flatMap(({ chatId, chatName, chatType, isSystem, ...chat }, at) => {
      const isSystemChat = isSystem || chatId === syncChatId
      const stored = storedChats[at]
      if (stored) return isSystemChat && !stored.isSystem ? { ...stored, isSystem: true } : []
      const { encryptionMode, inviteMode, lastActivity } = chat
      return restoredChatRow(
        {
          id: chatId,
          name: chatName,
          createdAt: new Date(0),
          lastActivity,
          activeUntil: lastActivity.getTime(),
          ...(chatType && { type: chatType }),
          ...(encryptionMode && { encryptionMode }),
          ...(inviteMode && { inviteMode }),
          ...(isSystemChat && { isSystem: true }),
        },
        avatarId,
      )
    }),
  )
  await db.readCursors.bulkPut(
    chats.flatMap(({ chatId, readTs = 0, readMsgId = '' }, at) =>
      readTs > (cursors[at]?.lastReadTs ?? 0)
        ? {
            id: cursorIds[at]!,
            chatId,
            avatarDid,
            lastReadTs: readTs,
            // It was read on the screen of another device.
            lastReadMsgId: readMsgId.startsWith(READ_ON_SCREEN) ? '' : readMsgId,
            updatedAt: Date.now(),
          }
        : [],
    ),
  )
  await db.logRawEventsIfAbsent([...events])
}

// ── Pictures and history bots ──

/** Adds the pictures that their identities' galleries lack. Returns how many. */
export async function addGalleryImages(
  { avatars, avatarImages }: Pick<ChatDatabase, 'avatars' | 'avatarImages'>,
  images: readonly OpenedImage[],
): Promise<number> {
  const dids = [...new Set(images.map(({ avatarDid }) => avatarDid))]
  let count = 0
  for (const { id: avatarId, did } of await avatars.where('did').anyOf(dids).toArray()) {
    const known = new Set(
      (await avatarImages.where({ avatarId }).toArray()).map(({ data }) => data),
    )
    for (const { avatarDid, ...image } of images) {
      if (avatarDid !== did || known.has(image.data)) continue
      known.add(image.data)
      await avatarImages.add({ id: secureId('avimg'), avatarId, ...image })
      count++
    }
  }
  return count
}

async function addBuddies(
  { buddyBots }: ChatDatabase,
  { buddies }: AccountImportPlan,
): Promise<void> {
  const known = new Set((await buddyBots.toArray()).map(({ buddyDid }) => buddyDid))
  const added = buddies.filter(({ buddyDid }) => !known.has(buddyDid) && known.add(buddyDid))
  await buddyBots.bulkAdd(
    added.map((buddy) => ({ id: secureId('buddy'), ...buddy, createdAt: new Date() })),
  )
}
