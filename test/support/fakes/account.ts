/*
 * Keeps account values in memory and gives each device a port to them. A write through any port
 * ends in `put`, which changes the shared map and then calls every listener, the writing device's
 * own included, before it returns. Only the sync switch belongs to a single device.
 */
import type { AccountPlace, AccountPort, AccountValue } from '@/chat/ports'

type Listener = Parameters<AccountPort['onValue']>[0]

/**
 * Fake account storage shared by several devices. All of them are notified of a write
 * synchronously.
 */
export class SharedAccount {
  /** Keyed by place and key. */
  readonly values = new Map<string, AccountValue & { place: AccountPlace }>()
  readonly #listeners = new Set<Listener>()

  static storageOf = ({ did }: { did: string }): string => `dev:storage:${did.slice(-8)}`

  put(place: AccountPlace, key: string, state?: unknown): void {
    // The fields of `place` are serialized in their given order, so the same place has to list
    // them in the same order to hit the same entry.
    const id = JSON.stringify([place, key])
    // Only `undefined` deletes; `null` is stored like other states. Listeners hear of a deletion
    // as well.
    if (state === undefined) this.values.delete(id)
    else this.values.set(id, { place, key, state })
    for (const listener of this.#listeners) listener(place, { key, state })
  }

  /** Returns the port of one more device, which has its own sync switch. */
  device(): AccountPort {
    // Turning this off changes what `syncEnabled` answers and calls the switch listeners, but
    // values are still read, written and announced.
    let isOn = true
    const switches = new Set<() => void>()
    const valuesIn = ({ chat, owner, name }: AccountPlace) =>
      [...this.values.values()].filter(
        ({ place }) => place.chat === chat && place.owner === owner && place.name === name,
      )
    return {
      async setSyncEnabled(on) {
        isOn = on
        for (const listener of switches) listener()
      },
      syncEnabled: () => isOn,
      isCaughtUp: () => true,
      awaitsSettings: () => false,
      onChanged: () => () => {},
      removals: async () => new Map(),
      onSyncSwitch(listener) {
        switches.add(listener)
        return () => void switches.delete(listener)
      },
      storageChat: async (identity) => SharedAccount.storageOf(identity),
      value: async (place, key) => valuesIn(place).find((value) => value.key === key),
      values: async (place) => valuesIn(place),
      write: async (place, key, body) => this.put(place, key, body.s),
      onValue: (listener) => {
        this.#listeners.add(listener)
        return () => void this.#listeners.delete(listener)
      },
      scheduleVaultUpdate() {},
      publishDevice: async () => {},
      takeServiceFile: async () => {},
      startStorage: async () => {},
    }
  }
}
