import { Listeners } from '@/base/listeners'

/**
 * Whether this device takes up what the account's other devices publish. It publishes its own state
 * either way.
 */
export class AccountSyncSwitch {
  #isOn = true
  readonly #listeners = new Listeners<[boolean]>('[Collections] A sync switch listener failed:')

  accountSyncEnabled = (): boolean => this.#isOn

  setAccountSync = (isOn: boolean): void => {
    if (isOn === this.#isOn) return
    this.#isOn = isOn
    this.#listeners.emit(isOn)
  }

  onAccountSyncSwitch = (listener: (isOn: boolean) => void): (() => void) =>
    this.#listeners.add(listener)
}
