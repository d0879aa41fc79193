import { leaveReimportParcel } from '@/account/reset/reimport-parcel'
import { replaceAccount } from '@/account/reset/replace-account'
import { announceResetEnd } from '@/platform/device-tabs'
import { eraseDevice, resumeAfterReset } from './reset-device'
import { loadStartPage } from './load-start-page'
import { beginReset } from './reset-elsewhere'
import { showResetRefusal } from './reset-refusal'

/**
 * Replaces this device's account with the one in the file, which `startReimport` imports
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
    forgetExternal: null,
    initNode: null,
    leave: leaveReimportParcel,
    announceEnd: announceResetEnd,
    reload: loadStartPage,
    refused: showResetRefusal,
  })
