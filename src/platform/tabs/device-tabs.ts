// The tabs of one browser profile share their databases. Through this channel and lock, a tab that
// erases or replaces the account makes the others let go of them.

import { randomUuid } from '@/base/uuid'
import { createTabChannel } from './tab-channel'
import { acquireTabLock, type ReleaseLock } from './tab-locks'

export const DEVICE_TABS_CHANNEL = 'kiv.device'
/** Held by the tab that is erasing the device or importing an account into the erased device. */
export const DEVICE_RESET_LOCK = 'kiv.device.reset'

export interface DeviceTabsMessage {
  type: 'reset-begin' | 'reset-end'
  /** The id of the tab that sent the message. */
  from: string
}

const tabId = randomUuid()
const tabs = createTabChannel<unknown>(DEVICE_TABS_CHANNEL, '[DeviceTabs] A listener failed:')

export const announceResetBegin = (): void => announce('reset-begin')
/** Call this after a reset that was refused, too: the waiting tabs reload only when they hear it. */
export const announceResetEnd = (): void => announce('reset-end')

/** Calls the listener with the messages of other tabs. */
export const onDeviceTabs = (listener: (message: DeviceTabsMessage) => void): (() => void) =>
  tabs.subscribe((data) => {
    if (isDeviceTabsMessage(data) && data.from !== tabId) listener(data)
  })

/** Waits until no other tab holds `DEVICE_RESET_LOCK`, and takes it. */
export const holdDeviceResetLock = (): Promise<ReleaseLock> => acquireTabLock(DEVICE_RESET_LOCK)

/** Whether any tab, including this one, holds `DEVICE_RESET_LOCK`. */
export async function isDeviceResetLockHeld(): Promise<boolean> {
  const locks = await globalThis.navigator?.locks?.query()
  return locks?.held?.some(({ name }) => name === DEVICE_RESET_LOCK) ?? false
}

/** Closes the channel until it is used again. */
export const resetDeviceTabs = (): void => tabs.reset()

const announce = (type: DeviceTabsMessage['type']): void =>
  tabs.announce({ type, from: tabId } satisfies DeviceTabsMessage)

function isDeviceTabsMessage(data: unknown): data is DeviceTabsMessage {
  if (typeof data !== 'object' || data === null) return false
  const { type, from } = data as Partial<DeviceTabsMessage>
  return (type === 'reset-begin' || type === 'reset-end') && typeof from === 'string'
}
