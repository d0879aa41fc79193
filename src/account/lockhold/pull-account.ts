/*
 * Reads the account that the extension offers and imports it as if it came from an account file,
 * but without private keys. The identity check comes first and stops everything else if it throws.
 * Pools and chats that the user has removed here are then filtered out, the rest goes through
 * `importAccount`, and settings and folders are merged last, under the avatar that the import
 * returned.
 */
import { fieldsOf, recordsIn } from '@/protocol/encoding'
import { logError } from '@/base/errors'
import type { ChatDatabase } from '@/storage/database'
import { chatIsLeft } from '@/storage/log/events'
import type { AvatarRow } from '@/storage/schema'
import {
  type OpenedAvatar,
  type OpenedChat,
  readChats,
  readPools,
} from '../file/account-file-entries'
import { type AccountImportDeps, importAccount } from '../file/import-account'
import { mergeSnapshot } from '../snapshot/merge-snapshot'
import { readVaultSnapshot } from '../snapshot/vault-snapshot'
import { chatInPool } from '../vault-pool'
import type { LockholdIdentity, LockholdOperations } from './lockhold-service'
import { requireOwnIdentity } from './own-identity'

/**
 * `chatOfInvite` is left out because `pullAccount` supplies its own.
 */
export interface LockholdPullDeps extends Omit<AccountImportDeps, 'chatOfInvite'> {
  /** Returns the chats that the identity has blocked or taken off the account's list. */
  droppedChats(avatar: Pick<AvatarRow, 'did'>): Promise<ReadonlySet<string>>
  /** Connects the pools and chats that have been added. */
  connectForSync(avatarId: string): Promise<void>
}

export interface LockholdPullResult {
  /**
   * Counts the pools left after filtering, including those that were already on this device.
   */
  pools: number
  chats: number
  /**
   * True if the extension offered settings, a theme key or folders, even if the merge changed
   * nothing.
   */
  settingsApplied: boolean
  /** The chats that were not restored, because the user has left them. */
  skippedLeft: string[]
}

/** Merges the extension's copy of the account into this device. Whatever is stored here wins. */
export async function pullAccount(
  deps: LockholdPullDeps,
  lockhold: Pick<LockholdOperations, 'status' | 'identity' | 'config' | 'chats' | 'settings'>,
): Promise<LockholdPullResult> {
  const { db } = deps
  // Has to come before the other requests, so that nothing from a foreign account is imported.
  const identity = await requireOwnIdentity(db, lockhold)
  const [config, offeredChats, settings] = await Promise.all([
    lockhold.config(),
    lockhold.chats(),
    lockhold.settings(),
  ])
  const { id: localUserId } = await db.ensureLocalUser()
  const pools = await withoutForgotten(db, readPools(fieldsOf(config).pools ?? []))
  const { chats, skippedLeft } = await withoutLeft(deps, identity, readChats(offeredChats ?? []))
  // A vault pool counts as the account's own only if one of its system chats survived the filter.
  // Without such a chat, `vaultPool` is left out of the account altogether.
  const vaultPool = pools.find(
    (pool) =>
      pool.type === 'vault' &&
      chats.some(({ chatId, isSystem }) => isSystem && chatInPool(chatId, pool)),
  )
  const account = {
    avatars: [avatarOf(identity)],
    pools,
    ...(vaultPool && { vaultPool }),
    chats,
    records: [],
    buddies: [],
    images: [],
    errors: [],
  }
  // Read before the import adds its rows. Afterwards all the imported chats would seem known, and
  // the new ones would not be connected.
  const known = new Set(await db.chats.toCollection().primaryKeys())
  // The account comes without an invite link.
  const imported = await importAccount({ ...deps, chatOfInvite: String }, account, localUserId)
  await deps.avatarKeys.loadFromDB(db, [imported.primary.id])
  // Errors on single entries are only logged, so the rest of the account still arrives.
  imported.errors.forEach((error) => console.warn('[LockholdSync]', error))
  // Not awaited: the pull finishes without waiting for connections, and a failed connection is
  // logged without failing the sync.
  if (chats.some(({ chatId }) => !known.has(chatId)))
    deps.connectForSync(imported.primary.id).catch(logError('[LockholdSync] Chats not connected:'))
  return {
    pools: pools.length,
    chats: chats.length,
    settingsApplied: await mergeSettings(db, settings, imported.primary.id),
    skippedLeft,
  }
}

/**
 * The private keys stay in the extension, so both are empty here. The name is forced to a string
 * and an image of another type is dropped, since the identity check covers just the `did` and the
 * two public keys.
 */
const avatarOf = ({ did, name, image, ...keys }: LockholdIdentity): OpenedAvatar => ({
  did,
  name: String(name),
  ...(typeof image === 'string' && { image }),
  isDefault: true,
  createdAt: new Date(),
  coldKey: { publicKey: keys.coldPublicKey, privateKey: '' },
  hotKey: { publicKey: keys.hotPublicKey, privateKey: '' },
})

async function withoutForgotten<Pool extends { id: string }>(
  { forgottenPools }: ChatDatabase,
  pools: readonly Pool[],
): Promise<Pool[]> {
  // The primary key of this table is the pool's id, so the rows themselves need not be loaded.
  const forgotten = new Set(await forgottenPools.toCollection().primaryKeys())
  return pools.filter(({ id }) => !forgotten.has(id))
}

/**
 * A chat is kept if it has a content key and was neither left nor dropped. Of four offered chats,
 * one left, one dropped, one without a content key and one ordinary, `chats` gets the last and
 * `skippedLeft` names the first; the other two vanish silently.
 */
async function withoutLeft(
  deps: LockholdPullDeps,
  identity: LockholdIdentity,
  offered: readonly OpenedChat[],
): Promise<{ chats: OpenedChat[]; skippedLeft: string[] }> {
  const [dropped, rows] = await Promise.all([deps.droppedChats(identity), deps.db.chats.toArray()])
  const left = new Set(rows.filter((row) => chatIsLeft(row)).map(({ id }) => id))
  return {
    chats: offered.filter(
      ({ chatId, contentKey }) => contentKey && !left.has(chatId) && !dropped.has(chatId),
    ),
    skippedLeft: offered.flatMap(({ chatId }) => (left.has(chatId) ? chatId : [])),
  }
}

/** The extension knows no times, so its settings and folders only fill in what is missing here. */
async function mergeSettings(
  db: ChatDatabase,
  offered: unknown,
  avatarId: string,
): Promise<boolean> {
  const { settings, themeKey, folders } = fieldsOf(offered)
  // An empty folder list is still truthy, so it counts as an offer and the result is true.
  if (!settings && !themeKey && !folders) return false
  // `JSON.stringify` omits undefined fields, so a folder with stamp 5 enters the snapshot with no
  // stamp at all and cannot pass for a newer edit.
  const unstamped = recordsIn(folders).map((folder) => ({ ...folder, stamp: undefined }))
  const snapshot = JSON.stringify({ v: 1, settings, themeKey, folders: unstamped })
  await mergeSnapshot(db, readVaultSnapshot(snapshot), avatarId, true)
  return true
}
