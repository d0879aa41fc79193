/*
 * Gathers what the account's snapshot carries: the chats with their exported keys, the identity's
 * picture, settings, folders and the vault key pair. The chat keys come first, because without
 * them no snapshot is made and the other reads are spared. Optional parts are spread in when they
 * have a value, so an absent field means that this device had nothing to tell.
 */
import { omitNullish } from '@/base/values'
import { chatActivityForFile } from '@/keys/account-file/account-file-format'
import { isChatForm } from '@/protocol/trust/rules'
import type { AvatarRow } from '@/storage/schema'
import { syncableSettings, syncableStamps } from '@/storage/settings/stamps'
import { firstLocalUser } from '@/storage/user/local-user'
import { type CollectedChat, collectChatKeys } from '../file/collect-chat-keys'
import { accountPorts } from '../ports'
import { accountVaultPool } from '../vault-pool'
import type { VaultServiceDeps } from './deps'
import type { VaultChatEntry, VaultKeyPairEntry, VaultSnapshot } from './vault-snapshot'

type BuildDeps = Pick<VaultServiceDeps, 'db' | 'openPoolKey'>

/** Returns null if there is no chat whose keys could be shared. */
export async function buildVaultSnapshot(
  deps: BuildDeps,
  { id, did, image, imageStamp }: AvatarRow,
): Promise<VaultSnapshot | null> {
  const { db } = deps
  // A chat whose keys cannot be exported is logged and left out, and the others still go into the
  // snapshot.
  const { exported } = await collectChatKeys(db, {
    onUnexportable: (chatId, error) =>
      console.error(
        `[VaultService] ключ живого чата ${chatId} не попал в копию у хранителя:`,
        error,
      ),
  })
  if (!exported.length) return null
  // Folders or a key pair that cannot be read are dropped from the snapshot, but a failure to read
  // the user rejects it as a whole.
  const [user, folders, vaultKeyPair] = await Promise.all([
    firstLocalUser(db),
    db.chatFolders
      .filter(({ isSystem }) => !isSystem)
      .toArray()
      .catch(() => []),
    readVaultKeyPair(deps).catch(() => undefined),
  ])
  const { settings, settingsStamps, folderTombstones = {} } = user ?? {}
  // An empty `themeKey` setting also falls through to the applied theme. With the default theme
  // that is null, and the field is omitted below.
  const themeKey = settings?.themeKey || accountPorts.get().themes?.appliedId()
  // A stamp without a picture gives `avatarImage: null`, which differs from leaving the field out
  // when there is neither.
  return {
    v: 1,
    avatarDid: did || id,
    createdAt: new Date().toISOString(),
    entries: exported.map(entryOf),
    ...((image || imageStamp) && { avatarImage: image || null }),
    ...(imageStamp && { avatarImageStamp: imageStamp }),
    ...omitNullish({
      settings: syncableSettings(settings),
      settingsStamps: syncableStamps(settingsStamps),
    }),
    ...(typeof themeKey === 'string' && themeKey && { themeKey }),
    ...(folders.length && { folders }),
    ...(Object.keys(folderTombstones).length && { folderTombstones }),
    ...(vaultKeyPair && { vaultKeyPair }),
  }
}

/**
 * A type that `isChatForm` does not accept is left out, and the chat's keys are still shared.
 */
function entryOf({ chat, chatName, metaKey, contentKey }: CollectedChat): VaultChatEntry {
  const { id: chatId, type, encryptionMode, inviteMode, lastActivity } = chat
  return {
    chatId,
    chatName,
    metaKey,
    contentKey,
    ...(isChatForm(type) && { chatType: type }),
    ...omitNullish({
      encryptionMode,
      inviteMode,
      lastActivity: chatActivityForFile(lastActivity),
    }),
  }
}

/** Returns undefined while the keys are locked. */
async function readVaultKeyPair({
  db,
  openPoolKey,
}: BuildDeps): Promise<VaultKeyPairEntry | undefined> {
  const pool = await accountVaultPool(db)
  // Without a pool, `privateKey` is falsy too, so the next line returns before it reads the pool's
  // public key.
  const privateKey = pool && (await openPoolKey(pool))
  if (!privateKey || !pool.vaultPublicKey) return undefined
  // `toISOString` throws on an invalid date. `Number` turns a missing or invalid date into NaN,
  // and the field is then omitted.
  const createdAt = Number(pool.createdAt) ? pool.createdAt.toISOString() : undefined
  return { publicKey: pool.vaultPublicKey, privateKey, ...(createdAt && { createdAt }) }
}
