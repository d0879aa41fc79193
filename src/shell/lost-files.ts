import { randomUuid } from '@/base/uuid'
import { nodeFacade } from '@/client/node/current-node'
import { translate } from '@/locales'
import { localStorageKeys, readLocalStorageJson, writeLocalStorage } from '@/platform/local-storage'
import { acquireTabLock, tryTabLock } from '@/platform/tabs/tab-locks'
import { showOutcome } from './dialogs/toast'

// A file that is being sent is gone if the page closes, and phones close apps in the background without
// asking. The names stay on disk until then, so that the next page can tell the user.

const PREFIX = 'kiv-sending-files:'

/**
 * Sends files. If the page closes before `send` ends, the next one says that they were not sent. When
 * some have been accepted, `send` calls `onTaken` with the names of the others.
 */
export async function sendOrTellLater<Result>(
  names: readonly string[],
  send: (onTaken: (unsent: string[]) => void) => Promise<Result>,
): Promise<Result> {
  const key = PREFIX + randomUuid()
  const locking = acquireTabLock(key)
  const note = (unsent: readonly string[]) => writeLocalStorage(key, JSON.stringify(unsent))
  note(names)
  try {
    // A local node sends what it has accepted without the page.
    return await send((unsent) => nodeFacade() && note(unsent))
  } finally {
    writeLocalStorage(key, undefined)
    void locking.then((release) => release())
  }
}

/** Tells the user which files closed pages were still sending. */
export async function tellLostFiles(): Promise<void> {
  const lost = localStorageKeys(PREFIX).map(async (key) => {
    // Another tab may still be sending them.
    const release = await tryTabLock(key)
    if (!release) return []
    const names = readLocalStorageJson(key)
    writeLocalStorage(key, undefined)
    release()
    return Array.isArray(names) ? names : []
  })
  const files = (await Promise.all(lost)).flat().join(', ')
  if (files) showOutcome('danger', translate('share.send_failed', { files }))
}
