import { logError } from '@/base/errors'
import { releaseNodeFacade } from '@/client/node/resolve'
import { loadStartPage } from '@/shell/account/load-start-page'
import { watchDeviceReset } from '@/shell/account/reset-elsewhere'
import { releaseAllDatabases } from '@/storage/database'

/** Makes this tab wait while another one erases the device or replaces its account. */
export function followDeviceReset(): void {
  watchDeviceReset({
    releaseDatabases: releaseAllDatabases,
    haltNetwork: () => void haltNetwork().catch(logError('[DeviceReset] network:')),
    releaseNode: releaseNodeFacade,
    reload: loadStartPage,
  })
}

async function haltNetwork(): Promise<void> {
  const { getPoolRouter } = await import('@/relay/router')
  getPoolRouter().halt()
}
