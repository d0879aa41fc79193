import type { LocalUserRow } from '../schema'
import { databasePorts } from '../ports'
import { initialSettings, type Settings } from '../settings/registry'
import {
  incomingWins,
  isAccountSetting,
  mergeStampedSettings,
  type SettingStamps,
  stampSettingChanges,
} from '../settings/stamps'
import type { ChatTables } from '../db/tables'
import { plainCopy } from '@/base/plain-copy'
import { randomUuid } from '@/base/uuid'

export async function createDefaultLocalUser(db: ChatTables): Promise<LocalUserRow> {
  const now = new Date()
  const deviceId = `device-${now.getTime()}-${randomUuid().slice(0, 9)}`
  const user: LocalUserRow = {
    id: `local-${deviceId}`,
    deviceId,
    createdAt: now,
    lastActiveAt: now,
    settings: initialSettings(databasePorts(db).locale?.() ?? 'en'),
  }
  await db.localUsers.add(user)
  return user
}

export const firstLocalUser = (db: ChatTables): Promise<LocalUserRow | undefined> =>
  db.localUsers.toCollection().first()

/** Returns the local user, creating it on first use. Safe when two tabs call it at once. */
export const ensureLocalUser = async (db: ChatTables): Promise<LocalUserRow> =>
  (await firstLocalUser(db)) ??
  db.transaction(
    'rw',
    db.localUsers,
    async () => (await firstLocalUser(db)) ?? createDefaultLocalUser(db),
  )

export async function updateLocalUserActivity(db: ChatTables, id: string): Promise<void> {
  await db.localUsers.update(id, { lastActiveAt: new Date() })
}

export interface MergedSettings {
  settings: Settings
  /** The settings whose value changed. A removed setting is present with the value undefined. */
  changed: Settings
}

/**
 * Merges settings from the user's other devices by comparing stamps. An undefined value removes the
 * setting but keeps its stamp, which later values are compared against. With `allowZero`, a value
 * without a stamp replaces another one without a stamp.
 */
export async function mergeLocalUserSettings(
  db: ChatTables,
  userId: string,
  incoming: Settings,
  incomingStamps: SettingStamps,
  allowZero = true,
): Promise<MergedSettings> {
  const values = plainCopy(incoming)
  const removed = Object.keys(incoming).filter(
    (key) => isAccountSetting(key) && incoming[key] === undefined,
  )
  return db.transaction('rw', db.localUsers, async () => {
    const { settings: before, settingsStamps = {} } = await settingsOwner(db, userId)
    const { settings, stamps } = mergeStampedSettings(
      before,
      settingsStamps,
      values,
      incomingStamps,
      allowZero,
    )
    for (const key of removed) {
      const stamp = incomingStamps[key] ?? 0
      const local = { value: before[key], stamp: settingsStamps[key] ?? 0 }
      if (stamp && !incomingWins(local, { value: undefined, stamp }, false)) continue
      delete settings[key]
      if (stamp) stamps[key] = stamp
    }
    const changed = Object.keys(incoming).filter((key) => !sameJson(before[key], settings[key]))
    // Store a newer stamp even if the value is unchanged, so that an older value arriving later
    // cannot win.
    if (changed.length || !sameJson(stamps, settingsStamps))
      await storeSettings(db, userId, settings, stamps)
    return { settings, changed: Object.fromEntries(changed.map((key) => [key, settings[key]])) }
  })
}

/**
 * Stores and stamps a local settings change; an undefined value removes the setting. Returns all
 * settings.
 */
export async function updateLocalUserSettings(
  db: ChatTables,
  userId: string,
  patch: Settings,
): Promise<Settings> {
  const values = plainCopy(patch)
  const removed = Object.keys(patch).filter((key) => patch[key] === undefined)
  return db.transaction('rw', db.localUsers, async () => {
    const { settings: before, settingsStamps = {} } = await settingsOwner(db, userId)
    const settings = { ...before, ...values }
    for (const key of removed) delete settings[key]
    const stamps = stampSettingChanges(before, settings, settingsStamps, Date.now())
    await storeSettings(db, userId, settings, stamps)
    return settings
  })
}

async function settingsOwner(db: ChatTables, userId: string): Promise<LocalUserRow> {
  const user = await db.localUsers.get(userId)
  if (user) return user
  throw new Error(`Настройки некуда записать: пользователь ${userId} в базе не найден`)
}

async function storeSettings(
  db: ChatTables,
  userId: string,
  settings: Settings,
  settingsStamps: SettingStamps,
): Promise<void> {
  await db.localUsers.update(userId, { settings, settingsStamps, lastActiveAt: new Date() })
}

const sameJson = (one: unknown, other: unknown): boolean =>
  JSON.stringify(one) === JSON.stringify(other)
