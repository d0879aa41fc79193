import { asFiniteNumber, asNonEmptyString as text, omitNullish } from '@/base/values'
import type { HotKeyEntry } from '@/keys/ports'
import { SharedRuns } from '@/base/shared-runs'
import { fieldsOf, sha256Hex } from '@/protocol/encoding'
import type { AccountRecords, AccountSnapshot, SharedThing } from './account-records'
import { hasOtherDevices } from './other-devices'
import type { PersonalRecordBody, PersonalValue } from './record-store'

const DEVICES = 'devices'
const HOT_KEYS = 'hotkeys'

/** What the account's other devices learn about one of them. */
export interface DeviceRecord {
  id: string
  name: string
  platform: string
  push?: Record<string, unknown> | undefined
}

/** Publishes this device's record. */
export class SharedDevice implements SharedThing {
  readonly name = DEVICES
  /** Empty until the device has been read. */
  id = ''
  readonly #runs = new SharedRuns(() => this.#publish())

  constructor(
    private readonly records: AccountRecords,
    private readonly device: () => Promise<DeviceRecord | null>,
  ) {}

  /** Writes the record, unless the account already holds the same. */
  publish = (): Promise<void> => this.#runs.run('')

  apply({ values }: Pick<AccountSnapshot, 'values'>): Promise<void> {
    hasOtherDevices.value = values.length > 1
    // Another device may have removed the record.
    return this.publish()
  }

  async #publish(): Promise<void> {
    const device = await this.device()
    if (!device) return
    this.id = device.id
    const [key, body] = [deviceRecordKey(device.id), deviceRecordBody(device)]
    if (await this.records.holds(DEVICES, key, body.s)) return
    await this.records.write(DEVICES, key, body, { origin: 'auto' })
  }
}

export const deviceRecordKey = (id: string): string => `device:${id}`

export const deviceRecordBody = ({
  id,
  name,
  platform,
  push,
}: DeviceRecord): PersonalRecordBody => ({
  t: { y: 'device', i: id },
  s: {
    n: name,
    pl: platform,
    ...(push && { push: omitNullish({ s: push.s, a: push.a, wp: push.wp }) }),
  },
})

// ── Hot keys ──

/** Hands the hot keys that the account's devices have made to `adopt`. */
export const sharedHotKeys = (adopt: (entries: HotKeyEntry[]) => Promise<void>): SharedThing => ({
  name: HOT_KEYS,
  async apply({ values }) {
    const entries = values.flatMap((value) => parseHotKeyRecord(value) ?? [])
    if (entries.length) await adopt(entries)
  },
})

/** Sends the sealed key at once. Rejects if it cannot be written right now. */
export function publishHotKey(records: AccountRecords, { pk, wk, at }: HotKeyEntry): Promise<void> {
  const body = (owner: string) => ({ t: { y: 'account', i: owner }, s: { pk, wk, at } })
  return records.write(HOT_KEYS, hotKeyRecordKey(pk), body, { now: true })
}

export const hotKeyRecordKey = (publicKey: string): string =>
  `hk:${sha256Hex(publicKey).slice(0, 16)}`

export function parseHotKeyRecord({
  key,
  state,
}: Pick<PersonalValue, 'key' | 'state'>): HotKeyEntry | undefined {
  const fields = fieldsOf(state)
  const [pk, wk, at] = [text(fields.pk), text(fields.wk), asFiniteNumber(fields.at)]
  return key.startsWith('hk:') && pk && wk && at !== undefined ? { pk, wk, at } : undefined
}
