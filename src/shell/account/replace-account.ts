import { getLockhold } from '@/account/lockhold/lockhold-service'
import { leaveReimportParcel } from '@/account/reset/reimport-parcel'
import { replaceAccount } from '@/account/reset/replace-account'
import { currentNodeGate } from '@/client/node/current-node'
import { announceResetEnd } from '@/platform/tabs/device-tabs'
import { eraseDevice, resumeAfterReset } from './reset-device'
import { loadStartPage } from './load-start-page'
import { beginReset, setImporting } from './reset-elsewhere'
import { showResetRefusal } from './reset-refusal'

/**
 * Replaces this device's account with the one in the file, which `startReimportOnStart` imports
 * after the page has reloaded. The caller has checked the file and asked the user for consent.
 */
export const replaceDeviceAccount = (
  file: string,
  filePassword: string,
  lockPassword: string,
): Promise<void> =>
  replaceAccount(file, filePassword, lockPassword, {
    holdLock: beginReset,
    reset: eraseDevice,
    reacquire: resumeAfterReset,
    forgetExternal: disconnectExtension,
    initNode: currentNodeGate() && setUpNode,
    leave: leaveReimportParcel,
    announceEnd: announceResetEnd,
    reload: loadStartPage,
    refused: showResetRefusal,
  })

async function setUpNode(filePassword: string): Promise<boolean> {
  // Unlike the cover of the reset, this one lies below the question for the new lock password.
  setImporting(true)
  const { setUpErasedNode } = await import('./node-ready')
  return setUpErasedNode(filePassword)
}

/** Withdraws this site's access to the key-vault extension, which may hold another identity. */
async function disconnectExtension(): Promise<void> {
  const extension = getLockhold()
  if ((await extension?.status())?.connected) await extension?.disconnect()
}
