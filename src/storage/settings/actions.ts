import { shallowReactive } from 'vue'
import { db } from '../database'
import { storagePorts } from '../ports'
import { type SettingApplier, settingEntry, type Settings } from './registry'
import { isAccountSetting, type SettingStamps } from './stamps'

/** Settings that could not be applied yet, mapped to what they are waiting for. */
const pendingSettingNeeds = shallowReactive(new Map<string, string>())

/** Returns what a setting is waiting for before it can be applied, such as "theme-file". */
export const waitingFor = (key: string): string | undefined => pendingSettingNeeds.get(key)

/** Stores a local settings change, applies it and publishes it to the user's other devices. */
export const changeSettings = (patch: Settings): Promise<void> => storeLocalSettings(patch, true)

/**
 * Like `changeSettings`, for values that are already in effect: stores and publishes without
 * applying.
 */
export const recordAppliedSettings = (patch: Settings): Promise<void> =>
  storeLocalSettings(patch, false)

async function storeLocalSettings(patch: Settings, apply: boolean): Promise<void> {
  const { account, settingsSync } = storagePorts.get()
  const user = account?.localUser()
  if (!account || !user || isEmpty(patch)) return
  const settings = await db.updateLocalUserSettings(user.id, patch)
  account.adoptSettings(settings)
  if (apply) await applySettings(patch, settings)
  else for (const key of Object.keys(patch)) pendingSettingNeeds.delete(key)
  const published = pick(patch, isAccountSetting)
  if (!isEmpty(published)) settingsSync?.publishSettingsChange(published)
  settingsSync?.saveVaultLater?.().catch(() => {})
}

export async function applyStoredSettings(settings: Settings | null | undefined): Promise<void> {
  if (settings) await applySettings(settings, settings)
}

/**
 * Merges and applies settings from the user's other devices. An undefined value means the setting
 * was removed.
 */
export async function applyIncomingSettings(
  incoming: Settings,
  stamps: SettingStamps = {},
): Promise<void> {
  const { account } = storagePorts.get()
  const user = account?.localUser()
  if (!account || !user || isEmpty(incoming)) return

  const isStamped = (key: string) => Object.hasOwn(stamps, key)
  const merged = await db.mergeLocalUserSettings(user.id, pick(incoming, isStamped), stamps)
  // These get a new stamp. With its old one, a removed setting would come back with the next old
  // snapshot of the account.
  const unstamped = pick(
    incoming,
    (key) =>
      !isStamped(key) &&
      isAccountSetting(key) &&
      JSON.stringify(incoming[key]) !== JSON.stringify(merged.settings[key]),
  )
  const settings = isEmpty(unstamped)
    ? merged.settings
    : await db.updateLocalUserSettings(user.id, unstamped)

  const changed = { ...merged.changed, ...unstamped }
  if (isEmpty(changed)) return
  account.adoptSettings(settings)
  await applySettings(changed, settings)
}

/** Runs the effects of the changed settings. An effect shared by several settings runs once. */
export async function applySettings(changed: Settings, all: Settings): Promise<void> {
  const applied = new Set<SettingApplier>()
  for (const [key, value] of Object.entries(changed)) {
    const { apply, needs } = settingEntry(key) ?? {}
    if (!apply || applied.has(apply)) continue
    applied.add(apply)
    try {
      if (await apply(value, all)) pendingSettingNeeds.delete(key)
      else if (needs) {
        pendingSettingNeeds.set(key, needs)
        console.log(`[Настройки] ${key} ждёт: ${needs}`)
      }
    } catch (error) {
      console.warn(`[Настройки] ${key} не применилась:`, error)
    }
  }
}

/** Retries the settings that were waiting for `need`, now that it is available. */
export async function retryPending(need: string, settings: Settings): Promise<void> {
  const keys = [...pendingSettingNeeds].flatMap(([key, needs]) => (needs === need ? key : []))
  await applySettings(Object.fromEntries(keys.map((key) => [key, settings[key]])), settings)
}

const isEmpty = (settings: Settings): boolean => !Object.keys(settings).length

const pick = (settings: Settings, wanted: (key: string) => boolean): Settings =>
  Object.fromEntries(Object.entries(settings).filter(([key]) => wanted(key)))
