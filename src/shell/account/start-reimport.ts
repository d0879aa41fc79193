import {
  discardReimportParcel,
  peekReimportParcel,
  readReimportParcel,
} from '@/account/reset/reimport-parcel'
import { type ReimportPorts, startWithParcel } from '@/account/reset/start-with-parcel'
import { announceResetBegin, announceResetEnd, isDeviceResetLockHeld } from '@/platform/device-tabs'
import { askOrphan, beginReset, setImporting, waitForResetElsewhere } from './reset-elsewhere'

/** Finishes the replacement of an account that `replaceDeviceAccount` began before the reload. */
export async function startReimport(
  importer: Pick<ReimportPorts, 'askPassword' | 'importNow'>,
): Promise<void> {
  await startWithParcel({
    ...importer,
    peek: peekReimportParcel,
    read: readReimportParcel,
    discard: discardReimportParcel,
    lockHeldElsewhere: isDeviceResetLockHeld,
    waitElsewhere: waitForResetElsewhere,
    orphan: askOrphan,
    holdLock: beginReset,
    announceBegin: announceResetBegin,
    announceEnd: announceResetEnd,
    importing: setImporting,
  })
}
