import {
  createDeviceReset,
  type DeviceReset,
  type DeviceResetResult,
} from '@/account/reset/device-reset'
import { wipeWindowStorage } from '@/account/reset/wipe-window-storage'
import { logError } from '@/base/errors'
import { sleep } from '@/base/sleep'
import { callService } from '@/calls/service/page-service'
import { nodeVault } from '@/client/node/current-node'
import { announceResetBegin, announceResetEnd } from '@/platform/tabs/device-tabs'
import { shellGlobal, shellPlugin } from '@/platform/native/plugins'
import { reacquireAllDatabases, releaseAllDatabases, setDeletingHere } from '@/storage/database'
import { loadStartPage } from './load-start-page'
import { pauseLocalWrites, resumeLocalWrites } from './local-writes'
import { beginReset, setErasing } from './reset-elsewhere'

/** A reset does not wait longer than this for a call to end. */
const HANG_UP_MS = 1000

interface DeviceBridge {
  resetDevice(): Promise<void>
}

/** Builds a reset of this device. `release` must close the page's databases. */
export function deviceReset(release: () => void | Promise<void>, vault = nodeVault()): DeviceReset {
  const device =
    shellGlobal<DeviceBridge>('kivDevice', 'resetDevice') ?? shellPlugin<DeviceBridge>('KivDevice')
  return createDeviceReset({
    node: vault ? { wipe: (password) => vault.command('vault.wipe', { password }) } : undefined,
    device: device && { reset: () => device.resetDevice() },
    window: { release, wipe: wipeWindowStorage },
  })
}

/**
 * Erases the device while the other tabs wait and this one is covered. The caller holds the lock.
 * If the reset is refused, call `resumeAfterReset`; otherwise load a new page.
 */
export async function eraseDevice(
  password: string,
  vault = nodeVault(),
): Promise<DeviceResetResult> {
  setErasing(true)
  setDeletingHere(true)
  const result = await deviceReset(async () => {
    await hangUp()
    announceResetBegin()
    await pauseLocalWrites()
    releaseAllDatabases()
  }, vault).run(password)
  setDeletingHere(false)
  return result
}

/** Leaves a running call. Otherwise, the others would wait for this device to come back. */
async function hangUp(): Promise<void> {
  const leaving = callService()?.leaveCall().catch(logError('[DeviceReset] The call was not left:'))
  await Promise.race([leaving, sleep(HANG_UP_MS)])
}

/** Lets the page go on with its data after a reset that was refused. */
export async function resumeAfterReset(): Promise<void> {
  resumeLocalWrites()
  await reacquireAllDatabases().catch(logError('[DeviceReset] The databases did not open again:'))
  setErasing(false)
}

/**
 * Erases the device and starts the page again. Returns the reason if the reset is refused. `vault` is
 * null if the local node has erased itself already.
 */
export async function resetDeviceAndReload(
  password: string,
  vault = nodeVault(),
): Promise<DeviceResetResult> {
  const releaseLock = await beginReset()
  const result = await eraseDevice(password, vault)
  if (result.type === 'done') {
    announceResetEnd()
    loadStartPage()
    return result
  }
  await resumeAfterReset()
  announceResetEnd()
  releaseLock()
  return result
}
