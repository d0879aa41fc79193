import { isOwnParcel, peekReimportParcel } from '@/account/reset/reimport-parcel'
import { logError } from '@/base/errors'
import { releaseNodeFacade } from '@/client/node/resolve'
import { loadStartPage } from '@/shell/account/load-start-page'
import { setImporting, watchDeviceReset } from '@/shell/account/reset-elsewhere'
import { releaseAllDatabases } from '@/storage/database'
import { stopWatchingTables } from '@/storage/db/watch-table'

/** Makes this tab wait while another one erases the device or replaces its account. */
export function followDeviceReset(): void {
  watchDeviceReset({
    releaseDatabases() {
      stopWatchingTables()
      releaseAllDatabases()
    },
    haltNetwork: () => void haltNetwork().catch(logError('[DeviceReset] network:')),
    releaseNode: releaseNodeFacade,
    reload: loadStartPage,
  })
  // Cover the welcome card from the first frame.
  if (isOwnParcel()) setImporting(true)
}

async function haltNetwork(): Promise<void> {
  const { getPoolRouter } = await import('@/relay/router')
  getPoolRouter().halt()
}

/** Goes on with replacing the account, if the page was reloaded for that. Returns at once. */
export function resumeReplacement(): void {
  finishReplacement()
    .catch(logError('[Start] account replacement:'))
    // Also after a failure, or the page would stay covered.
    .finally(() => setImporting(false))
}

async function finishReplacement(): Promise<void> {
  if (!(await peekReimportParcel())) return
  const { startReimportOnStart } = await import('@/shell/account/start-reimport')
  await startReimportOnStart()
}
