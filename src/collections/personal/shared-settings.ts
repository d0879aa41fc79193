import { canonicalJson, fieldsOf } from '@/protocol/encoding'
import { nowMicroseconds } from '@/protocol/time'
import { isAccountSetting, type SettingStamps } from '@/storage/settings/stamps'
import type { Settings } from '@/storage/settings/registry'
import type { PersonalStateHooks } from './hooks'
import type { PersonalWriter } from './personal-writer'
import { stripKeyPrefix, type PersonalValue } from './record-store'

type SettingRecords = Map<string, { value: unknown; ts: number }>

const isSame = (a: unknown, b: unknown) => canonicalJson([a ?? null]) === canonicalJson([b ?? null])

/** Publishes the account's settings, and applies those of the other devices. */
export class SharedSettings {
  /** When each setting was last published here (µs). An older record must not undo that change. */
  readonly #ownSettingAt = new Map<string, number>()

  constructor(
    private readonly hooks: Pick<PersonalStateHooks, 'applyRemoteSettings' | 'localSettings'>,
    private readonly writer: PersonalWriter,
  ) {}

  publish = (changes: Settings): void => {
    const now = nowMicroseconds()
    for (const [key, value] of Object.entries(changes)) {
      if (!isAccountSetting(key)) continue
      this.#ownSettingAt.set(key, now)
      this.#write(key, value)
    }
  }

  /**
   * Returns a listener for one subscription to the account's settings. Each call receives all the
   * settings records and applies those that changed since the previous call.
   */
  follow(mayPublishMissing: boolean): (values: readonly PersonalValue[]) => Promise<void> {
    let seen: SettingRecords = new Map()
    let isReconciled = !mayPublishMissing
    return async (values) => {
      const records = settingRecordsIn(values)
      await this.#apply(records, seen)
      seen = records
      if (!isReconciled) await this.#reconcile(records)
      isReconciled = true
    }
  }

  #write(key: string, v: unknown, time: { setAt?: number } = {}): void {
    const body = (owner: string) => ({ t: { y: 'account', i: owner }, s: { v } })
    const write = { name: 'settings', key: `set:${key}`, origin: 'user', ...time } as const
    this.writer.write({ ...write, body: v === undefined ? undefined : body })
  }

  async #apply(records: SettingRecords, seen: SettingRecords): Promise<void> {
    const local = await this.hooks.localSettings()
    const values: Settings = {}
    const stamps: SettingStamps = {}
    for (const [key, { value, ts }] of records) {
      if (ts < (this.#ownSettingAt.get(key) ?? 0) || ts === seen.get(key)?.ts) continue
      const stamp = Math.floor(ts / 1000)
      // Stamps are in ms but records are in µs, so different values can share a stamp. The
      // collection has already picked the winner, so raise its stamp to override the local value.
      const isTie = stamp === local.stamps[key] && !isSame(value, local.values[key])
      values[key] = value
      stamps[key] = isTie ? stamp + 1 : stamp
    }
    for (const key of seen.keys()) if (!records.has(key)) values[key] = undefined
    if (Object.keys(values).length) await this.hooks.applyRemoteSettings(values, stamps)
  }

  /**
   * Publishes the local settings that the collection lacks or holds an older value of. They keep the
   * time of their change: another device may have changed them since, and its record may be late.
   */
  async #reconcile(records: SettingRecords): Promise<void> {
    const { values, stamps } = await this.hooks.localSettings()
    for (const [key, stamp] of Object.entries(stamps)) {
      const { value, ts = 0 } = records.get(key) ?? {}
      if (!isAccountSetting(key) || stamp * 1000 <= ts || isSame(value, values[key])) continue
      this.#write(key, values[key], { setAt: stamp * 1000 })
    }
  }
}

const settingRecordsIn = (values: readonly PersonalValue[]): SettingRecords =>
  new Map(
    values.flatMap(({ key, state, ts }) => {
      const setting = stripKeyPrefix('set:', key)
      return setting && isAccountSetting(setting)
        ? [[setting, { value: fieldsOf(state).v, ts }]]
        : []
    }),
  )
