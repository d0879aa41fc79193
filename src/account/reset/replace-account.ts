import { logError } from '@/base/errors'
import type { ReleaseLock } from '@/platform/tabs/tab-locks'
import type { DeviceResetResult } from './device-reset'

export interface ReplaceAccountPorts {
  holdLock(): Promise<ReleaseLock>
  /** Resets the device. Beforehand, it tells the other tabs and releases the page's databases. */
  reset(lockPassword: string): Promise<DeviceResetResult>
  /** Lets the page go on with its data after a refused reset. */
  reacquire(): Promise<void>
  /** Withdraws this site's access to the key-vault extension, if it is connected. */
  forgetExternal(): Promise<void>
  /** Gives the erased node a lock password. Null without a node. */
  initNode: ((filePassword: string) => Promise<boolean>) | null
  leave(file: string): Promise<void>
  announceEnd(): void
  reload(): void
  refused(result: DeviceResetResult): void
}

/**
 * Erases the device and reloads the page, which then imports the account file. Until that is done,
 * the other tabs keep waiting. Check the file and its password first: nothing here can be undone.
 */
export async function replaceAccount(
  file: string,
  filePassword: string,
  lockPassword: string,
  ports: ReplaceAccountPorts,
): Promise<void> {
  const releaseLock = await ports.holdLock()
  const result = await ports.reset(lockPassword)
  if (result.type !== 'done') {
    await ports.reacquire()
    ports.announceEnd()
    releaseLock()
    return ports.refused(result)
  }

  // The account is gone. Whatever fails from here on, the page must start again.
  let isFileLeft = false
  try {
    await ports.forgetExternal().catch(logError('[DeviceReset] The extension stays connected:'))
    if (!ports.initNode || (await ports.initNode(filePassword))) {
      await ports.leave(file)
      isFileLeft = true
    }
  } catch (error) {
    console.error('[DeviceReset] The account file was not kept for the import:', error)
  }
  if (!isFileLeft) ports.announceEnd()
  // The lock is held until the page unloads.
  ports.reload()
}
