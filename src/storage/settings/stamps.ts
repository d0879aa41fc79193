import { settingEntry, type Settings, SETTINGS_REGISTRY, type SettingScope } from './registry'

/**
 * When each account setting was last changed: the time in ms, or the previous stamp plus one if
 * that is greater.
 */
export type SettingStamps = Record<string, number>

/** Returns a setting's scope. Unknown keys are device-only. */
export const settingScope = (key: string): SettingScope => settingEntry(key)?.scope ?? 'device'
export const isAccountSetting = (key: string): boolean => settingScope(key) === 'account'

export const DEVICE_LOCAL_SETTINGS: readonly string[] = Object.keys(SETTINGS_REGISTRY).filter(
  (key) => !isAccountSetting(key),
)

/** Returns only the settings that sync to other devices, or null if there are none. */
export const syncableSettings = (settings: Settings | null | undefined): Settings | null =>
  accountPart(settings, (value) => value !== undefined)

export const syncableStamps = (stamps: SettingStamps | null | undefined): SettingStamps | null =>
  accountPart(stamps, () => true)

/**
 * Returns a stamp greater than `previous`, even if our clock went back or another device's clock is
 * ahead.
 */
export const nextStamp = (previous: number | undefined, now: number): number =>
  Math.max(now, (previous ?? 0) + 1)

/** Returns the stamps with a new one for each account setting that was changed or removed. */
export function stampSettingChanges(
  before: Settings,
  after: Settings,
  stamps: SettingStamps,
  now: number,
): SettingStamps {
  const stamped = { ...stamps }
  for (const key of Object.keys({ ...before, ...after })) {
    if (!isAccountSetting(key) || JSON.stringify(before[key]) === JSON.stringify(after[key]))
      continue
    stamped[key] = nextStamp(stamps[key], now)
  }
  return stamped
}

export interface StampedValue {
  value: unknown
  stamp: number
}

/**
 * Whether an incoming value should replace the local one. Deterministic, so all devices agree. With
 * `allowZero`, an unstamped value replaces an unstamped local one.
 */
export function incomingWins(
  local: StampedValue,
  incoming: StampedValue,
  allowZero: boolean,
): boolean {
  if (!incoming.stamp) return allowZero && !local.stamp
  if (incoming.stamp !== local.stamp) return incoming.stamp > local.stamp
  return JSON.stringify(incoming.value ?? null) > JSON.stringify(local.value ?? null)
}

export function mergeStampedSettings(
  settings: Settings,
  stamps: SettingStamps,
  incoming: Settings,
  incomingStamps: SettingStamps,
  allowZero = true,
): { settings: Settings; stamps: SettingStamps } {
  const merged = { settings: { ...settings }, stamps: { ...stamps } }
  for (const [key, value] of Object.entries(incoming)) {
    if (!isAccountSetting(key) || value === undefined) continue
    const stamp = incomingStamps[key] ?? 0
    const local = { value: settings[key], stamp: stamps[key] ?? 0 }
    if (!incomingWins(local, { value, stamp }, allowZero)) continue
    merged.settings[key] = value
    if (stamp > 0) merged.stamps[key] = stamp
  }
  return merged
}

function accountPart<Value>(
  record: Record<string, Value> | null | undefined,
  holds: (value: Value) => boolean,
): Record<string, Value> | null {
  const kept = Object.entries(record ?? {}).filter(
    ([key, value]) => isAccountSetting(key) && holds(value),
  )
  return kept.length ? Object.fromEntries(kept) : null
}
