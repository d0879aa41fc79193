import { shallowRef } from 'vue'
import { logError } from '@/base/errors'
import { avatarKeyCache } from '@/keys/identity/avatar-key-cache'
import { ensureHotKey } from '@/keys/identity/hot-key-lifecycle'
import { currentLocale } from '@/locales'
import { db } from '@/storage/database'
import { liveQuery } from '@/storage/db/live-query'
import type { AvatarRow } from '@/storage/schema'
import { applyStoredSettings } from '@/storage/settings/actions'
import { adoptDeviceLocale } from '../adopt-locale'
import {
  currentIdentity,
  localUser,
  ownIdentities,
  setCurrentIdentity,
  setLocalUser,
  setOwnIdentities,
} from '../current-user'
import { findLocalUser, followStoredSettings } from '../device-owner'
import { accountPorts } from '../ports'

// The list of the user's identities, which this module loads and keeps in step with the database. What
// changes one lies beside it: `create-avatar.ts`, `profile-changes.ts` (name, picture and language) and
// `delete-avatar.ts`. `chat-avatars.ts` tells which identity acts in a chat.

// ── Start-up ──

const started = shallowRef(false)
const storageFailed = shallowRef(false)
let starting: Promise<void> | undefined
let firstVisit: Promise<boolean> | undefined

/** False until it is known whether this device has an identity. */
export const isInitialized = (): boolean => started.value

/** Whether the database cannot be used, such as when the browser blocks site data or the disk is full. */
export const hasStorageFailed = (): boolean => storageFailed.value

/** Whether the device had no database yet when the page was loaded. */
export const isFirstVisit = (): Promise<boolean> => (firstVisit ??= db.isNew())

/** Loads the local user and their identities. Runs once; after a failure the next call retries. */
export const initialize = (): Promise<void> => (starting ??= start())

async function start(): Promise<void> {
  try {
    // Creating a database is slow, and a new one holds no identity, so the UI need not wait for it.
    void isFirstVisit().then((isNew) => (started.value ||= isNew))
    await db.open()
    const user = await findLocalUser()
    storageFailed.value = false
    setLocalUser(user)
    const { nodeIdentity } = accountPorts.get()
    if (nodeIdentity) nodeIdentity.follow(user.id)
    else await loadAvatars()
    await adoptDeviceLocale(user)
    await applyStoredSettings(localUser()?.settings)
    if (!nodeIdentity) watchIdentities(user.id)
    followStoredSettings()
    started.value = true
  } catch (error) {
    starting = undefined
    storageFailed.value = !localUser()
    console.error('Failed to initialize avatar store:', error)
    throw error
  }
}

export async function loadAvatars(): Promise<void> {
  const user = localUser()
  if (!user) return
  const rows: AvatarRow[] = []
  for (const row of await db.getAvatarsForUser(user.id)) rows.push(await repairAvatar(row))
  await applyIdentities(rows)
}

/**
 * Returns a copy of the avatar with a usable hot key and a language, creating whichever is missing.
 */
async function repairAvatar(row: AvatarRow): Promise<AvatarRow> {
  const avatar = { ...row }
  try {
    avatar.currentHotKeyId = (await ensureHotKey(db, row.id)).id
  } catch (error) {
    // Keep the broken avatar in the list: the others must still load, and the UI can report this
    // one.
    console.error(`Failed to load avatars: ${row.id}`, error)
  }
  if (!avatar.language) {
    // Use the oldest possible timestamp, so that any language the user really chose wins.
    const language = { language: currentLocale(), languageAt: new Date(0) }
    await db.avatars.update(row.id, language)
    Object.assign(avatar, language)
  }
  return avatar
}

// ── Keeping the identity list in sync with the database ──

/**
 * Incremented when this tab changes the list, so that reads which began earlier can be discarded.
 */
let generation = 0

function watchIdentities(userId: string): void {
  const read = async () => ({ at: generation, rows: await db.getAvatarsForUser(userId) })
  liveQuery(read).subscribe({
    next: (found) =>
      void applyLatestIdentities(found, read).catch(logError('[Avatars] The list was not taken:')),
    error: (error) => console.warn('[Avatars] The list is not followed:', error),
  })
}

async function applyLatestIdentities(
  found: { at: number; rows: AvatarRow[] },
  read: () => Promise<typeof found>,
): Promise<void> {
  while (found.at !== generation) found = await read()
  if (!isSameList(ownIdentities(), found.rows)) await applyIdentities(found.rows)
}

/** Compares two identity lists. Images are long strings, so they are compared last. */
function isSameList(known: readonly AvatarRow[], rows: readonly AvatarRow[]): boolean {
  const byId = new Map(known.map((row) => [row.id, row]))
  const isKnown = (row: AvatarRow) => {
    const old = byId.get(row.id)
    return (
      old?.name === row.name &&
      old.currentHotKeyId === row.currentHotKeyId &&
      Boolean(old.isDefault) === Boolean(row.isDefault) &&
      old.language === row.language &&
      old.description === row.description &&
      old.image === row.image
    )
  }
  return known.length === rows.length && rows.every(isKnown)
}

async function applyIdentities(rows: readonly AvatarRow[]): Promise<void> {
  setIdentities(rows)
  await avatarKeyCache.loadFromDB(
    db,
    rows.map(({ id }) => id),
  )
}

function setIdentities(rows: readonly AvatarRow[]): void {
  setOwnIdentities(rows)
  const chosen = rows.find(({ id }) => id === currentIdentity()?.id)
  setCurrentIdentity(chosen ?? rows.find(({ isDefault }) => isDefault) ?? rows[0] ?? null)
}

/** Replaces the list after this tab has stored a change to it. */
export function applyIdentityChange(rows: readonly AvatarRow[]): void {
  generation++
  setIdentities(rows)
}

/** Replaces one identity, if it is in the list, after this tab has stored a change to it. */
export function replaceIdentity(avatar: AvatarRow): void {
  const rows = ownIdentities()
  if (rows.some(({ id }) => id === avatar.id))
    applyIdentityChange(rows.map((row) => (row.id === avatar.id ? avatar : row)))
}
