import {
  discardReimportParcel,
  peekReimportParcel,
  readReimportParcel,
} from '@/account/reset/reimport-parcel'
import { startWithParcel } from '@/account/reset/start-with-parcel'
import { nodeFacade } from '@/client/node/current-node'
import {
  announceResetBegin,
  announceResetEnd,
  holdDeviceResetLock,
  isDeviceResetLockHeld,
} from '@/platform/tabs/device-tabs'
import { translate } from '@/locales'
import { showOutcome } from '../dialogs/toast'
import { loadStartPage } from './load-start-page'
import { askImportPassword, importAccountFile } from './run-account-import'
import { askOrphan, beginReset, setImporting, waitForResetElsewhere } from './reset-elsewhere'

/** Finishes the replacement of an account that `replaceDeviceAccount` began before the reload. */
export async function startReimportOnStart(): Promise<void> {
  await startWithParcel({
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
}

/** Asks until the password is right. The old account is gone, so a slip must not lose the file too. */
async function askPassword(file: string): Promise<string | undefined> {
  if (nodeFacade()) await (await import('./node-ready')).waitNodeOpen()
  let password = await askImportPassword()
  while (password && (await isWrongPassword(file, password)))
    password = await askImportPassword(translate('refusal.bad_password'))
  return password
}

async function isWrongPassword(file: string, password: string): Promise<boolean> {
  const { verifyAccountPassword, WrongFilePasswordError } =
    await import('@/account/file/open-account-file')
  try {
    await verifyAccountPassword(file, password)
    return false
  } catch (error) {
    // The import reports everything else.
    return error instanceof WrongFilePasswordError
  }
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
