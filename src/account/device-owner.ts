import { logError } from '@/base/errors'
import { db } from '@/storage/database'
import { watchTable } from '@/storage/db/watch-table'
import type { LocalUserRow } from '@/storage/schema'
import { applySettings, applyStoredSettings } from '@/storage/settings/actions'
import { localUser, setLocalUser } from './current-user'

/**
 * Returns the device's user. If there are several, prefers the one with the most identities, then
 * the oldest.
 */
export async function findLocalUser(): Promise<LocalUserRow> {
  const users = await db.localUsers.toArray()
  if (users.length < 2) return users[0] ?? db.ensureLocalUser()
  const counted = await Promise.all(
    users.map(async (user) => ({
      user,
      avatars: await db.avatars.where({ localUserId: user.id }).count(),
      age: new Date(user.createdAt).getTime() || 0,
    })),
  )
  counted.sort((a, b) => b.avatars - a.avatars || a.age - b.age)
  const { user, avatars } = counted[0]!
  console.warn(`[Avatars] ${users.length} local users, taking ${user.id} with ${avatars} avatars`)
  return user
}

/** Updates the in-memory user with settings that have already been saved. */
export function adoptSettings(settings: Record<string, unknown>): void {
  const user = localUser()
  if (user) setLocalUser({ ...user, settings, lastActiveAt: new Date() })
}

/** Applies the settings that other tabs store, for as long as the page lives. */
export function followStoredSettings(): void {
  const follow = () => adoptStoredSettings().catch(logError('[Settings] Not read again:'))
  watchTable('localUsers', () => void follow(), db.name)
  // Another tab may have stored a setting since the start read them.
  void follow()
}

async function adoptStoredSettings(): Promise<void> {
  const known = localUser()?.settings
  const stored = (await db.localUsers.get(localUser()?.id ?? ''))?.settings
  if (!stored || !known) return
  // This tab has changed a setting meanwhile, which the row that was read may lack.
  if (known !== localUser()?.settings) return adoptStoredSettings()
  const changed = Object.keys({ ...known, ...stored }).filter(
    (key) => JSON.stringify(known[key]) !== JSON.stringify(stored[key]),
  )
  if (!changed.length) return
  adoptSettings(stored)
  await applySettings(Object.fromEntries(changed.map((key) => [key, stored[key]])), stored)
}

/** Reloads the user and applies their settings after other code has changed the database row. */
export async function reloadUser(): Promise<void> {
  const user = await db.localUsers.get(localUser()?.id ?? '')
  if (!user) return
  setLocalUser(user)
  await applyStoredSettings(user.settings)
}

export async function updateActivity(): Promise<void> {
  const user = localUser()
  if (!user) return
  try {
    await db.updateLocalUserActivity(user.id)
    // Another tab's settings may have been adopted meanwhile.
    const now = localUser()
    if (now) setLocalUser({ ...now, lastActiveAt: new Date() })
  } catch (error) {
    console.error('[Avatars] The time of the last use is not stored:', error)
  }
}
