import { canonicalJson, fieldsOf } from '@/protocol/encoding'
import type { ChatDatabase } from '@/storage/database'
import type { Settings } from '@/storage/settings/registry'
import { isAccountSetting, type SettingStamps } from '@/storage/settings/stamps'
import { firstLocalUser } from '@/storage/user/local-user'
import {
  type AccountRecords,
  accountRecords,
  type AccountSnapshot,
  type SharedThing,
  type WriteOptions,
} from './account-records'
import { stripKeyPrefix } from './record-store'

/** The name of the account collection that holds the settings. */
export const SETTINGS = 'settings'

interface SettingRecord {
  /** Undefined if the setting was removed. */
  value: unknown
  /** In microseconds. */
  ts: number
}

interface SharedSettingsDeps {
  db: ChatDatabase
  records: AccountRecords
  /** Merges settings into this device's. An undefined value removes the setting. */
  applyRemoteSettings(values: Settings, stamps: SettingStamps): Promise<void>
}

/** Publishes those of the changed settings that belong to the account. */
export function publishSettingsChange(changes: Settings, records = accountRecords): void {
  for (const [key, value] of Object.entries(changes))
    if (isAccountSetting(key)) void writeSetting(records, key, value)
}

function writeSetting(
  records: AccountRecords,
  key: string,
  v: unknown,
  options?: WriteOptions,
): Promise<void> {
  const body = (owner: string) => ({ t: { y: 'account', i: owner }, s: { v } })
  return records.write(SETTINGS, `set:${key}`, v === undefined ? undefined : body, options)
}

/** Keeps this device's settings in step with the account's. */
export class SharedSettings implements SharedThing {
  readonly name = SETTINGS
  readonly followsRemovals = true
  /** The records of the last snapshot. */
  #seen: ReadonlyMap<string, SettingRecord> = new Map()

  constructor(private readonly deps: SharedSettingsDeps) {}

  async apply({ values, removals, isFirst, isCaughtUp }: AccountSnapshot): Promise<void> {
    const removed = Array.from(await removals(), ([key, ts]) => ({ key, ts, state: undefined }))
    const records = new Map(
      [...values, ...removed].flatMap(({ key, state, ts }) => {
        const setting = stripKeyPrefix('set:', key)
        const isShared = setting && isAccountSetting(setting)
        return isShared ? [[setting, { value: fieldsOf(state).v, ts }] as const] : []
      }),
    )
    if (isFirst) this.#seen = new Map()
    await this.#adopt(records)
    this.#seen = records
    if (isFirst && isCaughtUp) await this.#publishNewer(records)
  }

  async #adopt(records: ReadonlyMap<string, SettingRecord>): Promise<void> {
    const local = await this.#local()
    const values: Settings = {}
    const stamps: SettingStamps = {}
    for (const [key, { value, ts }] of records) {
      const seen = this.#seen.get(key)
      if (ts === seen?.ts) continue
      const [stamp, ownStamp = 0] = [Math.floor(ts / 1000), local.stamps[key]]
      // Stamps are in ms and records in µs, so a record can be newer than its stamp tells, above all
      // after one from a device whose clock is ahead. The collection has picked the winner already.
      const isUnchangedHere = seen && isSame(seen.value, local.values[key])
      const wins = stamp === ownStamp || (stamp < ownStamp && isUnchangedHere)
      values[key] = value
      stamps[key] = wins && !isSame(value, local.values[key]) ? ownStamp + 1 : stamp
    }
    if (Object.keys(values).length) await this.deps.applyRemoteSettings(values, stamps)
  }

  /**
   * Publishes the local settings that the account lacks or holds an older value of. They keep the time
   * of their change: another device may have changed them since, and its record may be late.
   */
  async #publishNewer(records: ReadonlyMap<string, SettingRecord>): Promise<void> {
    const { values, stamps } = await this.#local()
    for (const [key, stamp] of Object.entries(stamps)) {
      const { value, ts = 0 } = records.get(key) ?? {}
      if (!isAccountSetting(key) || stamp * 1000 <= ts || isSame(value, values[key])) continue
      void writeSetting(this.deps.records, key, values[key], { setAt: stamp * 1000 })
    }
  }

  async #local(): Promise<{ values: Settings; stamps: SettingStamps }> {
    const user = await firstLocalUser(this.deps.db)
    return { values: user?.settings ?? {}, stamps: user?.settingsStamps ?? {} }
  }
}

const isSame = (a: unknown, b: unknown) => canonicalJson([a ?? null]) === canonicalJson([b ?? null])
