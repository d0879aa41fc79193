// The tabs of one browser profile share their databases. Through this channel and lock, a tab that
// erases or replaces the account makes the others let go of them.

import { Listeners } from '@/base/listeners'
import { randomUuid } from '@/base/uuid'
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
let listeners = createListeners()
/** Null if the browser has no broadcast channels. */
let channel: BroadcastChannel | null | undefined

export const announceResetBegin = (): void => announce('reset-begin')
/** Call this after a reset that was refused, too: the waiting tabs reload only when they hear it. */
export const announceResetEnd = (): void => announce('reset-end')

/** Calls the listener with the messages of other tabs. */
export function onDeviceTabs(listener: (message: DeviceTabsMessage) => void): () => void {
  openChannel()
  return listeners.add(listener)
}

/** Waits until no other tab holds `DEVICE_RESET_LOCK`, and takes it. */
export const holdDeviceResetLock = (): Promise<ReleaseLock> => acquireTabLock(DEVICE_RESET_LOCK)

/** Whether any tab, including this one, holds `DEVICE_RESET_LOCK`. */
export async function isDeviceResetLockHeld(): Promise<boolean> {
  const locks = await globalThis.navigator?.locks?.query()
  return locks?.held?.some(({ name }) => name === DEVICE_RESET_LOCK) ?? false
}

/** Closes the channel and removes all listeners. */
export function resetDeviceTabs(): void {
  channel?.close()
  channel = undefined
  listeners = createListeners()
}

function createListeners(): Listeners<[message: DeviceTabsMessage]> {
  return new Listeners('[DeviceTabs] A listener failed:')
}

function announce(type: DeviceTabsMessage['type']): void {
  openChannel()?.postMessage({ type, from: tabId } satisfies DeviceTabsMessage)
}

function openChannel(): BroadcastChannel | null {
  if (channel !== undefined) return channel
  channel =
    typeof BroadcastChannel === 'undefined' ? null : new BroadcastChannel(DEVICE_TABS_CHANNEL)
  channel?.addEventListener('message', ({ data }: MessageEvent<unknown>) => {
    if (isDeviceTabsMessage(data) && data.from !== tabId) listeners.emit(data)
  })
  return channel
}

function isDeviceTabsMessage(data: unknown): data is DeviceTabsMessage {
  if (typeof data !== 'object' || data === null) return false
  const { type, from } = data as Partial<DeviceTabsMessage>
  return (type === 'reset-begin' || type === 'reset-end') && typeof from === 'string'
}
