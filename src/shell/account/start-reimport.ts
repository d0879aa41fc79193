import {
  discardReimportParcel,
  peekReimportParcel,
  readReimportParcel,
} from '@/account/reset/reimport-parcel'
import { startWithParcel } from '@/account/reset/start-with-parcel'
import { currentNodeGate } from '@/client/node/current-node'
import {
  announceResetBegin,
  announceResetEnd,
  holdDeviceResetLock,
  isDeviceResetLockHeld,
} from '@/platform/tabs/device-tabs'
import { translate } from '@/locales'
import { showOutcome } from '../dialogs/toast'
import { loadStartPage } from './load-start-page'
import { askFilePassword } from './ask-file-password'
import { importAccountFile } from './run-account-import'
import { askOrphan, beginReset, setImporting, waitForResetElsewhere } from './reset-elsewhere'

/** Finishes the replacement of an account that `replaceDeviceAccount` began before the reload. */
export async function startReimportOnStart(): Promise<void> {
  const outcome = await startWithParcel({
    peek: peekReimportParcel,
    read: readReimportParcel,
    discard: discardReimportParcel,
    lockHeldElsewhere: isDeviceResetLockHeld,
    waitElsewhere,
    orphan: askOrphan,
    holdLock: beginReset,
    announceBegin: announceResetBegin,
    announceEnd: announceResetEnd,
    importing: setImporting,
    askPassword,
    importNow,
  })
  if (outcome === 'cancelled') showOutcome('warning', translate('reimport.cancelled'))
}

/** The old account is gone by now, so a slip must not lose the file too. */
async function askPassword(file: string): Promise<string | undefined> {
  if (currentNodeGate()) await (await import('./node-ready')).waitNodeOpen()
  return askFilePassword(file, { isDue: true })
}

function waitElsewhere(): void {
  waitForResetElsewhere()
  // A tab that is closed at work announces no end, but the browser releases its lock.
  void holdDeviceResetLock().then((release) => {
    release()
    loadStartPage()
  })
}

async function importNow(file: string, password: string): Promise<void> {
  const present = await importAccountFile(file, password)
  if (!present) return
  // Another tab has created an identity in the erased device. It is not replaced unasked.
  const error = translate('refusal.identity_present')
  const message = translate('profile.backup.import_failed', { error })
  showOutcome('danger', message)
}
