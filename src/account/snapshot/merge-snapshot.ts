/*
 * Brings a snapshot into the database step by step: the picture, the settings, the folders, and
 * then what follows from changed settings. Each step compares stamps inside the database, so the
 * same snapshot can be merged again without undoing newer local changes. A theme can lag behind
 * its setting: the chosen key is stored first, and the theme counts as pending while that key
 * differs from the applied one. Applying it can therefore be tried again later.
 */
import type { ChatDatabase } from '@/storage/database'
import { applySettings } from '@/storage/settings/actions'
import type { Settings } from '@/storage/settings/registry'
import { incomingWins } from '@/storage/settings/stamps'
import { firstLocalUser } from '@/storage/user/local-user'
import { adoptSettings } from '../device-owner'
import { replaceIdentity } from '../identity/identities'
import { accountPorts } from '../ports'
import { mergeSyncedFolders } from './merge-synced-folders'
import type { VaultSnapshot } from './vault-snapshot'

/**
 * Merges a snapshot's picture, settings and folders into this device's. Newer changes win, whichever
 * device they come from. `isLatest` lets changes without a stamp win over others without one.
 */
export async function mergeSnapshot(
  db: ChatDatabase,
  snapshot: VaultSnapshot,
  avatarId: string,
  isLatest: boolean,
): Promise<void> {
  await mergeAvatarImage(db, snapshot, avatarId, isLatest)
  const hasChanged = await mergeSettings(db, snapshot, isLatest)
  await mergeFolders(db, snapshot, isLatest)
  // The theme and the ringtones depend on the settings alone, so a new picture or folder needs
  // nothing more.
  if (!hasChanged) return
  await installTheme(db)
  // Not awaited: the merge is complete without the ringtones, and a failure is only logged.
  accountPorts
    .get()
    .refreshRingtones?.()
    .catch((error: unknown) => console.warn('[VaultService] Мелодия звонка не сведена:', error))
}

async function mergeAvatarImage(
  db: ChatDatabase,
  { avatarImage, avatarImageStamp = 0 }: VaultSnapshot,
  avatarId: string,
  isLatest: boolean,
): Promise<void> {
  // `undefined` means that the snapshot says nothing about the picture, while `null` means that
  // there is none and is stored as ''.
  if (avatarImage === undefined) return
  const image = avatarImage ?? ''
  const merged = await db.transaction('rw', db.avatars, async () => {
    const avatar = await db.avatars.get(avatarId)
    if (!avatar) return undefined
    // A missing picture and '' both become `null`, so they compare as equal.
    const own = { value: avatar.image || null, stamp: avatar.imageStamp ?? 0 }
    const other = { value: image || null, stamp: avatarImageStamp }
    // The same picture with a newer stamp goes on: with stamp 3 here and 5 there, the 5 can still
    // be stored.
    if (own.value === other.value && other.stamp <= own.stamp) return undefined
    if (!incomingWins(own, other, isLatest)) return undefined
    // A stamp of 0 adds no field here, so it does not overwrite the stored one.
    await db.avatars.update(avatarId, { image, ...(other.stamp && { imageStamp: other.stamp }) })
    return db.avatars.get(avatarId)
  })
  if (!merged) return
  replaceIdentity(merged)
  console.log('[VaultService] Updated avatar image from vault')
}

/** Returns whether any setting has changed. */
async function mergeSettings(
  db: ChatDatabase,
  { settings = {}, settingsStamps = {}, themeKey }: VaultSnapshot,
  isLatest: boolean,
): Promise<boolean> {
  // A `themeKey` within the settings replaces the separate one, as it is spread last.
  const incoming: Settings = { ...(themeKey && { themeKey }), ...settings }
  // Until the user chooses a language, each device speaks that of its system.
  if (!settingsStamps['language']) delete incoming['language']
  const user = await firstLocalUser(db)
  if (!user || !Object.keys(incoming).length) return false
  const merged = await db.mergeLocalUserSettings(user.id, incoming, settingsStamps, isLatest)
  if (!Object.keys(merged.changed).length) return false
  adoptSettings(merged.settings)
  await applySettings(merged.changed, merged.settings)
  return true
}

/**
 * Folders and tombstones are read and written in one transaction, so no other write can come
 * between the comparison and its result.
 */
const mergeFolders = (
  db: ChatDatabase,
  { folders = [], folderTombstones = {} }: VaultSnapshot,
  isLatest: boolean,
): Promise<void> =>
  db.transaction('rw', db.chatFolders, db.localUsers, async () => {
    const user = await firstLocalUser(db)
    const tombstones = user?.folderTombstones ?? {}
    const changes = mergeSyncedFolders(
      { folders: await db.chatFolders.toArray(), tombstones },
      { folders, tombstones: folderTombstones },
      isLatest,
    )
    if (changes.remove.length) await db.chatFolders.bulkDelete(changes.remove)
    if (changes.put.length) await db.chatFolders.bulkPut(changes.put)
    // The merged tombstones start as a copy of the local ones, so without a change both give the
    // same text and the write is spared.
    if (user && JSON.stringify(changes.tombstones) !== JSON.stringify(tombstones))
      await db.localUsers.update(user.id, { folderTombstones: changes.tombstones })
  })

// ── Themes ──

async function installTheme(db: ChatDatabase): Promise<void> {
  const themeKey = await pendingTheme(db)
  // A theme that is already on this device is applied without asking the sync chat. The pull below
  // is followed by a second try only if it brought something; a failed pull counts as 0.
  if (!themeKey || (await applyPendingTheme(db))) return
  const pulled = await accountPorts
    .get()
    .themes?.pullFromSyncChat()
    .catch(() => 0)
  if (pulled && (await applyPendingTheme(db))) return
  console.log(
    `[VaultService] Theme ${themeKey} not installed yet — will apply when its file arrives`,
  )
}

/** Applies the theme that the account has chosen. Returns false if there was none to apply. */
export async function applyPendingTheme(db: ChatDatabase): Promise<boolean> {
  // A failed read counts as no pending theme, so callers get false instead of an error.
  const themeKey = await pendingTheme(db).catch(() => undefined)
  if (!themeKey) return false
  return (await accountPorts.get().themes?.applyById(themeKey)) ?? false
}

async function pendingTheme(db: ChatDatabase): Promise<string | undefined> {
  const themeKey = (await firstLocalUser(db))?.settings.themeKey
  // Without a themes port there is no applied id, so a stored key stays pending.
  const isPending =
    typeof themeKey === 'string' && themeKey !== accountPorts.get().themes?.appliedId()
  return isPending ? themeKey : undefined
}
